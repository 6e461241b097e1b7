export default import.meta.glob(['../catalogs/de/*.json', '!../catalogs/de/error.json'], {
  eager: true,
  import: 'default',
});
