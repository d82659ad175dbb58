/*
 * Checks what a purge removes, what it leaves, and what it records about itself. The tests write
 * events of chosen ages into the chains of workspaces, run the purge at a fixed time, and then
 * compare sequence numbers, purge records and the verdict of the chain check. The last one goes
 * through the daily upkeep instead, to see that a failure in one workspace does not stop the
 * others.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { getDb, getSqlite } from '../../connection/current.ts';
import { workspaceSettings } from '../../tables/index.ts';
import { recordEvents, useAuditLog } from '../auditLog.fixture.ts';
import { ensureAuditTriggers } from '../chain/triggers.ts';
import { verifyAuditChain } from '../chain/verifyAuditChain.ts';
import { auditDbSizeMb } from './auditDbSizeMb.ts';
import { purgeAuditEvents } from './purgeAuditEvents.ts';
import { startAuditUpkeep } from './startAuditUpkeep.ts';

useAuditLog();

/** Without its audit event, which would stand in front of the old ones that these tests write. */
const storeSetting = (workspaceId: string, key: string, value: string) =>
  getDb().insert(workspaceSettings).values({ workspaceId, key, value, updatedAt: '' }).run();

const NOW = Date.UTC(2026, 0, 1);
/**
 * One time for each argument, in the given order, which is also the order in the chain. Ages may
 * therefore go up and down on purpose.
 */
const daysAgo = (...days: number[]) => days.map((count) => new Date(NOW - count * 86_400_000).toISOString());

beforeEach(() => {
  // Only the clock stands still. Immediates and intervals stay real, as the upkeep test has to
  // wait for work that runs through them.
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] });
  // Vitest runs the returned function after each test.
  return () => void vi.useRealTimers();
});

const purge = (now = NOW) => purgeAuditEvents(getSqlite(), 'a', now);
const verify = () => verifyAuditChain(getSqlite(), 'a');
const stored = () =>
  getSqlite()
    .prepare<[], { seq: number; action: string; reason: string | null; details: string | null }>(
      `SELECT seq, action, reason, details FROM audit.audit_events WHERE workspace_id = 'a' ORDER BY seq`,
    )
    .all();
const seqs = () => stored().map(({ seq }) => seq);

it('removes the beginning of a chain that is older than the retention window', async () => {
  // With the default window of 365 days, the first three are too old and the fourth is not. The
  // fifth is 400 days old but stays, because only an unbroken beginning may be cut off. Number 7
  // will be the purge's own record.
  recordEvents('a', daysAgo(500, 400, 366, 364, 400, 1));
  recordEvents('b', daysAgo(500));
  expect(purge()).toEqual({ purged: 3, throughSeq: 3 });
  expect(seqs()).toEqual([4, 5, 6, 7]);
  expect(stored().at(-1)).toMatchObject({ action: 'data.purge' });
  expect(JSON.parse(stored().at(-1)?.details ?? '')).toEqual({
    truncatedThroughSeq: 3,
    truncatedCount: 3,
    rangeFrom: daysAgo(500)[0],
    rangeTo: daysAgo(366)[0],
    lastHashBeforeTruncation: expect.stringMatching(/^[0-9a-f]{64}$/),
    reason: 'retention window elapsed',
  });
  expect(await verify()).toEqual({ ok: true, checked: 4, truncatedAt: 3 });
  expect(await verifyAuditChain(getSqlite(), 'b')).toEqual({ ok: true, checked: 1 });
  expect(ensureAuditTriggers(getSqlite())).toEqual([]);

  // Event 4 is still young enough and shields event 5, so nothing is removed and no further record
  // is written.
  expect(purge()).toEqual({ purged: 0, throughSeq: null });
  expect(seqs()).toEqual([4, 5, 6, 7]);
});

