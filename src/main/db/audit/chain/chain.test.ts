/*
 * Exercises the hash chain of the audit log from writing to verification. Events are recorded,
 * stored rows are altered through `tamper`, and `verify` then has to name the place where the
 * chain stops holding. Other cases cover the triggers that refuse changes, their return after a
 * failed operation, and the conditions for accepting an event.
 */
import { expect, it } from 'vitest';
import type { AuditEvent } from '../auditEvent.ts';
import { getSqlite } from '../../connection/current.ts';
import { recordEvents, tamper, useAuditLog } from '../auditLog.fixture.ts';
import { auditTrail } from '../events/auditTrail.ts';
import { computeRowHash, GENESIS_PREV_HASH, HASHED_COLUMNS, hashedColumnsInSql } from './rowHash.ts';
import { recordAuditEvent } from './recordAuditEvent.ts';
import { AUDIT_TRIGGER_NAMES, ensureAuditTriggers, withAuditTriggersDropped } from './triggers.ts';
import { verifyAuditChain } from './verifyAuditChain.ts';

useAuditLog();

const TIME = '2026-01-01T00:00:00.000Z';
const verify = (workspaceId = 'a') => verifyAuditChain(getSqlite(), workspaceId);
const read = (sql: string) => getSqlite().prepare(sql).all();

it('keeps a chain for each workspace, whatever stands in its events', async () => {
  // Values that could come back different from how they were hashed. The lone surrogate in
  // `objectName` is replaced before both hashing and storing, so the two agree; the one in
  // `details` is turned into a plain escape by `JSON.stringify`.
  const events: Partial<AuditEvent>[] = [
    { objectName: 'half a character \ud83d', reason: 'a\0b', details: { half: '\ud83d', list: [1, null] } },
    { objectName: '\ufeff“ü” 😀', objectId: '0012', details: {}, occurredAt: '2026-01-01T02:00:00+02:00' },
    { objectName: '', objectSnapshot: { b: 1, a: { c: 2 } }, trigger: 'agent' },
  ];
  for (const event of events) {
    // The writes alternate, yet each workspace counts its own `seq` from 1 to 3.
    auditTrail.auditStrict('a', { action: 'run.start', outcome: 'success', ...event });
    auditTrail.auditStrict('b', { action: 'run.start', outcome: 'success', ...event });
  }
  expect(await verify('a')).toEqual({ ok: true, checked: 3 });
  expect(await verify('b')).toEqual({ ok: true, checked: 3 });
  expect(await verify('none')).toEqual({ ok: true, checked: 0 });

  const stored = read(
    `SELECT seq, prev_hash, object_id, details, occurred_at FROM audit.audit_events
     WHERE workspace_id = 'a' ORDER BY seq`,
  );
  // The id keeps its leading zeros as text, and 02:00 at +02:00 is stored as 00:00 UTC. An empty
  // record becomes '{}', whereas absent details stay null.
  expect(stored).toMatchObject([
    { seq: 1, prev_hash: GENESIS_PREV_HASH },
    { seq: 2, object_id: '0012', details: '{}', occurred_at: TIME },
    { seq: 3, details: null },
  ]);
});

/**
 * A changed `seq` or `workspace_id` would take the row out of its place and show as a gap.
 * `prev_hash` has to stay bytes for `toHex`, so it gets a case of its own below.
 */
const all = HASHED_COLUMNS.filter((column) => !['seq', 'workspace_id', 'prev_hash'].includes(column));

it.each([
  ...all.map((column) => ({
    sql: `UPDATE audit.audit_events SET "${column}" = 'x' WHERE seq = 2`,
    found: { brokenAt: 2 },
  })),
  { sql: `UPDATE audit.audit_events SET prev_hash = x'00' WHERE seq = 2`, found: { brokenAt: 2 } },
  { sql: 'DELETE FROM audit.audit_events WHERE seq IN (2, 3)', found: { gapAt: 2 } },
])('finds $sql', async ({ sql, found }) => {
  // Event 1 holds in every case, hence one checked. With 2 and 3 deleted, event 4 arrives where 2
  // was expected, and no purge accounts for that.
  recordEvents('a', [TIME, TIME, TIME, TIME]);
  tamper(sql);
  expect(await verify()).toEqual({ ok: false, checked: 1, ...found });
});

