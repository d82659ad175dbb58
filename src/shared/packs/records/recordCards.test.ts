/*
 * Pins down how a record's payload becomes a card: its Gmail link, importance, teaser, deadline
 * check and validation. The descriptors come from the real registry, so a change to the email or
 * RFP record type can break expectations here. Most inputs are edge cases, since models write the
 * payloads.
 */
import { expect, test } from 'vitest';
import {
  buildRecordCardFace,
  deriveRecordImportance,
  deriveSourceRef,
  isConfirmedPastDeadline,
  validatePackRecordPayload,
} from './recordCards.ts';
import { getPackRecordType } from './recordTypes.ts';

const mail = getPackRecordType('email_triage')!;
const rfp = getPackRecordType('rfp_opportunity')!;
const THREAD = 'https://mail.google.com/mail/u/0/#all/t1';

test.each([
  ['https://mail.google.com/mail/u/1/#inbox/t1', 'https://mail.google.com/mail/u/1/#inbox/t1'],
  ['http://mail.google.com/mail/u/1/', THREAD],
  ['https://mail.google.com.evil.example/mail/', THREAD],
  ['https://mail.google.com@evil.example/mail/', THREAD],
  ['https://evil.example/', THREAD],
])('the Gmail chip of a record with the address %s', (url, opened) => {
  expect(deriveSourceRef(mail, { threadId: ' t1 ', messageId: 'm1', url })).toMatchObject({
    url: opened,
    threadRef: { kind: 'gmail', threadId: 't1', messageId: 'm1' },
  });
  // Without a thread id there is no chip, even when the address is a good one.
  expect(deriveSourceRef(mail, { threadId: ' ', url })).toBeUndefined();
});

test('importance by tier and by scale', () => {
  // Tier names match after trimming but with their case: the first gives 85, the second the
  // default 60. "constructor" is no entry of the map, so it gets 60 as well.
  const tiers = [' Reply needed ', 'reply needed', 'constructor'];
  expect(tiers.map((priority) => deriveRecordImportance(mail, { priority }))).toEqual([85, 60, 60]);
  const scaled = (score: unknown, max = 200) =>
    deriveRecordImportance(
      { ...rfp, importanceFrom: { kind: 'scale', field: 'score', max, default: 7 } },
      { score },
    );
  // With a maximum of 200, 150 gives 75, and "250" gives 125, cut to 100. Null counts as the
  // number 0, while what is not numeric gets the default 7.
  const scores = [150, '250', null, 'high', undefined, { toString: 1 }];
  expect(scores.map((score) => scaled(score))).toEqual([75, 100, 0, 7, 7, 7]);
  // A maximum equal to the minimum leaves no range to scale by, so the value itself is rounded.
  expect(scaled(41.6, 0)).toBe(42);
});

test('a teaser is text, and never a link or a score', () => {
  const teaser = (payload: Record<string, unknown>) => buildRecordCardFace(rfp, 'Signs', payload).teaser;
  expect(teaser({ agency: 'Ulm', rationale: 'Fits', summary: ' ' })).toBe('Fits');
  expect(teaser({ agency: 7, score: '80', setAside: ' Small business ' })).toBe('Small business');
  expect(buildRecordCardFace(rfp, ' ', { url: 'https://ulm.example' })).toEqual({
    headline: 'RFP opportunity',
    teaser: 'RFP opportunity update',
  });
});

// A deadline passes when its UTC day ends, so midnight of August 1 already counts for July 31.
// Texts without a year or a day are never past.
test.each([
  ['2026-07-31', '2026-07-31T23:59:59.999Z', false],
  ['2026-07-31', '2026-08-01T00:00:00Z', true],
  ['2026-07-31T01:00:00Z', '2026-07-31T20:00:00Z', false],
  ['July 3, 2026', '2026-08-01T00:00:00Z', true],
  ['February 11, 2026 at 2:00 PM EST', '2026-02-11T12:00:00Z', false],
  ['February 11, 2026 at 2:00 PM EST', '2026-02-13T00:00:00Z', true],
  ['Due by noon on Thursday, 11th of Feb', '2027-02-13T00:00:00Z', false],
  ['Thursday, 12th February 2026, by noon', '2026-02-14T00:00:00Z', true],
  ['11.02.2026', '2026-02-13T00:00:00Z', true],
  ['December 31', '2026-08-01T00:00:00Z', false],
  ['TBD 2026', '2026-08-01T00:00:00Z', false],
])('the deadline %s at %s', (deadline, now, past) => {
  expect(isConfirmedPastDeadline(deadline, new Date(now))).toBe(past);
});

test('validation names everything that is wrong', () => {
  const issues = (title: string, payload: unknown, type = 'rfp_opportunity') =>
    validatePackRecordPayload(type, title, payload).issues;
  expect(issues('Signs', { score: '85', estimatedValue: '' })).toEqual([]);
  expect(issues('Signs', {}, 'constructor')).toEqual(['unknown recordType "constructor"']);
  expect(issues(' ', [])).toEqual(['empty title', 'payload is not an object']);
  expect(issues('Signs', { score: 'high', responseDeadline: '2020-01-01' })).toEqual([
    'field "responseDeadline" deadline has already passed — not biddable',
    'field "score" (score) is not numeric',
  ]);
});
