export default import.meta.glob(['../catalogs/nl/*.json', '!../catalogs/nl/error.json'], {
  eager: true,
  import: 'default',
});
