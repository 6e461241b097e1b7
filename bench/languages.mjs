// What another language costs at the start, beside German.
import { Desk } from '../tests/program/driver.mjs';
import { median } from './support/processes.mjs';
import { startProgram } from './support/start.mjs';

const STARTS = 9;
const desk = await Desk.start();
const runs = { de: [], hu: [], fa: [] };
const folders = {};

async function start(language) {
  const program = await startProgram(desk, { data: folders[language] });
  if (!folders[language]) {
    await program.store('orvane.settings.application.language', language);
    await program.invoke('app:sync-application-language', { language });
  } else runs[language].push([program.paint, program.usable]);
  folders[language] = program.data;
  program.kill();
  await program.ended();
}

try {
  for (let run = 0; run <= STARTS; run++) for (const language of Object.keys(runs)) await start(language);
  const times = Object.entries(runs).map(([language, rows]) => [
    language,
    ...[0, 1].map((column) => median(rows.map((row) => row[column]))),
  ]);
  const [[, ...floor]] = times;
  console.log('| language | first paint | main window |\n| --- | --- | --- |');
  for (const [language, ...values] of times) {
    const shown = values.map((value, at) => `${value.toFixed(0)} ms (${(value / floor[at]).toFixed(2)} times)`);
    console.log(`| ${[language, ...shown].join(' | ')} |`);
  }
} finally {
  desk.stop();
}
