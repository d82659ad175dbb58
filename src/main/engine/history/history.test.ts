/*
 * Exercises the lists, previews, rehearsal views and tidying of stored runs against a test
 * database, together with saving an output as a document. The tests store runs with small helpers,
 * call the real functions and compare what these return or leave in the tables. Many fixtures
 * differ from a listed run in just one field, so a wrong result points to the one condition that
 * let it in or kept it out.
 */
import { eq, sql } from 'drizzle-orm';
import { expect, onTestFinished, test } from 'vitest';
import {
  type AuditEvent,
  feedItems,
  getDb,
  playbooks,
  runPlanProgress,
  runSteps,
  runWorkbenchEvidence,
  stagedRecords,
  timestamp,
} from '#main/db/index.ts';
import { runStaging } from '#main/tools/index.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { insertRunCommand } from '../answers/insertRunCommand.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { registerRunHost } from '../hosts.ts';
import {
  listCommittedSends,
  recordSendCommitted,
  recordSendPending,
  runSendStream,
} from '../outward/sendRecords.ts';
import { saveOutputAsDocument } from '../results/autoSaveArtifact.ts';
import { readRun } from '../runs.ts';
import { buildOutputPreview } from './previews.ts';
import { getRehearsalDetails, getRehearsalSummary } from './rehearsals.ts';
import {
  countCompletedRuns,
  listBriefNotifications,
  listPendingRuns,
  listRuns,
  markBriefNotified,
  type RunFilter,
} from './runLists.ts';
import { backfillSummaries, deleteRun, resyncPlaybookNames } from './tidying.ts';

useTestDatabase();

const workspaceId = 'default';
const hoursAgo = (hours: number) => timestamp(Date.now() - hours * 3_600_000);
/**
 * Stores a completed run unless the fields say otherwise. The result is the run's id, which
 * several tests pass straight on.
 */
const store = (id: string, fields: Parameters<typeof storeQueuedRun>[0] = {}) =>
  storeQueuedRun({ id, status: 'completed', ...fields });
const list = (filter: Partial<RunFilter> = {}) => listRuns({ workspaceId, limit: 10, ...filter });
/**
 * A step's id is the run's id followed by the status, as in `refusedfailed`. A run can therefore
 * have one step of each status, and a test can name a step without reading it back.
 */
const addSteps = (runId: string, ...statuses: (typeof runSteps.$inferSelect)['status'][]) =>
  getDb()
    .insert(runSteps)
    .values(
      statuses.map((status) => ({
        id: runId + status,
        runId,
        name: status,
        type: 'action' as const,
        status,
      })),
    )
    .run();

// LIKE ignores the case of ASCII letters, so `CASH` finds `Weekly cash`. A searched `%` is escaped
// and finds just the name that contains one; unescaped it would match both listed runs.
test.each<[Partial<RunFilter>, string[]]>([
  [{}, ['new', 'old']],
  [{ limit: 1 }, ['new']],
  [{ includeRehearsals: true }, ['rehearsal', 'new', 'old']],
  [{ status: 'failed' }, ['old']],
  [{ search: 'CASH' }, ['old']],
  [{ search: '%' }, ['new']],
])('the list for %j is %j', (filter, expected) => {
  store('old', { startTime: hoursAgo(2), status: 'failed', playbookName: 'Weekly cash' });
  store('new', { startTime: hoursAgo(1), agentName: '100% Ann' });
  store('rehearsal', { mode: 'rehearsal' });
  // This run and the two after it appear in no expected list: one has a parent, one is dismissed
  // and one belongs to another workspace.
  store('child', { parentRunId: 'old' });
  store('hidden', { dismissedAt: timestamp() });
  store('foreign', { workspaceId: 'other' });
  expect(list(filter).map(({ id }) => id)).toEqual(expected);
});

