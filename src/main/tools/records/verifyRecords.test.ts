import { expect, test } from 'vitest';
import { asHtml, PAGES, redirect, send } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { runWorkbench } from '../evidence/runWorkbench.ts';
import { call, stageAll, task } from './records.fixture.ts';
import { runStaging } from './runStaging.ts';

useTestDatabase();
const web = useWebStandIn();

const collection = 'opportunities';
const url = 'https://bids.example/1';
const notice = send(asHtml({ title: 'Harbour dredging contract', paragraphs: PAGES[0]!.paragraphs }));
/**
 * The title is not on the page word for word: two of its three words are, a share of 0.67, which
 * passes the threshold of 0.6. The title "Harbour yyy zzz" reaches only 0.33.
 */
const open = { url, title: 'Harbour dredging zzz', responseDeadline: '2999-01-01' };
const stored = () => runStaging.queryRecords(task, collection).map(({ fields }) => fields);

// The last cell lists linkStatus, dueDateStatus, titleMatch and verificationLevel in that order,
// with "undefined" written out by String.
test.each([
  ['its page', {}, notice, 'ok future true confirmed'],
  ['a past deadline', { responseDeadline: '2001-01-01' }, notice, 'ok past true unconfirmed'],
  ['an unreadable deadline', { responseDeadline: 'Round 2' }, notice, 'ok unparseable true presumed'],
  ['another page', { title: 'Harbour yyy zzz' }, notice, 'ok future false unconfirmed'],
  ['a thin page', {}, send('<p>Sign in</p>'), 'ok future undefined confirmed'],
  ['a PDF', { responseDeadline: ' ' }, send('%PDF', 'application/pdf'), 'ok missing undefined presumed'],
  ['a failing site', {}, send('', 'text/html', 503), 'http_5xx future undefined unconfirmed'],
  ['a private address', {}, redirect('http://127.0.0.1/'), 'timeout future undefined unconfirmed'],
  ['no link', { url: '' }, notice, 'missing future undefined unconfirmed'],
])('a record with %s', async (_, fields, answer, verdict) => {
  web.serve(url, answer);
  stageAll({ k: { ...open, ...fields } });
  await call('verify_records', { collection });
  const { linkStatus, dueDateStatus, titleMatch, verificationLevel, verified } = stored()[0]!;
  expect([linkStatus, dueDateStatus, titleMatch, verificationLevel].map(String).join(' ')).toBe(verdict);
  // "unconfirmed" also ends in "confirmed", so the longer word is the one to test for.
  expect(verified).toBe(!verdict.endsWith('unconfirmed'));
  expect(runWorkbench.listEvidenceUrls('run', false)).toEqual(verdict.startsWith('ok') ? [url] : []);
});

test('a page is fetched once, and what it proved goes when it is gone', async () => {
  web.serve(url, notice);
  stageAll({ k: open });
  await call('verify_records', { collection });
  expect(web.visits.filter((visit) => visit.startsWith('bids.example'))).toHaveLength(1);
  expect(stored()[0]?.verificationEvidenceIds).toEqual([runWorkbench.listEvidence(task)[0]?.id]);

  web.serve(url, send('', 'text/html', 404));
  await call('verify_records', { collection });
  // The record's own fields must survive the second verdict. toMatchObject ignores extra
  // properties, so a leftover titleMatch needs the separate check.
  expect(stored()[0]).toMatchObject({ ...open, linkStatus: 'http_4xx', verificationEvidenceIds: [] });
  expect(stored()[0]).not.toHaveProperty('titleMatch');
});

test('a stopped call judges no record by the fetch it cut off, and says where to go on', async () => {
  const stop = new AbortController();
  // The signal is aborted while the page of c is being served, which puts the stop in the middle
  // of a fetch.
  web.serve(url, () => stop.abort());
  stageAll({ a: {}, b: {}, c: open, d: {} });
  // Offset 1 skips a; b has no link and is judged at once; c is cut off. So one is checked, and
  // the next call starts at 2 with c and d remaining.
  expect(await call('verify_records', { collection, offset: 1 }, { signal: stop.signal })).toMatchObject({
    checked: 1,
    remaining: 2,
    nextOffset: 2,
  });
  expect(stored().map(({ verified }) => verified)).toEqual([undefined, false, undefined, undefined]);
  expect(await call('verify_records', { collection, offset: 3, limit: null })).toMatchObject({
    nextOffset: null,
  });
  expect(await call('verify_records', { collection, limit: 2.5, offset: -1 })).toEqual({
    error: 'limit must be a positive integer; offset must be a nonnegative integer',
  });
});
