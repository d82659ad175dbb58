/*
 * Follows a mail's text on its way to a command: bare phrases first, then the writer's words once
 * quotes and signatures are cut, then both steps together through `readReply`. The last table
 * covers the split between the owner's words and a forwarded mail. Most tables set near misses
 * beside real cases, because a wrong match would carry out something the writer did not ask for.
 */
import { expect, test } from 'vitest';
import { parseReplyCommand } from './replyCommand.ts';
import { readReply, replyWords } from './readReply.ts';
import { splitOwnerEmail } from './replyText.ts';

test.each([
  ['Post.', null],
  ['POST 123456, thank you', '123456'],
  ['Yes please, “post” it 👍🏽', null],
])('%j approves', (text, code) => {
  expect(parseReplyCommand(text)).toEqual({ kind: 'approve', code });
});

// A command has to be the whole text, so `please skip` fails. `constructor` stays unknown because
// the phrases are in a Map, which has no inherited keys.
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
  // The added blank and line feed show that the returned text is trimmed.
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

const DANA = { address: 'dana.reyes@birch.example' };
/**
 * The marked line has 25 characters, under the 60 from which the next line counts as its wrapped
 * end. An unmarked `post` directly below it is therefore the writer's answer.
 */
const QUOTE = 'On Tue, 6 Jan 2026 at 08:00, Tavrin <owner@example.com> wrote:\n> Reply "post" to log it.';

// Lines that only resemble a mail's head must stay. Name, Mail and Phone make three labels with an
// address, but no time; `By 10:00 on Friday, please:` has a time, but neither an address nor a
// marked quote below it.
test.each([
  ['post\r\n-- \r\nJo Smith', 'post'],
  ['skip\n\nOn Tue, 6 Jan 2026 at 08:00, Tavrin <\nowner@example.com> wrote:\npost', 'skip'],
  ['On second thought, no\nOn Tue, Jo wrote:\n> post', 'On second thought, no'],
  ['post\nOn Monday, not before\n\nOn Tue, Jo wrote:\n> Reply', 'post\nOn Monday, not before'],
  ['> Reply "post"\nskip', 'skip'],
  ['skip\n\nFrom: Tavrin\nSent: Tuesday\nTo: Jo\n\npost', 'skip'],
  [`${QUOTE}\n\npost`, 'post'],
  [`${QUOTE}\npost\n\nSent from my iPhone`, 'post'],
  [
    'skip\n\nFrom: Tavrin [mailto:owner@example.com]\n\nSent: Tuesday, January 6, 2026\n\nTo: Jo\n\npost',
    'skip',
  ],
  ['skip\nDate: Tue, 6 Jan 2026\nFrom: owner@example.com\nTo: jo@example.com\n\npost', 'skip'],
  ['skip\n\nОт: Tavrin <owner@example.com>\nОтправлено: 6 января 2026 г. 8:00\nКому: Jo\n\npost', 'skip'],
  ['skip\n\nвт, 6 янв. 2026 г. в 08:00, Tavrin <owner@example.com>:\n\npost', 'skip'],
  ['skip\n\n06.01.2026 8:00, Tavrin пишет:\n> post', 'skip'],
  ['By 10:00 on Friday, please:\nskip', 'By 10:00 on Friday, please:\nskip'],
  [
    'Ask\nName: Jo\nMail: jo@x.example\nPhone: 555 0100',
    'Ask\nName: Jo\nMail: jo@x.example\nPhone: 555 0100',
  ],
  ['Mastercard\n\nMany thanks,\nDana', 'Mastercard'],
  ['Paid from\nMastercard Gold', 'Paid from\nMastercard Gold'],
])('the words of %j are %j', (body, words) => {
  expect(replyWords(body, DANA)).toBe(words);
});

test.each([
  'Get Outlook for iOS<https://aka.ms/o0ukef>',
  'Get Outlook for Android',
  'Sent from Outlook for iOS',
  'Sent from Mail for Windows',
  'Sent from Yahoo Mail on Android',
  'Yahoo Mail: Search, Organize, Conquer',
  'Sent with Proton Mail secure email.',
  'Sent from Proton Mail for iOS',
  'Sent from my iPhone',
  'Sent from my Galaxy',
  'Von meinem iPhone gesendet',
  'Envoyé de mon iPhone',
  'Enviado desde mi iPhone',
  'Kind regards\nDana',
  'Thanks, Dana',
  'Dana',
  'Dana Reyes\nHead of Sales, Birch Roofing\n+1 (555) 010-0199\nwww.birch.example',
  'Mit freundlichen Grüßen\n\nDana Reyes\nTel.: 030 1234567\ndana.reyes@birch.example',
])('"post" counts above %j', (signature) => {
  // The second body puts the signature between command and quote, without an empty line. A null
  // code also shows that digits of a telephone number are not taken for one.
  for (const body of [`post\n\n${signature}`, `Post.\n${signature}\n\n${QUOTE}`])
    expect(readReply(body, DANA)).toEqual({ kind: 'approve', code: null });
});

// `, Dana` is cut off because it names the writer; `, Mastercard` has the same shape but does not,
// so it stays and spoils the command.
test.each([
  ['Post it please, Dana', 'approve'],
  ['Skip. - Dana', 'skip'],
  ['Post it to Dana', 'other'],
  ['Post it, Mastercard', 'other'],
])('%j is %s', (body, kind) => {
  expect(readReply(body, DANA).kind).toBe(kind);
});

test.each([
  'but not yet',
  'Wait',
  'Not the one that I sent from my iPhone',
  'Make it 380',
  'Thanks, but change the date',
  'Kind regards\nDana\nIs $395.00 right?',
  'Dana\nplease use the other card for this one',
])(
  '"post" is neither carried out nor a correction above %j, unless that proves to be a signature',
  (rest) => {
    const more = readReply(`post\n\n${rest}`, DANA);
    expect(more).toMatchObject({ kind: 'more', begins: 'post' });
    // `rest` is already joined into one line, the form in which `replyWords` compares signatures,
    // so it can be handed back unchanged.
    const signatures = 'rest' in more ? [more.rest] : [];
    expect(readReply(`post\n\n${rest}`, { ...DANA, signatures }).kind).toBe('approve');
    // A known signature must match in full: one more word and the reply is held back again.
    expect(readReply(`post\n\n${rest} now`, { ...DANA, signatures }).kind).toBe('more');
  },
);

/**
 * Without a marker line this counts as forwarded only under a subject that begins with `Fw:` or
 * `Fwd:`. Under any other subject it is cut off as history, and `forwarded` is null.
 */
const BLOCK = 'From: Shop <s@shop.example>\nDate: Tuesday\nSubject: Receipt\n\nTotal 12';
const MARKED = `---------- Forwarded message ---------\n${BLOCK}`;

test.each([
  [MARKED, '', MARKED],
  [BLOCK, 'FW: Receipt', BLOCK],
  [BLOCK, ' fwd :Receipt', BLOCK],
  [`-----Original Message-----\n${BLOCK}`, 'Fwd:Receipt', `-----Original Message-----\n${BLOCK}`],
  [BLOCK, 'Forward planning', null],
])('%j under the subject %j forwards %j', (rest, subject, forwarded) => {
  // Sent with CRLF but expected with plain line feeds, so the split has to convert them.
  const body = `Lunch with Anna\n\n${rest}\n`.replaceAll('\n', '\r\n');
  expect(splitOwnerEmail(body, subject)).toEqual({ words: 'Lunch with Anna', forwarded });
});
