// PipeWire with something to see: a camera, or a screen that the desktop shares.
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build, root, until } from './driver.mjs';

/** Answers the number of its node. The picture is raw, as `yorn-pictures` wants it. */
export async function showInPipeWire(desk, name, role, [width, height], picture) {
  if (!existsSync(join(desk.home, 'pipewire-0'))) {
    desk.spawn('pipewire');
    await until(() => existsSync(join(desk.home, 'pipewire-0')), 'PipeWire');
    desk.spawn('wireplumber');
  }
  desk.spawn(join(build, 'yorn-pictures'), [name, role, width, height]).stdin.write(picture);
  const isIt = ({ type, info }) => type.endsWith(':Node') && info.props['node.name'] === name;
  const find = () => JSON.parse(desk.run('pw-dump')).find(isIt);
  return (await until(find, `"${name}" in PipeWire`)).id;
}

/** As a crash or an update would, with all that was seen in it. */
export function endPipeWire(desk) {
  for (const child of desk.children) if (/pipewire$|wireplumber|yorn-pictures/.test(child.spawnfile)) desk.end(child);
  rmSync(join(desk.home, 'pipewire-0'));
}

/** Somebody in a striped shirt in front of a striped wall. */
export function plugInCamera(desk) {
  const file = join(desk.home, 'person');
  const picture = `filesrc location=${join(root, 'tests/program/person.svg')} ! rsvgdec ! videoconvert ! videoscale`;
  const raw = 'video/x-raw,format=YUY2,width=960,height=540';
  desk.run('gst-launch-1.0', '-q', ...`${picture} ! ${raw} ! filesink location=${file}`.split(' '));
  return showInPipeWire(desk, 'camera', 'Camera', [960, 540], readFileSync(file));
}
