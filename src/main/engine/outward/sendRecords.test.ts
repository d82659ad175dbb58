/*
 * Covers what is kept of a send, and when two calls count as the same. The first two tests take
 * rows of `seenItems` from pending to committed or withdrawn, under a clock that is set by hand so
 * that stored times can be compared. The others derive identities from arguments alone.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { getDb, seenItems } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { deriveIdentity, registerIdentityExtractor } from './sendIdentity.ts';
import {
  chatSendStream,
  isSendRecorded,
  listPendingSends,
  readSendState,
  recordSend,
  recordSendCommitted,
  recordSendPending,
  runSendStream,
  withdrawPendingSend,
} from './sendRecords.ts';

useTestDatabase();
// Only `Date` is replaced, so real timers still run.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-01-01') }));
afterEach(() => void vi.useRealTimers());

const tool = { tool: 'mcp_c_send' };
const sendOf = (runId: string, keyHash = 'k') => ({ stream: runSendStream(runId), keyHash });

test('a send is pending until it is confirmed, and never again', () => {
  recordSendPending('w', sendOf('a'), tool);
  recordSendPending('w', sendOf('b'), tool);
  recordSendPending('other', sendOf('a'), tool);
  recordSend('w', { stream: chatSendStream('chat'), keyHash: 'k' });
  const at = '2026-01-01T00:00:00.000Z';
  expect(listPendingSends('w', 'a')).toMatchObject([{ keyHash: 'k', ...tool, call: '', at }]);
  // Four rows exist, but one lies in another workspace, and the chat's is a plain mark without a
  // state.
  expect(listPendingSends('w')).toHaveLength(2);

  vi.setSystemTime(Date.parse('2026-01-02'));
  recordSendCommitted('w', sendOf('a'), tool);
  // Neither a new attempt nor a withdrawal may undo a confirmation, or the same thing could be
  // sent twice.
  recordSendPending('w', sendOf('a'), tool);
  withdrawPendingSend('w', sendOf('a'));
  expect([readSendState('w', sendOf('a')), listPendingSends('w', 'a')]).toEqual(['committed', []]);
  // Confirmed a day later, the row still tells when the call was first handed over.
  expect(getDb().select().from(seenItems).all()[0]).toMatchObject({ firstSeenAt: at, payload: { at } });

  // Withdrawing deletes the row, so the send reads as one that was never tried.
  withdrawPendingSend('w', sendOf('b'));
  expect([readSendState('w', sendOf('b')), listPendingSends('w')]).toEqual([undefined, []]);
});

test('a plain mark is kept once', () => {
  const key = { stream: 's', keyHash: 'k' };
  expect(isSendRecorded('w', key)).toBe(false);
  recordSend('w', key);
  vi.setSystemTime(Date.parse('2026-01-02'));
  recordSend('w', key);
  expect(getDb().select().from(seenItems).all()).toMatchObject([
    { firstSeenAt: '2026-01-01T00:00:00.000Z', lastSeenAt: '2026-01-02T00:00:00.000Z' },
  ]);
});

const mail = { to: ['b@x.org', 'a@x.org'], subject: 'Offer' };
// The last member says whether both inputs get one identity. Lists of texts are sorted first,
// while recipients that are records are compared as they stand. With a caller's key nothing else
// is looked at: `k` and ` k ` both give `sem:k`, whatever `n` is.
test.each<[string, unknown, unknown, boolean]>([
  ['the order of members and what is absent', { a: 1, b: undefined }, { b: null, a: 1 }, true],
  ['the order of recipients', mail, { ...mail, to: ['a@x.org', 'b@x.org'] }, true],
  ['the text', mail, { ...mail, body: 'Hello' }, false],
  ['recipients that are records', { to: [{ email: 'a' }] }, { to: [{ email: 'b' }] }, false],
  [
    'everything but a key of the caller',
    { idempotencyKey: 'k', n: 1 },
    { idempotencyKey: ' k ', n: 2 },
    true,
  ],
])('sends that differ in %s', (_case, one, other, isSame) => {
  expect(deriveIdentity('send', one) === deriveIdentity('send', other)).toBe(isSame);
});

test('a tool says itself what makes its calls the same, under its full name before its bare one', () => {
  // The extractors are shared by the whole module, and registering a name twice throws, so each is
  // taken back after the test.
  onTestFinished(registerIdentityExtractor('pay', (input) => (input as { bill?: string }).bill));
  onTestFinished(registerIdentityExtractor('mcp_bank_pay', () => 'once'));
  const input = { bill: ' 7 ', idempotencyKey: 'k' };
  expect(deriveIdentity('mcp_c_pay', input)).toBe('sem:7');
  expect(deriveIdentity('mcp_bank_pay', input)).toBe('sem:once');
  // A blank bill identifies nothing, so the general rules take over and find the caller's key.
  expect(deriveIdentity('mcp_c_pay', { ...input, bill: ' ' })).toBe('sem:k');
});
