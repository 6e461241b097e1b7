export default import.meta.glob(['../catalogs/pl/*.json', '!../catalogs/pl/error.json'], {
  eager: true,
  import: 'default',
});
