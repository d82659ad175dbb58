/*
 * Tests the audit router on a real workspace database in a temporary folder: exporting a period as
 * a bundle of files, verifying the hash chain and reporting status. Each test stores events or
 * runs, exports through the caller and reads the written files back from disk. The export records
 * an event of its own, which is why some counts are one higher than the events a test stored.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  auditTrail,
  closeDb,
  getDb,
  getSqlite,
  openWorkspaceDatabase,
  repairEvents,
  runCommands,
  workflowRuns,
} from '#main/db/index.ts';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { auditRouter } from './audit.ts';

const caller = auditRouter.createCaller({});
/**
 * Both ends belong to the period; the first test places records exactly on them and one
 * millisecond or more outside.
 */
const january = { from: '2026-01-01T00:00:00.000Z', to: '2026-01-31T23:59:59.999Z' };
const inJanuary = '2026-01-15T12:00:00.000Z';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-audit-test-'));
  // The version given here must come back in the manifest.
  openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.2.3' });
});
afterEach(() => {
  // The database is closed before its folder is removed, since an open file can block deletion on
  // some platforms.
  closeDb();
  rmSync(folder, { recursive: true, force: true });
});

const record = (occurredAt: string, objectName = 'Invoices', workspaceId = 'default') =>
  auditTrail.auditStrict(workspaceId, { action: 'run.start', outcome: 'success', objectName, occurredAt });

/**
 * Stores a run with one approval and one repair event at the same time, so a period takes or
 * leaves all three together. The inputs and the command payload hold the word 'private', which the
 * export must leave out.
 */
function storeRun(id: string, startTime: string, workspaceId = 'default'): void {
  getDb()
    .insert(workflowRuns)
    .values({ id, workspaceId, agentId: 'g', startTime, inputs: { a: 'private' } })
    .run();
  const command = { id: `c-${id}`, runId: id, type: 'approve', createdAt: startTime } as const;
  getDb()
    .insert(runCommands)
    .values({ ...command, payload: { a: 'private' } })
    .run();
  const repair = {
    stepId: 's',
    attemptNumber: 1,
    failureClass: 'api',
    failureReason: 'No answer',
    mode: 'auto',
    strategy: 'retry',
    strategySource: 'taxonomy_default',
  } as const;
  getDb()
    .insert(repairEvents)
    .values({ ...repair, eventId: `r-${id}`, runId: id, workspaceId, startedAt: startTime })
    .run();
}

const read = (path: string, name: string) => readFileSync(join(path, name), 'utf8');

test('a period is exported with everything that belongs to it, and the same again later', async () => {
  // Sequence numbers follow the order of storing, not the time: these become 1 to 5, with the
  // mid-January record last.
  for (const time of [
    '2025-12-31T23:59:59.999Z',
    january.from,
    january.to,
    '2026-02-01T00:00:00.000Z',
    inJanuary,
  ]) {
    record(time);
  }
  record(inJanuary, 'Elsewhere', 'other');
  // Stored before 'early' although it starts later, so the expected order proves sorting by start
  // time.
  storeRun('late', january.to);
  storeRun('early', january.from);
  storeRun('before', '2025-12-31T00:00:00.000Z');
  storeRun('elsewhere', inJanuary, 'other');

  // Neither of the two nested folders exists yet; the export has to create them.
  const destDir = join(folder, 'new', 'place');
  const { path, manifest } = await caller.exportBundle({ ...january, destDir });
  expect(path).toBe(join(destDir, 'tavrin-audit-2026-01-01_2026-01-31'));
  const lines = read(path, 'audit-events.jsonl').trimEnd().split('\n');
  // 1 and 4 fall outside the period and 6 belongs to another workspace. 5 comes after 3 despite
  // its earlier date, because events are kept in chain order.
  expect(lines.map((line) => JSON.parse(line).seq)).toEqual([2, 3, 5]);
  // The hash of event 2 must equal prev_hash of event 3, so a reader of the file can follow the
  // link.
  expect(JSON.parse(lines[0] ?? '')).toMatchObject({
    object_name: 'Invoices',
    prev_hash: expect.stringMatching(/^[0-9a-f]{64}$/),
    hash: JSON.parse(lines[1] ?? '').prev_hash,
  });
  const runs = JSON.parse(read(path, 'runs.json'));
  expect(runs.map(({ id }: { id: string }) => id)).toEqual(['early', 'late']);
  expect(read(path, 'runs.json')).toBe(JSON.stringify(runs, null, 2));
  // The whole object is compared, so a payload field added to the approvals would fail here.
  expect(JSON.parse(read(path, 'approvals.json'))).toEqual([
    {
      id: 'c-early',
      run_id: 'early',
      step_id: null,
      type: 'approve',
      created_at: january.from,
      consumed_at: null,
      command_seq: null,
    },
    expect.objectContaining({ id: 'c-late' }),
  ]);
  expect(JSON.parse(read(path, 'repair-events.json'))).toMatchObject([
    { event_id: 'r-early' },
    { event_id: 'r-late' },
  ]);
  for (const name of readdirSync(path)) expect(read(path, name)).not.toContain('private');

  const data = ['audit-events.jsonl', 'runs.json', 'approvals.json', 'repair-events.json'];
  // The digest covers the four data files joined in this fixed order; another order would give
  // another value. Manifest and summary are not part of it.
  const digest = createHash('sha256')
    .update(data.map((name) => read(path, name)).join(''))
    .digest('hex');
  expect(JSON.parse(read(path, 'manifest.json'))).toEqual(manifest);
  // Three events lie in the period, but the chain check covers all five of the workspace, since
  // each link depends on the one before.
  expect(manifest).toMatchObject({
    range: january,
    appVersion: '1.2.3',
    counts: { auditEvents: 3, runs: 2, approvals: 2, repairEvents: 2 },
    chain: { ok: true, checked: 5 },
    digest,
    completeness: 'complete',
  });
  expect(read(path, 'summary.md')).toContain('Verified. All 5 events form an unbroken chain.');
  // Five events of this workspace plus the one the export itself recorded; the event in the other
  // workspace is not counted.
  expect(await caller.status()).toMatchObject({
    available: true,
    eventCount: 6,
    earliest: '2025-12-31T23:59:59.999Z',
  });
});

