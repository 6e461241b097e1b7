export default import.meta.glob(['../catalogs/hu/*.json', '!../catalogs/hu/error.json'], {
  eager: true,
  import: 'default',
});
