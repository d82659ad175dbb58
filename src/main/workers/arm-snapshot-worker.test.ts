/*
 * Checks the monthly cost report of a workspace at three depths: through a real worker thread,
 * through the function that answers a request, and through the builder that adds up the numbers.
 * All tests share one database file in a temporary folder, which stays open here while the worker
 * reads it by its path. Costs and agents are emptied before each test, but recorded runs are not,
 * and only the last test adds any.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { agents, closeDb, getDb, llmUsage, openWorkspaceDatabase, projects } from '#main/db/index.ts';
import { addCost, addRun, provideRooms } from '#main/models/reports/reports.fixture.ts';
import { buildArmCloudSnapshot } from '#main/models/reports/buildArmCloudSnapshot.ts';
import {
  canonicalOrgArmPayload,
  ORG_ARM_LIMITS,
  OrgArmPayloadSchema,
} from '#shared/schemas/orgArmPayload.ts';
import { answerSnapshotRequest, type ArmSnapshotAnswer } from './arm-snapshot/answerSnapshotRequest.ts';

/**
 * The worker is given a path, not a connection, so the database has to be a real file.
 */
const folder = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
const databasePath = join(folder, 'workspace.db');
beforeAll(() => openWorkspaceDatabase(databasePath, { appVersion: '1.0.0' }));
// Closed before the folder goes, since Windows does not delete a file that is still open.
afterAll(() => {
  closeDb();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Fixed, and in UTC, so that the period is March 2026 whenever and wherever the tests run.
 */
const now = Date.parse('2026-03-20T12:00:00.000Z');
const origin = {
  sharedId: 'item',
  sharedKind: 'agent',
  sharedAt: '2026-01-01',
  packageAgentKey: null,
  relation: 'root',
} as const;
/**
 * Keyed by the id of the agent; the inventory must give the same origin back for ann.
 */
const context = { origins: { ann: origin } };

const request = { databasePath, workspaceId: 'w', context, now };

// The workspace row outlives a test, hence the insert that puts up with a row already there.
beforeEach(() => {
  getDb().delete(llmUsage).run();
  getDb().delete(agents).run();
  const workspace = { name: 'Signs', createdAt: '2026-01-01', updatedAt: '2026-01-01' };
  getDb()
    .insert(projects)
    .values({ id: 'w', ...workspace })
    .onConflictDoNothing()
    .run();
});

const addAgent = (id: string) =>
  getDb()
    .insert(agents)
    .values({ id, workspaceId: 'w', name: `Agent ${id}`, createdAt: '2026-01-01' })
    .run();

test('reads the month up to now while the application has the database open', async () => {
  addAgent('ann');
  // Must not show up in the inventory below, which lists ann alone.
  addAgent('playbook-planner-w');
  addCost({ agentId: 'ann', cost: 0.1, createdAt: '2026-03-02T23:59:00.000Z' });
  // Earlier on the same day than the cost before it: the two make one entry of 300,000 micros for
  // that day, but are paid for apart, as checks and as work.
  addCost({ agentId: 'ann', cost: 0.2, usageType: 'judge', createdAt: '2026-03-02T10:00:00.000Z' });
  addCost({ agentId: 'ann', cost: 5, createdAt: '2026-02-28T10:00:00.000Z' });
  // Falls on the first instant of the period and counts: 0.1 + 0.2 + 0.3 dollars are 600,000
  // micros, while the 5 of February stay out. The workflows have no entry for this day.
  addCost({ cost: 0.3, createdAt: '2026-03-01T00:00:00.000Z' });
  const worker = new Worker(new URL('./arm-snapshot-worker.ts', import.meta.url), { workerData: request });
  const [answer] = (await once(worker, 'message')) as [ArmSnapshotAnswer];
  // The worker has to end by itself after its answer; if it lived on, the test would run out of
  // time here. An error thrown inside it would already have rejected the wait for the message.
  await once(worker, 'exit');
  if (!answer.ok) throw new Error(answer.code);
  const snapshot = OrgArmPayloadSchema.parse(JSON.parse(answer.json));
  expect(snapshot).toMatchObject({
    periodStart: '2026-03-01T00:00:00.000Z',
    periodEnd: '2026-04-01T00:00:00.000Z',
    reportAsOf: '2026-03-20T12:00:00.000Z',
    inventory: [{ localAgentId: 'ann', name: 'Agent ann', origin }],
    totals: { costUsdMicros: 600_000 },
  });
  const workflows = snapshot.groups.find(({ kind }) => kind === 'workflows');
  expect(workflows).toMatchObject({
    id: 'group:workflows',
    daily: [{ day: '2026-03-02', costUsdMicros: 300_000 }],
    agents: [
      {
        localAgentId: 'ann',
        paidFor: expect.arrayContaining([
          { usageClass: 'work', costUsdMicros: 100_000 },
          { usageClass: 'checks', costUsdMicros: 200_000 },
        ]) as unknown,
      },
    ],
  });
  expect(snapshot.digest).toMatch(/^[0-9a-f]{64}$/);
});

describe('a report that cannot be built says only why', () => {
  test('the database is gone, and none is made', async () => {
    const elsewhere = join(folder, 'elsewhere.db');
    expect(await answerSnapshotRequest({ ...request, databasePath: elsewhere })).toEqual({
      ok: false,
      code: 'temporary_failure',
    });
    // Opening a database by its path can create the file, so a failed answer alone would not show
    // that nothing was left behind.
    expect(existsSync(elsewhere)).toBe(false);
  });

  test('the workspace is gone', async () => {
    expect(await answerSnapshotRequest({ ...request, workspaceId: 'gone' })).toEqual({
      ok: false,
      code: 'workspace_closed',
    });
  });

  test('a recorded cost is damaged', async () => {
    addCost({ cost: 2, createdAt: '2026-03-02' });
    // One bad row beside a good one: the whole report is refused, not just the row.
    addCost({ cost: -1, createdAt: '2026-03-02' });
    expect(await answerSnapshotRequest(request)).toEqual({ ok: false, code: 'snapshot_invalid' });
  });

  test('there are too many agents', async () => {
    // `<=` adds one agent more than the limit allows.
    for (let agent = 0; agent <= ORG_ARM_LIMITS.inventoryAgents; agent++) addAgent(`a${agent}`);
    expect(await answerSnapshotRequest(request)).toEqual({ ok: false, code: 'snapshot_limit' });
  });
});

test('rooms, jobs and questions add up by the rules of the payload', () => {
  provideRooms([{ id: 'r', name: 'x'.repeat(500), programId: 'p', outcomeSources: ['rfp_pipeline'] }], {
    questions: [
      { agentId: 'ann', runId: 'job', kind: 'ask_answered', createdAt: '2026-03-03' },
      { agentId: '__assistant__', runId: null, kind: 'ask_unanswered', createdAt: '2026-03-03' },
      { agentId: null, runId: null, kind: 'ask_unanswered', createdAt: '2026-03-03' },
    ],
  });
  const startTime = '2026-03-03T00:00:00.000Z';
  addRun({ id: 'job', startTime, roomId: 'r' });
  addRun({ startTime, status: 'failed' });
  addRun({ startTime, agentId: '' });
  addRun({ startTime, agentId: 'playbook-planner-w' });
  addRun({ startTime, agentId: '__assistant__', roomId: 'r' });
  addCost({ agentId: 'ann', roomId: 'r', createdAt: startTime });
  const { groups, totals, ...rest } = buildArmCloudSnapshot('w', context, now);
  // Two runs name room r, yet the room counts one job. Of the three questions only the one tied to
  // a run is counted, and it lands in that run's room. Keyed by kind, the comparison does not
  // depend on the order of the groups.
  const jobs = groups.map(({ kind, counts }) => [kind, counts.jobsStarted, counts.questionsRecorded]);
  expect(Object.fromEntries(jobs.map(([kind, ...counts]) => [kind, counts]))).toEqual({
    room: [1, 1],
    workflows: [1, 0],
    building: [1, 0],
    documents_chat: [1, 0],
  });
  // Not the plain sum of the groups: those hold four jobs, and the totals count three, of which
  // two finished and one failed.
  expect(totals.counts).toEqual({
    jobsStarted: 3,
    jobsFinished: 2,
    jobsClean: 2,
    jobsFailed: 1,
    questionsRecorded: 1,
    questionsAnswered: 1,
  });
  expect(groups.find(({ kind }) => kind === 'room')?.outcome?.lines).toHaveLength(6);
  // The two sides differ in the order of their keys and in their digest, so neither may influence
  // the canonical text.
  expect(canonicalOrgArmPayload({ groups, totals, ...rest, digest: 'other' })).toBe(
    canonicalOrgArmPayload({ ...rest, totals, groups }),
  );
});