test('a row says how far its run has come and what came of it, whatever is stored', () => {
  const playbookSnapshot = { steps: [1, 2, 3, 4], finalOutput: { destination: 'feed' } };
  // The first three items yield no text: one is empty, one is a number, and one has a record as
  // its content. The snippet comes from the fourth, cut from 5000 to 280 characters.
  const items = ['', 7, { content: {} }, { content: 'x'.repeat(5000) }];
  store('a', { startTime: hoursAgo(1), playbookSnapshot, outputs: { _quality: 1, items } });
  store('b', { startTime: hoursAgo(2), outputs: ['Long'], runSummary: { teaser: 'Short' } });
  store('c', { startTime: hoursAgo(3), outputs: ['Plain'] });
  store('damaged', { startTime: hoursAgo(4) });
  // Raw SQL is needed to store broken JSON. The row must still be listed, with nulls for what
  // would have been cut out of these columns.
  getDb().run(sql`UPDATE workflow_runs SET playbook_snapshot = '{', outputs = '[' WHERE id = 'damaged'`);
  addSteps('a', 'completed', 'repaired');
  addSteps('damaged', 'failed');
  // Run `a` declares four steps and has two on record, completed and repaired, which both count as
  // done: 2 of 4. Run `b` shows its teaser and not its output. The damaged run declares nothing
  // that can be read, so its one recorded step gives the total.
  expect(list()).toMatchObject([
    { stepsCompleted: 2, stepsTotal: 4, finalDestination: 'feed', outputSnippet: 'x'.repeat(280) },
    { outputSnippet: 'Short', stepsTotal: 0, agentAvatar: '' },
    { outputSnippet: 'Plain' },
    { stepsCompleted: 0, stepsTotal: 1, finalDestination: null, outputSnippet: null },
  ]);
});

test('a run that failed because the owner refused says so, and one that failed later does not', () => {
  for (const id of ['refused', 'retried', 'broken']) {
    store(id, { status: 'failed' });
    addSteps(id, 'failed');
    if (id !== 'broken') insertRunCommand({ runId: id, stepId: `${id}failed`, type: 'reject' });
  }
  // The refusal was filed against the first attempt. With the retry count at 1 the two attempts no
  // longer match, so the later failure is not put down to the owner.
  getDb().update(runSteps).set({ retryCount: 1 }).where(eq(runSteps.runId, 'retried')).run();
  expect(list().flatMap(({ id, rejectedByOwner }) => (rejectedByOwner ? id : []))).toEqual(['refused']);
});

test('whatever waits for the owner is pending, also the run of another run', () => {
  store('child', { status: 'awaiting_approval', parentRunId: 'done' });
  store('rehearsal', { status: 'awaiting_input', mode: 'rehearsal' });
  store('done');
  addSteps('child', 'completed', 'awaiting_approval');
  // The child is listed although it has a parent, and the waiting rehearsal is left out. Of the
  // child's two steps, the one that awaits approval is picked.
  expect(listPendingRuns(workspaceId)).toMatchObject([
    { id: 'child', awaitingStep: { name: 'awaiting_approval' } },
  ]);
});

test('the brief tells once of the results of two days', () => {
  // An end 47 hours ago lies just inside the window of 48. The empty summary counts as present but
  // has neither headline nor teaser, so both must come from elsewhere.
  const wanted = { inputs: { notifyOnBrief: true }, runSummary: {}, endTime: hoursAgo(47) };
  // Started 99 hours ago, yet wanted, because the end decides where there is one. The headline
  // falls back to the trimmed task title and the teaser to the output.
  store('long', { ...wanted, startTime: hoursAgo(99), taskTitle: ' Rent ', outputs: ['Paid'] });
  // Without an end the start decides. Such runs come from a second read and so stand after those
  // that have an end.
  store('endless', { ...wanted, endTime: null, runSummary: { headline: 'News' } });
  store('old', { ...wanted, endTime: hoursAgo(49) });
  store('silent', { ...wanted, runSummary: { silent: true } });
  store('bare', { ...wanted, runSummary: null });
  store('unwanted', { ...wanted, inputs: {} });
  expect(listBriefNotifications(workspaceId)).toEqual([
    { id: 'long', headline: 'Rent', teaser: 'Paid' },
    { id: 'endless', headline: 'News', teaser: null },
  ]);
  markBriefNotified(['long']);
  expect(listBriefNotifications(workspaceId)).toMatchObject([{ id: 'endless' }]);
});

