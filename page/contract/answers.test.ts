// The back end's tests keep all that they are answered and sent. Here it is held against the page's schemas.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { ZodTypeAny } from 'zod';
import { COMMANDS, EVENTS } from './schemas';

const FOLDER = process.env.YORN_ANSWERS ?? 'build/answers';

const SCHEMAS: Record<string, ZodTypeAny | undefined> = {
  ...EVENTS,
  ...Object.fromEntries(Object.entries(COMMANDS).map(([channel, { answer }]) => [channel, answer])),
};

/** The page parses nothing, so a value that only the schema's default makes whole is missing. */
function defaulted(parsed: unknown, sent: unknown, path = ''): string[] {
  if (sent === undefined) return parsed === undefined ? [] : [`${path}: Required`];
  if (typeof parsed !== 'object' || parsed === null) return [];
  return Object.entries(parsed).flatMap(([key, value]) => defaulted(value, Object(sent)[key], `${path}.${key}`));
}

function faultsOf(line: string): string[] {
  const { channel, value } = JSON.parse(line);
  const result = SCHEMAS[channel]?.safeParse(value);
  if (!result) return [];
  const faults =
    result.error?.issues.map(({ path, message }) => `.${path.join('.')}: ${message}`) ?? defaulted(result.data, value);
  return faults.map((fault) => `${channel} ${fault.replace(/\.\d+/g, '[]')}`);
}

test('the check finds a wrong type and a missing member', () => {
  const faults = [7, undefined, ''].flatMap((message) =>
    faultsOf(JSON.stringify({ channel: 'connection:get-quit-message', value: { message } })),
  );
  expect(faults).toHaveLength(2);
});

test('what the back end says has the shapes that the page expects', ({ skip }) => {
  const files = existsSync(FOLDER) ? readdirSync(FOLDER) : [];
  const lines = new Set(files.flatMap((name) => readFileSync(`${FOLDER}/${name}`, 'utf8').split('\n').slice(0, -1)));
  if (lines.size === 0 && !process.env.YORN_ANSWERS_EXPECTED) {
    console.warn(`No answers of the back end in ${FOLDER}: they were not checked. "./test AREA" writes them.`);
    skip();
  }
  expect(lines.size).toBeGreaterThan(0);
  const examples = new Map([...lines].flatMap((line) => faultsOf(line).map((fault) => [fault, line.slice(0, 500)])));
  expect(Object.fromEntries(examples)).toEqual({});
});
