export default import.meta.glob(['../catalogs/it/*.json', '!../catalogs/it/error.json'], {
  eager: true,
  import: 'default',
});
