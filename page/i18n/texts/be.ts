export default import.meta.glob(['../catalogs/be/*.json', '!../catalogs/be/error.json'], {
  eager: true,
  import: 'default',
});
