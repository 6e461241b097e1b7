const { info } = window.__oyn;
const folder = () => info.pluginPath;

export const EOL = info.platform === 'win32' ? '\r\n' : '\n';
export const platform = () => info.platform;
export const arch = () => info.arch;
export const type = () => ({ win32: 'Windows_NT', darwin: 'Darwin' })[info.platform] ?? 'Linux';
export const release = () => '';
export const hostname = () => 'localhost';
export const homedir = folder;
export const tmpdir = folder;
export const cpus = () => [];
export const totalmem = () => 0;
export const freemem = () => 0;
export const uptime = () => performance.now() / 1000;
export const networkInterfaces = () => ({});
export const userInfo = () => ({ username: '', homedir: folder() });
export default {
  EOL,
  platform,
  arch,
  type,
  release,
  hostname,
  homedir,
  tmpdir,
  cpus,
  totalmem,
  freemem,
  uptime,
  networkInterfaces,
  userInfo,
};