it('purges a whole chain, and again later', async () => {
  recordEvents('a', daysAgo(500, 400));
  expect(purge()).toEqual({ purged: 2, throughSeq: 2 });
  expect(await verify()).toEqual({ ok: true, checked: 1, truncatedAt: 2 });
  // The record of the first purge is now 400 days old itself. It is purged like any other event,
  // and the new record takes its place as number 4.
  vi.setSystemTime(NOW + 400 * 86_400_000);
  expect(purge(Date.now())).toEqual({ purged: 1, throughSeq: 3 });
  expect(seqs()).toEqual([4]);
  expect(await verify()).toEqual({ ok: true, checked: 1, truncatedAt: 3 });
});

// A window of 30 days is raised to 90, while the other three values are not positive numbers and
// give way to the default of 365.
it.each(['30', '0', '-5', 'soon'])('keeps events of the last 90 days when the window is %s days', (days) => {
  storeSetting('a', 'audit.retentionDays', days);
  recordEvents('a', daysAgo(89, 1));
  expect(purge()).toEqual({ purged: 0, throughSeq: null });
});

it('keeps everything when the window is longer than time itself', () => {
  // So many days in milliseconds go far beyond what a Date can hold. The cutoff stops at 1970
  // instead, and no event is older than that.
  storeSetting('a', 'audit.retentionDays', '1e12');
  recordEvents('a', daysAgo(5000));
  expect(purge()).toEqual({ purged: 0, throughSeq: null });
});

it('removes what is older than 90 days from a log over its size cap, and never more', async () => {
  storeSetting('a', 'audit.sizeCapMb', '0.1');
  // Event 1 falls to the retention window, events 2 to 401 to the size cap, which makes 401 in two
  // purges. Events 402 and 403 stay, followed by the two purge records.
  recordEvents('a', daysAgo(500, ...Array<number>(400).fill(100), 80, 1));
  const full = auditDbSizeMb(getSqlite()) ?? 0;
  expect(full).toBeGreaterThan(0.1);
  expect(purge()).toEqual({ purged: 401, throughSeq: 401 });
  expect(stored().map(({ details }) => JSON.parse(details ?? '{}').reason)).toEqual([
    undefined,
    undefined,
    'retention window elapsed',
    'size cap 0.1 MB exceeded',
  ]);
  expect(await verify()).toEqual({ ok: true, checked: 4, truncatedAt: 401 });

  // The file is as large as before, but nearly empty.
  expect(auditDbSizeMb(getSqlite())).toBeLessThan(0.1);
  expect(purge()).toEqual({ purged: 0, throughSeq: null });
  expect(stored()).toHaveLength(4);
});

it('says so in the log when it is over its cap with young events only', () => {
  storeSetting('a', 'audit.sizeCapMb', '0.01');
  recordEvents('a', daysAgo(89, 1));
  const actualMb = auditDbSizeMb(getSqlite());
  expect(purge()).toEqual({ purged: 0, throughSeq: null, floorHeldOverCap: { capMb: 0.01, actualMb } });
  // The details are compared as text, so the order of their keys matters too.
  expect(stored().at(-1)).toMatchObject({
    action: 'data.integrity',
    reason: `Audit log is ${actualMb} MB, over its 0.01 MB cap, but every event is inside the 90-day retention floor. Evidence kept; cap exceeded.`,
    details: JSON.stringify({ capMb: 0.01, actualMb, floorDays: 90 }),
  });
});

it('takes care of the chains of all workspaces, one after the other', async () => {
  for (const workspaceId of ['a', 'b', 'c']) recordEvents(workspaceId, daysAgo(500, 1));
  // Makes each insert for the second workspace fail. Its purge thus throws while writing its
  // record, before anything is deleted, and the third workspace must still get its turn.
  getSqlite().exec(`
    CREATE TEMP TRIGGER failure BEFORE INSERT ON audit.audit_events WHEN NEW.workspace_id = 'b'
    BEGIN SELECT RAISE(ABORT, 'failed'); END`);
  const stop = startAuditUpkeep();
  const purged = getSqlite()
    .prepare(`SELECT workspace_id FROM audit.audit_events WHERE action = 'data.purge'`)
    .pluck();
  // The upkeep returns before its first round is done, so the test waits for the two records it
  // expects.
  await vi.waitUntil(() => purged.all().length === 2);
  stop();
  expect(purged.all()).toEqual(['a', 'c']);
});
