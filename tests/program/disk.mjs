// A disk in trouble, for programs that start with `env`: it is full, or never confirms a write, while that file exists.
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { build } from './driver.mjs';

export function diskIn(desk) {
  const [full, hanging, library] = ['disk-is-full', 'disk-hangs', 'disk.so'].map((name) => join(desk.home, name));
  // A preloaded library's path must be without blanks.
  symlinkSync(join(build, 'libyorn-full-disk.so'), library);
  return { full, hanging, env: { LD_PRELOAD: library, YORN_DISK_IS_FULL: full, YORN_DISK_HANGS: hanging } };
}
