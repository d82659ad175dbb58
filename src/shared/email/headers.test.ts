/*
 * Checks three readings of mail text against tables of input and expected output: encoded words in
 * header values, the sender that a From header names, and the Gmail query for a choice of inbox
 * tabs. The rows share no state.
 */
import { expect, test } from 'vitest';
import { decodeEncodedWords } from './encodedWords.ts';
import { gmailTabsQuery, type GmailTab } from './gmailTabs.ts';
import { parseFromHeader } from './parseFromHeader.ts';

// Blanks between two encoded words vanish even when neither can be decoded; an unknown charset or
// broken bytes leave the word as written.
test.each([
  ['=?UTF-8?B?R3LDvMOf?=\r\n =?utf-8*de?Q?e_=3D_=C3=BCber?= alles', 'Grüße = über alles'],
  ['=?iso-8859-1?Q?=80?= und =?klingon?B?YQ==?=', '€ und =?klingon?B?YQ==?='],
  ['=?UTF-8?B?w?= =?UTF-8?Q?=C3?= =?UTF-8?Q?ok?=', '=?UTF-8?B?w?==?UTF-8?Q?=C3?=ok'],
])('%j is decoded word by word', (value, text) => {
  expect(decodeEncodedWords(value)).toBe(text);
});

test.each([
  ['"Berg, \\"Anna\\"" <Anna@Berg.example>', 'anna@berg.example', 'Berg, "Anna"'],
  ['=?UTF-8?B?w4RubmE=?= <a@b.example>', 'a@b.example', 'Änna'],
  ['a@b.example (Anna)', 'a@b.example', 'Anna'],
  ['A@b.example', 'a@b.example', null],
  ['"A@B.example" <a@b.example>', 'a@b.example', null],
  ['Anna <not an address>', null, 'Anna'],
  ['Undisclosed', null, 'Undisclosed'],
  [undefined, null, null],
])('the sender of %j', (value, address, name) => {
  expect(parseFromHeader(value)).toEqual({ address, name });
});

// The query follows the order of GMAIL_TABS, not the caller's, so ['updates', 'primary'] puts
// primary first.
test.each<[GmailTab[], string | null]>([
  [['forums', 'social', 'promotions', 'updates', 'primary'], null],
  [['primary'], 'category:primary'],
  [['updates', 'primary'], '{category:primary category:updates}'],
  [['updates'], 'category:updates -category:primary'],
  [['forums', 'social'], '{category:social category:forums} -category:primary'],
])('the tabs %j are searched as %j', (tabs, query) => {
  expect(gmailTabsQuery(tabs)).toBe(query);
});
