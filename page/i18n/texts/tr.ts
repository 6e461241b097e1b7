export default import.meta.glob(['../catalogs/tr/*.json', '!../catalogs/tr/error.json'], {
  eager: true,
  import: 'default',
});
