// What people run is linked otherwise than what the other tests drive, and once lost most of its echo canceller by that.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { deskFor } from '../program/driver.mjs';
import { standInFor } from '../program/standin.mjs';
import { decibels, listenForEchoes } from './echo.mjs';
import { program } from './program.mjs';

test("the program and the echo canceller's library mean the same option by the long filter", () => {
  // Without it, much of an echo still goes away at times, by chance.
  assert.match(execFileSync('nm', ['-DC', program], { encoding: 'utf8' }), / V .*identifier<webrtc::ExtendedFilter>/);
});

test('of what comes from the speakers, others hear next to nothing', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const echoes = await listenForEchoes(desk, server);
  let whole = 0;
  for await (whole of echoes({ airMs: 30, isCancelled: false })) break;
  assert.ok(whole > 1, 'without the canceller there is an echo');
  const taken = [];
  for await (const rest of echoes({ airMs: 30, isCancelled: true })) {
    taken.push(decibels(whole, rest));
    // On a busy machine sound breaks up in some.
    if (taken.at(-1) >= 30 || taken.length === 7) break;
  }
  t.diagnostic(`the echo canceller takes away ${taken.join(', then ')} dB`);
  assert.ok(Math.max(...taken) >= 20);
});
