import { fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { expect, test } from 'vitest';
import { forgetEdits, installUndo, rewrite, typeInto } from './undo';

installUndo();

/** React holds the texts, and takes a sign out of what is typed. */
function Field() {
  const [text, setText] = useState('');
  return (
    <>
      <textarea value={text} onChange={(event) => setText(event.target.value.replace('#', ''))} />
      <button onClick={() => setText('of a script')} />
    </>
  );
}

const KEYS = {
  undo: { key: 'z', code: 'KeyZ', ctrlKey: true },
  redo: { key: 'Z', code: 'KeyZ', ctrlKey: true, shiftKey: true },
  cyrillic: { key: 'я', code: 'KeyZ', ctrlKey: true },
};

test('a field takes back words, deletions and emoji one by one, and brings them again', async () => {
  render(<Field />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  const after = (key: keyof typeof KEYS) => (fireEvent.keyDown(field, KEYS[key]), field.value);
  await userEvent.type(field, 'one #two');
  typeInto(field, '🐱');
  field.select();
  await userEvent.keyboard('x');
  expect(field.value).toBe('x');
  expect([after('undo'), after('undo'), after('cyrillic'), after('undo'), after('undo')]).toEqual([
    'one two🐱',
    'one two',
    'one ',
    '',
    '',
  ]);
  expect([after('redo'), after('redo')]).toEqual(['one ', 'one two']);
  typeInto(field, '!');
  rewrite(field, '[b]one two![/b]');
  expect([after('redo'), after('undo'), after('undo')]).toEqual(['[b]one two![/b]', 'one two!', 'one two']);
});

test('what a script has written stays, and another text comes back into no other', async () => {
  render(<Field />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  await userEvent.type(field, 'secret{Backspace>6/}');
  forgetEdits(field);
  fireEvent.keyDown(field, KEYS.undo);
  expect(field.value).toBe('');
  await userEvent.type(field, 'mine');
  fireEvent.click(screen.getByRole('button'));
  fireEvent.keyDown(field, KEYS.undo);
  expect(field.value).toBe('of a script');
});
