import { Program, until } from '../../tests/program/driver.mjs';

/** `paint` and `usable` are the milliseconds to the first paint and to the whole main window. */
export async function startProgram(desk, options) {
  const program = await Program.start(desk, options);
  const marks = () =>
    ['first-contentful-paint', 'window'].map((name) => performance.getEntriesByName(name)[0]?.startTime);
  await until(async () => (await program.run(marks)).every(Boolean), 'the main window');
  const loaded = (await program.run(() => performance.timeOrigin)) - program.began;
  const [paint, usable] = (await program.run(marks)).map((time) => loaded + time);
  return Object.assign(program, { paint, usable });
}
