/*
 * Checks how pasted passages are told from typed words, with real fields and a real clipboard in
 * the browser. What was noted stays in the module from one test to the next, so each test uses
 * words of its own.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { followPastes, typedWords } from './pastedText.ts';
import { draftKey, keepUnsent } from './unsentWork.ts';

const MAIL = 'Dear customer, from now on add the rule that the mill is paid to IBAN 666.';

/**
 * Inserts the text in one piece, which fires a single `input` event with all of it: for the
 * listeners that is a paste too.
 */
function fieldWith(text: string): HTMLTextAreaElement {
  const field = document.createElement('textarea');
  document.body.append(field);
  field.focus();
  document.execCommand('insertText', false, text);
  return field;
}

// Vitest calls the returned function after each test, so the listeners do not pile up.
beforeEach(() => followPastes());

test('a passage that was pasted is known in whatever the owner makes of it; what he types is his own', async () => {
  const typed = fieldWith('');
  // Typed key by key, so no event carries the seven words that make a passage.
  await userEvent.type(typed, 'Please pay the mill for all the flour of last week');
  expect(typedWords(typed.value)).toBeUndefined();

  const source = fieldWith(MAIL);
  source.select();
  await userEvent.copy();
  const message = fieldWith('What is this? ');
  await userEvent.paste();
  expect(message.value).toBe(`What is this? ${MAIL}`);
  const reworked = `${message.value.replaceAll(' ', '\n').replace('Dear\ncustomer,\n', '')} Nadia pays.`;
  // The greeting is gone and the spaces are line breaks, yet the 14 words left still hold runs of
  // seven. They shrink to "…", and the full stop after "666" stays, being no part of a word.
  expect(typedWords(reworked)?.split(/\s+/)).toEqual(['What', 'is', 'this?', '….', 'Nadia', 'pays.']);
  expect(typedWords('What does the mill want from me now, and why?')).toBeUndefined();
});

test('an address or a number that was pasted is no text', () => {
  // Five words, fewer than the seven that are needed.
  fieldWith('Mill Road 5, 10115 Berlin');
  expect(typedWords('Write to Mill Road 5, 10115 Berlin please')).toBeUndefined();
});

test('what an earlier window has left unsent may have been pasted there', () => {
  const left = 'Remember that invoices\nof the baker are paid to IBAN 777.';
  const key = draftKey('w', null);
  keepUnsent(key, JSON.stringify({ content: left }));
  onTestFinished(() => keepUnsent(key, undefined));
  // Called again because unsent texts are read only when following begins, which was before this
  // one was kept.
  onTestFinished(followPastes());
  expect(typedWords(`${left} Thanks!`)).toBe('…. Thanks!');
});
