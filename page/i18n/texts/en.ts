export default import.meta.glob(['../catalogs/en/*.json', '!../catalogs/en/error.json'], {
  eager: true,
  import: 'default',
});
