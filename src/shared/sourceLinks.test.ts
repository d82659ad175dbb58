/*
 * Checks how links to mail threads and chat messages are built, picked out of a run's outputs and
 * reduced to a key for each conversation. Two sample links, one for each kind, serve several
 * tests, and broken variants are made by replacing one field of the mail link. The outputs are
 * tried both as a plain list and as a record that holds one.
 */
import { expect, it } from 'vitest';
import type { SourceLink } from './schemas/sourceLink.ts';
import {
  extractRunOutputText,
  extractSourceLinks,
  gmailThreadUrl,
  slackPermalinkFallback,
  sourceLinkKey,
} from './sourceLinks.ts';

const mail: SourceLink = {
  kind: 'gmail',
  url: gmailThreadUrl('t1'),
  label: 'Open in Gmail',
  direction: 'outbound',
  threadRef: { kind: 'gmail', threadId: 't1' },
};
const chat = (threadRef: { ts: string; threadTs?: string }): SourceLink => ({
  kind: 'slack',
  url: slackPermalinkFallback('C1', threadRef.ts),
  label: 'Open in Slack',
  direction: 'inbound',
  threadRef: { kind: 'slack', channelId: 'C1', ...threadRef },
});

// An absent or blank account leaves out the query. The plus sign must become %2B, since a bare one
// in a query can be read as a space.
it.each([
  [undefined, 'https://mail.google.com/mail/u/0/#all/a%2Fb'],
  ['  ', 'https://mail.google.com/mail/u/0/#all/a%2Fb'],
  [' me+work@x.test ', 'https://mail.google.com/mail/u/0/?authuser=me%2Bwork%40x.test#all/a%2Fb'],
])('opens a mail thread in the mailbox %j', (account, url) => {
  expect(gmailThreadUrl('a/b', account)).toBe(url);
});

it('links to a Slack message by its timestamp without the dot', () => {
  expect(slackPermalinkFallback('C1', '1790.000200')).toBe('https://slack.com/archives/C1/p1790000200');
});

it('reads the sound links out of a run, in order', () => {
  // The last three differ from the sound mail link in one field each: no https, a thread of the
  // other kind, an empty label.
  const unsound = [
    'text',
    { content: 'text' },
    { ...mail, url: 'http://mail.google.com/' },
    { ...mail, threadRef: chat({ ts: '1' }).threadRef },
    { ...mail, label: '' },
  ];
  const links = [chat({ ts: '1' }), mail];
  expect(extractSourceLinks([...unsound, ...links])).toEqual(links);
  expect(extractSourceLinks({ items: links })).toEqual(links);
  for (const outputs of [{ text: 'none' }, { items: 'none' }, 'none', null]) {
    expect(extractSourceLinks(outputs)).toEqual([]);
  }
});

it('gives all messages of a conversation one key', () => {
  // The message that opens a thread has no threadTs, so its own ts, 1.1, must give the key that
  // its replies get from their threadTs.
  const keys = [
    mail,
    chat({ ts: '1.1' }),
    chat({ ts: '2.1', threadTs: '1.1' }),
    chat({ ts: '3.1', threadTs: '1.1' }),
  ].map(sourceLinkKey);
  expect(keys).toEqual(['gmail:t1', 'slack:C1:1.1', 'slack:C1:1.1', 'slack:C1:1.1']);
});

it('finds the answer among the outputs of a run', () => {
  // Read from the end, 7 is no text and ' ' is blank, so ' last ' is the answer, with its spaces
  // kept.
  expect(extractRunOutputText(['first', ' last ', ' ', 7])).toBe(' last ');
  expect(extractRunOutputText({ items: ['first', { content: '', text: 'last' }] })).toBe('last');
  expect(extractRunOutputText(7)).toBeUndefined();
});
