export default import.meta.glob(['../catalogs/ru/*.json', '!../catalogs/ru/error.json'], {
  eager: true,
  import: 'default',
});
