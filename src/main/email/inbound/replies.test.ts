import { expect, test } from 'vitest';
import { parseReplyCommand } from './replyCommand.ts';
import { commandText, splitOwnerEmail } from './replyText.ts';

test.each([
  ['Post.', null],
  ['POST 123456, thank you', '123456'],
  ['Yes please, “post” it 👍🏽', null],
])('%j approves', (text, code) => {
  expect(parseReplyCommand(text)).toEqual({ kind: 'approve', code });
});

test.each([
  'postしないで',
  'не post',
  'post 👎',
  'post ❌',
  'post?',
  "don't post",
  'post 1234567',
  'post 123456 654321',
  'postpone',
  '123456',
  'please skip',
  'constructor',
  '',
])('%j is no command', (text) => {
  expect(parseReplyCommand(` ${text}\n`)).toEqual({ kind: 'other', text });
});

test.each([
  ['✔️', 'unclear_approval'],
  ['Thanks!', 'unclear_approval'],
  ['Not an  expense!', 'skip'],
  ['not a duplicate', 'not_duplicate'],
  ['Check status.', 'check'],
  ['try again', 'retry'],
])('%j is %s', (text, kind) => {
  expect(parseReplyCommand(text).kind).toBe(kind);
});

test.each([
  ['post\r\n-- \r\nJo Smith', 'post'],
  ['post\n\nSent from my phone', 'post'],
  ['skip\n\nOn Tue, 6 Jan 2026 at 08:00, Tavrin <\nowner@example.com> wrote:\npost', 'skip'],
  ['On second thought, no\nOn Tue, Jo wrote:\n> post', 'On second thought, no'],
  ['post\nOn Monday, not before\n\nOn Tue, Jo wrote:\n> Reply', 'post\nOn Monday, not before'],
  ['> Reply "post"\nskip', 'skip'],
  ['skip\n\nFrom: Tavrin\nSent: Tuesday\nTo: Jo\n\npost', 'skip'],
])('the words of %j are %j', (body, words) => {
  expect(commandText(body)).toBe(words);
});

const BLOCK = 'From: Shop <s@shop.example>\nDate: Tuesday\nSubject: Receipt\n\nTotal 12';
const MARKED = `---------- Forwarded message ---------\n${BLOCK}`;

test.each([
  [MARKED, '', MARKED],
  [BLOCK, 'FW: Receipt', BLOCK],
  [BLOCK, ' fwd :Receipt', BLOCK],
  [`-----Original Message-----\n${BLOCK}`, 'Fwd:Receipt', `-----Original Message-----\n${BLOCK}`],
  [BLOCK, 'Forward planning', null],
])('%j under the subject %j forwards %j', (rest, subject, forwarded) => {
  const body = `Lunch with Anna\n\n${rest}\n`.replaceAll('\n', '\r\n');
  expect(splitOwnerEmail(body, subject)).toEqual({ words: 'Lunch with Anna', forwarded });
});
