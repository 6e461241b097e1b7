// PipeWire with something to see: a camera, or a screen that the desktop shares.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { root, until } from './driver.mjs';

const PERSON = `filesrc location=${join(root, 'tests/program/person.svg')} ! rsvgdec ! imagefreeze is-live=true`;
const CAMERA = `${PERSON} ! videoconvert ! video/x-raw,format=YUY2,width=960,height=540,framerate=30/1`;

/** Answers the number of its node. `pictures` is the beginning of a GStreamer pipeline. */
export async function showInPipeWire(desk, name, pictures, properties = '') {
  if (!existsSync(join(desk.home, 'pipewire-0'))) for (const part of ['pipewire', 'wireplumber']) desk.spawn(part);
  await until(() => existsSync(join(desk.home, 'pipewire-0')), 'PipeWire');
  const stream = `p,media.class=Video/Source,node.name=${name}${properties}`;
  // Without "drop-allocation" it would want pictures in memory that it has given away already.
  const sink = `identity drop-allocation=true ! pipewiresink mode=provide stream-properties=${stream}`;
  desk.spawn('gst-launch-1.0', `${pictures} ! ${sink}`.split(' '));
  const find = () => JSON.parse(desk.run('pw-dump')).find(({ info }) => info?.props?.['node.name'] === name);
  return (await until(find, `"${name}" in PipeWire`)).id;
}

/** Somebody in a striped shirt in front of a striped wall. Neighbouring tenths of the picture differ in colour. */
export const plugInCamera = (desk) => showInPipeWire(desk, 'camera', CAMERA, ',media.role=Camera');
