export default import.meta.glob(['../catalogs/pt/*.json', '!../catalogs/pt/error.json'], {
  eager: true,
  import: 'default',
});