test('the week is rated by the real runs that have ended by themselves', () => {
  // Strict equality also demands that `successRate` is absent, not merely undefined, when no run
  // has ended.
  expect(countCompletedRuns(workspaceId)).toStrictEqual({ completed: 0 });
  for (const status of ['completed', 'completed_with_errors', 'failed', 'cancelled'] as const) {
    store(status, { status, endTime: hoursAgo(1) });
  }
  // The week is 168 hours long, so an end 200 hours ago is outside it.
  store('old', { endTime: hoursAgo(200) });
  store('rehearsal', { endTime: hoursAgo(1), mode: 'rehearsal' });
  // The cancelled run is not counted, which leaves one success among three ended runs: 33.3,
  // rounded to 33.
  expect(countCompletedRuns(workspaceId)).toEqual({ completed: 1, successRate: 33 });
});

test('neither view of a rehearsal shows a secret, or more than a window can take', () => {
  const key = 'sk-live0123456789abcdefghij';
  // The password is recognised by the name of its field, even inside `login`, and the key in the
  // note by its form.
  const inputs = { mocked: true, login: { password: 'hunter2' }, note: `Use ${key}` };
  // The second output alone has 120,000 characters, more than the 100,000 that the details may
  // hold, so the outputs are replaced by a truncated head.
  store('r', { mode: 'rehearsal', inputs, error: key, outputs: [{ title: key }, 'x '.repeat(60_000)] });
  const [summary, details] = [getRehearsalSummary('r'), getRehearsalDetails('r')];
  expect(JSON.stringify([summary, details])).not.toMatch(/hunter2|sk-live/);
  expect(summary).toMatchObject({ mocked: true, outputPreview: { kind: 'object' } });
  expect(details?.outputs).toMatchObject({ _truncated: true, label: 'outputs' });
  expect(getRehearsalSummary(store('real'))).toBeNull();
});

test.each<[unknown, object]>([
  [
    { results: [], items: [{ title: 'A', name: 'A', id: 'b' }, null, 3, 4] },
    { kind: 'array', items: [{ label: 'A', detail: 'b' }, { label: '3' }], totalCount: 4 },
  ],
  [
    { records: [], note: 'n' },
    { kind: 'object', fields: [{ key: 'records', value: '[]' }] },
  ],
  [
    { _truncated: true, preview: 'Cut' },
    { kind: 'scalar', scalar: 'Cut' },
  ],
  [{ mocked: true }, { kind: 'none' }],
])('the preview of %j', (value, expected) => expect(buildOutputPreview(value)).toEqual(expected));

/**
 * Leaves one row for the run in each of four places: evidence, staged records, plan progress and
 * committed sends. The ids derive from the run's, so two runs can gather side by side.
 */
function gather(runId: string): void {
  const at = timestamp();
  const scope = { workspaceId, scopeId: runId, scopeKind: 'run' } as const;
  const page = { sourceTool: 'fetch_web', content: 'Page', contentHash: 'h', fetchedAt: at, bytes: 4 };
  const step = {
    stepId: 's',
    stepIndex: 0,
    displayLabel: '',
    declaredStatus: 'done',
    updatedAt: at,
  } as const;
  const record = {
    collection: 'c',
    keyHash: 'k',
    keyOriginal: 'k',
    fields: {},
    createdAt: at,
    updatedAt: at,
  };
  getDb()
    .insert(runWorkbenchEvidence)
    .values({ id: runId, ...scope, ...page })
    .run();
  getDb()
    .insert(stagedRecords)
    .values({ id: runId, ...scope, ...record })
    .run();
  getDb()
    .insert(runPlanProgress)
    .values({ entryId: runId, workspaceId, runId, ...step })
    .run();
  const key = { stream: runSendStream(runId), keyHash: 'k' };
  recordSendPending(workspaceId, key, { tool: 'gmail_send', call: 'to: Ada' });
  recordSendCommitted(workspaceId, key, { tool: 'gmail_send' });
}

