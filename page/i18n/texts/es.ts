export default import.meta.glob(['../catalogs/es/*.json', '!../catalogs/es/error.json'], {
  eager: true,
  import: 'default',
});
