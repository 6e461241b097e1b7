export default import.meta.glob(['../catalogs/fa/*.json', '!../catalogs/fa/error.json'], {
  eager: true,
  import: 'default',
});
