// Four windows of the real program on a server with 500 channels and 2,000 clients, 50 of whom change each second:
// the longest time from one frame to the next in each window.
import { Desk, Program, sleep } from '../tests/program/driver.mjs';
import { StandIn } from '../tests/program/standin.mjs';

const otherWindows = {
  settings: 'app:open-settings-window',
  profiles: 'app:open-profiles-window',
  connect: 'app:open-connect-window',
};
const routes = ['', ...Object.keys(otherWindows)];

/** In the page. */
function watchFrames() {
  window.gaps = [];
  let last = performance.now();
  const note = () => {
    const now = performance.now();
    window.gaps.push(now - last);
    last = now;
    requestAnimationFrame(note);
  };
  requestAnimationFrame(note);
}

const server = await StandIn.start({ channels: 500, people: 2000, changes: 50 });
const desk = await Desk.start();

try {
  const program = await Program.start(desk);
  const inEachWindow = async (inPage) => {
    const results = [];
    for (const route of routes) {
      await program.window(route);
      results.push(await program.run(inPage));
    }
    await program.window('');
    return results;
  };
  const gapsDuring = async (work) => {
    await inEachWindow(() => void (window.gaps = []));
    await work();
    return inEachWindow(() => window.gaps);
  };
  const longest = (gaps) => Math.max(...gaps).toFixed(0);

  for (const command of Object.values(otherWindows)) await program.invoke(command);
  await inEachWindow(watchFrames);
  await sleep(3000);
  const idle = await gapsDuring(() => sleep(5000));
  const report = (what, windows) =>
    windows.forEach((gaps, index) =>
      console.log(
        `longest frame while ${what}, ${routes[index] || 'main'} window: ${longest(gaps)} ms, ` +
          `${gaps.filter((gap) => gap > 60).length} of ${gaps.length} over (floor: ${longest(idle[index])} ms, limit: 60 ms)`,
      ),
    );

  const enter = async () => {
    await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
    await sleep(5000);
    await program.sees('Visitor', '.tree-row');
  };
  report('entering', await gapsDuring(enter));
  report('50 things change each second', await gapsDuring(() => sleep(10_000)));
  await program.screenshot('tree-frames');
} finally {
  server.end();
  desk.stop();
}