test('a run goes with what it has gathered, but only when the audit log has taken that', () => {
  const audited: AuditEvent[] = [];
  // While this is true the audit log refuses the event and the deletion must fail. The second
  // attempt can succeed only because the first left the run in place.
  let isFull = true;
  const auditStrict = (_workspaceId: string, event: AuditEvent) => {
    if (isFull) throw new Error('Disk full');
    audited.push(event);
    return null;
  };
  onTestFinished(replaceAuditTrail({ auditStrict, auditLenient: () => null }));
  for (const id of ['gone', 'kept']) gather(store(id, { status: 'paused' }));
  expect(() => deleteRun('gone')).toThrow('Disk full');
  isFull = false;
  expect(deleteRun('gone')).toEqual({ success: true });

  expect(audited).toMatchObject([{ action: 'run.delete', objectId: 'gone' }]);
  expect(list()).toMatchObject([{ id: 'kept' }]);
  expect(getDb().select().from(runWorkbenchEvidence).all()).toMatchObject([{ scopeId: 'kept' }]);
  expect(['gone', 'kept'].map((runId) => runStaging.listCollections({ workspaceId, runId }).length)).toEqual([
    0, 1,
  ]);
  expect(['gone', 'kept'].map((runId) => listCommittedSends(workspaceId, runId).length)).toEqual([0, 1]);
  // Plan progress outlives its run: the row stays and is marked with the time of the deletion.
  expect(getDb().select().from(runPlanProgress).all()).toMatchObject([
    { runDeletedAt: expect.any(String) },
    { runDeletedAt: null },
  ]);
});

test('an active run is not deleted, and one that a room names is hidden', () => {
  // This host keeps any run it is asked about. The queued one is refused all the same, because the
  // status is checked first.
  onTestFinished(registerRunHost({ keeps: () => true }));
  expect(() => deleteRun(store('queued', { status: 'queued' }))).toThrow('cancel it first');
  expect(deleteRun(store('named'))).toEqual({ success: true, hidden: true });
  expect(readRun('named')?.dismissedAt).toBeTruthy();
});

test('older runs get their summaries, but the answer to a room no card', async () => {
  // The output carries its summary in a fenced block, and the headline expected below is the one
  // in that block.
  const outputs = ['```runSummary\n{"headline":"Three bids","teaser":"All small","highlights":[]}\n```'];
  store('room', { outputs, inputs: { roomRequestId: 'q' } });
  store('empty', { outputs: { _quality: 1, items: [] } });
  const request = { workspaceId, limit: 10 };
  const found = { scanned: 2, candidates: ['room'], skipped: 1, errors: [] };
  // The dry run comes first, since the real one stores a summary and the run would then no longer
  // be found.
  expect(await backfillSummaries({ ...request, dryRun: true })).toEqual({ ...found, summarized: 0 });
  expect(await backfillSummaries(request)).toEqual({ ...found, summarized: 1 });
  expect(readRun('room')?.runSummary).toMatchObject({ headline: 'Three bids' });
  // The run answers a request from a room, so it is summed up without a card in the feed.
  expect(getDb().select().from(feedItems).all()).toEqual([]);
});

test('runs take the new name of their playbook', () => {
  const at = timestamp();
  getDb()
    .insert(playbooks)
    .values({ id: 'p', workspaceId, name: 'New', createdAt: at, lastModified: at })
    .run();
  store('r', { playbookId: 'p', playbookName: 'Old' });
  // Its playbook has no row, so there is no name to propose. It still counts as scanned.
  store('orphan', { playbookId: 'gone', playbookName: 'Old' });
  const found = { scanned: 2, proposals: [{ runId: 'r', from: 'Old', to: 'New' }] };
  expect(resyncPlaybookNames({ workspaceId, dryRun: true })).toEqual({ ...found, updated: 0 });
  expect(resyncPlaybookNames({ workspaceId })).toEqual({ ...found, updated: 1 });
  expect(readRun('r')?.playbookName).toBe('New');
});

test('an output becomes one document, and only in its own workspace', () => {
  store('r', { taskTitle: 'Rent', outputs: ['Paid.'] });
  expect(() => saveOutputAsDocument('r', 'other')).toThrow('Run not found');
  expect(() => saveOutputAsDocument(store('empty'), workspaceId)).toThrow('no output to save');
  const saved = saveOutputAsDocument('r', workspaceId);
  expect(saved).toMatchObject({ created: true, name: expect.stringMatching(/^Rent — /) });
  // Saving again returns the same document and says that it was not created this time.
  expect(saveOutputAsDocument('r', workspaceId)).toEqual({ ...saved, created: false });
});