it('finds an event that was changed together with its hash by the event after it', async () => {
  recordEvents('a', [TIME, TIME, TIME]);
  // With its hash recomputed, event 2 is consistent in itself and still points to event 1. Event 3
  // carries the old hash of event 2 as its `prev_hash`, so the break shows there.
  tamper(`UPDATE audit.audit_events SET reason = 'x' WHERE seq = 2`);
  const values = getSqlite()
    .prepare<[], (string | number)[]>(`SELECT ${hashedColumnsInSql} FROM audit.audit_events WHERE seq = 2`)
    .raw()
    .get();
  tamper(`UPDATE audit.audit_events SET hash = x'${computeRowHash(values ?? [])}' WHERE seq = 2`);
  expect(await verify()).toEqual({ ok: false, checked: 2, brokenAt: 3 });
});

it('verifies what is left of a chain whose beginning is missing', async () => {
  recordEvents('a', [TIME, TIME, TIME]);
  // The first row read is now event 3. No checkpoint tells what preceded it, so only its own hash
  // can be checked.
  tamper('DELETE FROM audit.audit_events WHERE seq < 3');
  expect(await verify()).toEqual({ ok: true, checked: 1 });
});

it('verifies a chain that is read in many portions', async () => {
  // One more than ten full portions of 100, so the last read has to resume at `seq` 1001 with the
  // expected hash carried over.
  recordEvents('a', Array(1001).fill(TIME));
  expect(await verify()).toEqual({ ok: true, checked: 1001 });
});

it.each([
  'UPDATE audit.audit_events SET reason = NULL',
  'DELETE FROM audit.audit_events',
  'REPLACE INTO audit.audit_events SELECT * FROM audit.audit_events',
])('refuses %s', async (sql) => {
  recordEvents('a', [TIME]);
  // The REPLACE is stopped by the insert trigger, because its rows bring a `workspace_id` and
  // `seq` that exist already.
  expect(() => getSqlite().exec(sql)).toThrow('neither changed nor deleted');
  expect(await verify()).toEqual({ ok: true, checked: 1 });
});

it('protects the log again after an operation that failed or would not end in time', () => {
  recordEvents('a', [TIME]);
  const clear = () => getSqlite().exec('DELETE FROM audit.audit_events');
  const fail = () => {
    clear();
    throw new Error('failed');
  };
  expect(() => withAuditTriggersDropped(getSqlite(), fail)).toThrow('failed');
  // An async function runs up to its first await at once, so the events are already deleted when
  // the promise is noticed. Only the rollback brings them back.
  expect(() => withAuditTriggersDropped(getSqlite(), async () => clear())).toThrow('synchronous function');
  // Also when the caller's own transaction goes on.
  getSqlite().transaction(() => {
    // Nested, the transaction becomes a savepoint: the failure undoes this part while the outer
    // one commits.
    expect(() => withAuditTriggersDropped(getSqlite(), fail)).toThrow('failed');
  })();
  // This call would itself create missing triggers, so the empty result is what proves that none
  // were missing.
  expect(ensureAuditTriggers(getSqlite())).toEqual([]);
  expect(AUDIT_TRIGGER_NAMES).toHaveLength(3);
  expect(read('SELECT seq FROM audit.audit_events')).toEqual([{ seq: 1 }]);
});

it('refuses an event outside a transaction and one that is not in the vocabulary', () => {
  const event = { actorType: 'system', actorId: 'x', action: 'run.start', outcome: 'success' } as const;
  expect(() => recordAuditEvent(getSqlite(), 'a', event)).toThrow('inside a transaction');
  // `auditStrict` opens a transaction, so the event gets as far as the schema, which refuses the
  // action at run time.
  expect(() => auditTrail.auditStrict('a', { ...event, action: 'run.jump' as 'run.start' })).toThrow(
    'action',
  );
});