test('exports themselves do not change what the next one proves', async () => {
  record(inJanuary);
  // An end this far off also takes in the events that the exports record at the present time.
  const always = { from: '2026-01-01', to: '9999-12-31', destDir: folder };
  const [first, second] = await Promise.all([caller.exportBundle(always), caller.exportBundle(always)]);
  // The stored record and the first export's own event. The digest is the same all the same, so
  // export events are written to the file but left out of the digest.
  expect(second.manifest.counts.auditEvents).toBe(2);
  expect(second.manifest.digest).toBe(first.manifest.digest);
  expect(read(second.path, 'audit-events.jsonl')).toContain('"action":"log.export"');
});

test('a period without records gives empty files', async () => {
  const { path, manifest } = await caller.exportBundle({ ...january, destDir: folder });
  expect(read(path, 'audit-events.jsonl')).toBe('');
  expect(read(path, 'runs.json')).toBe('[]');
  // The empty event file adds nothing and the three JSON files add '[]' each.
  expect(manifest.digest).toBe(createHash('sha256').update('[][][]').digest('hex'));
});

test('an event that was changed shows in the export', async () => {
  record(inJanuary);
  // The trigger is dropped first so that the update can go through; the stored hash then no longer
  // fits the row.
  getSqlite().exec(`
    DROP TRIGGER audit.audit_events_no_update;
    UPDATE audit.audit_events SET object_name = 'Something else'`);
  // The very first event fails, so none counts as checked and the break is at sequence 1.
  expect(await caller.verify({})).toEqual({ ok: false, checked: 0, brokenAt: 1 });
  // A broken chain does not stop the export; it is written and marked as incomplete.
  const { path, manifest } = await caller.exportBundle({ ...january, destDir: folder });
  expect(manifest).toMatchObject({ completeness: 'incomplete', counts: { auditEvents: 1 } });
  expect(read(path, 'summary.md')).toContain('FAILED. The record at sequence 1 does not match');
});

// The dates become part of the folder name, so a period has to be a date as a whole: the second
// case ends in a valid one and is still refused.
test.each([
  { ...january, from: '../../../up' },
  { ...january, to: '/etc/pass/2026-01-01' },
])('a period from $from to $to is refused', async (period) => {
  await expect(caller.exportBundle({ ...period, destDir: folder })).rejects.toMatchObject({
    code: 'BAD_REQUEST',
  });
  expect(readdirSync(folder).filter((name) => name.startsWith('tavrin-audit'))).toEqual([]);
});

test('the owner chooses the folder, or none', async () => {
  // pickFolder reads this variable when it is called, so changing it later changes the owner's
  // answer.
  let chosen: string | null = null;
  const shown: string[] = [];
  const stand: Partial<Desktop> = {
    pickFolder: async () => chosen,
    showItemInFolder: async (path) => {
      shown.push(basename(path));
      // Showing the folder fails on purpose: the export must still report success.
      throw new Error('No file manager');
    },
  };
  const takeBack = provide(desktop, stand as Desktop);
  expect(await caller.exportBundleInteractive(january)).toEqual({ cancelled: true });
  // A cancelled choice records no export event either.
  expect(await caller.status()).toMatchObject({ eventCount: 0 });
  chosen = folder;
  expect(await caller.exportBundleInteractive(january)).toMatchObject({ cancelled: false });
  expect(shown).toEqual(['tavrin-audit-2026-01-01_2026-01-31']);
  takeBack();
});

test('without an audit log there is nothing to verify or export', async () => {
  // afterEach closes the database again, so closeDb has to accept a second call.
  closeDb();
  // status answers with empty values, while verify and the export are refused.
  expect(await caller.status()).toMatchObject({ available: false, eventCount: 0, earliest: null });
  await expect(caller.verify()).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message: 'Audit log is not available',
  });
  await expect(caller.exportBundleInteractive(january)).rejects.toThrow('not available — nothing to export.');
});
