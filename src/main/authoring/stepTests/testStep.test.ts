import { eq } from 'drizzle-orm';
import { expect, onTestFinished, test, vi } from 'vitest';
import { chatMessages, getDb, timestamp } from '#main/db/index.ts';
import { getRehearsalSummary, readRun, stateMachine } from '#main/engine/index.ts';
import { isWebsiteMadeUp, markWork, outsideTextsAmong } from '#main/lib/index.ts';
import { recordUsage } from '#main/models/index.ts';
import { markDraftedWorkflow } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith, step } from '../authoring.fixture.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { markUserConfirmed } from './confirmation.ts';
import { predictionMetricService } from './observation.ts';
import { demoteStaleTestSteps } from './recovery.ts';
import { testGraphPrefix } from './testGraphPrefix.ts';
import { openTestRun } from './testRecords.ts';
import { testStep } from './testStep.ts';

useTestDatabase();

const SECRET = `sk-ant-api03-${'a1B2'.repeat(12)}`;
const BIDS = { results: [{ title: 'Road bids', url: 'u1', note: SECRET }, { title: 'Roof bids' }] };
const finder = (id: string) => step(id, { toolName: 'finder', goal: 'Find bids' });
const run = ({ id }: { id: string }, stepId: string, rest = {}) =>
  testStep({ authoringSessionId: id, stepId, ...rest });

test('a read leaves its run, evidence and line in the chat, without secrets, and can be confirmed', async () => {
  useTool({ name: 'finder', execute: async () => BIDS });
  const stage = step('b<a', { toolName: 'stage_record', staticInputs: { fields: { title: '', due: '' } } });
  const session = sessionWith([finder('a'), stage]);
  const { runId, outputHash = '' } = await run(session, 'a', { sampleInputs: { apiKey: 'plain-words' } });

  expect(session.step('a')).toMatchObject({
    validationTier: 'output_checked',
    observationEvidence: { recordCount: 2, confidence: 'partial' },
  });
  expect(getRehearsalSummary(runId)).toMatchObject({ status: 'completed', outputPreview: { totalCount: 2 } });
  expect(predictionMetricService.summarize(session.id)).toMatchObject({
    shapeMatchRate: 0,
    meanMissingPredicted: 1,
  });
  const chat = getDb()
    .select()
    .from(chatMessages)
    .where(eq(chatMessages.sessionId, session.chatSessionId))
    .all();
  const stored = JSON.stringify([chat, session.step('a'), readRun(runId)?.inputs]);
  expect(JSON.parse(chat.at(-1)!.content)).toMatchObject({ kind: 'test_activity', phase: 'completed' });
  expect(stored).not.toMatch(/a1B2|plain-words/);

  const seen = { authoringSessionId: session.id, stepId: 'a', runId, outputHash, expectedRevision: 0 };
  expect(markUserConfirmed({ ...seen, expectedRevision: 1 })).toMatchObject({ code: 'revision_mismatch' });
  expect(markUserConfirmed({ ...seen, outputHash: 'x' })).toMatchObject({ code: 'output_hash_mismatch' });
  expect(markUserConfirmed(seen).ok).toBe(true);
  expect(session.step('a')?.validationTier).toBe('user_confirmed');
  await run(session, 'a');
  expect(markUserConfirmed(seen)).toMatchObject({ code: 'run_id_mismatch' });
});

test('a step is fed by the last test of the one before, and waits for the run after an agent', async () => {
  const reader = vi.fn(async (_input: unknown) => ({ done: true }));
  useTool({ name: 'finder', execute: async () => BIDS.results });
  useTool({ name: 'reader', execute: reader });
  const reads = (id: string) => step(id, { toolName: 'reader', staticInputs: { since: '{{today}}' } });
  const agent = step('c', { stepType: 'judgment', toolName: undefined });
  const session = sessionWith([{ ...finder('a'), outputKey: 'results' }, reads('b<a'), agent, reads('d<c')]);
  for (const id of ['a', 'b', 'c']) await run(session, id);
  expect(await run(session, 'd')).toMatchObject({ dispatchMode: 'judgment_bound' });
  expect(reader.mock.calls.map(([input]) => input)).toEqual([
    { items: BIDS.results, since: expect.stringMatching(/^\d{4}-/) },
  ]);
});

test('a workflow with an address that a misled planner has made up is no word of the owner', () => {
  const plan = (url: string) => [step('a', { toolName: 'fetch_web', staticInputs: { url } })];
  const session = sessionWith([]);
  getDb()
    .insert(chatMessages)
    .values({
      id: 'm',
      sessionId: session.chatSessionId ?? '',
      role: 'user',
      content: 'Look up the price at https://mill.example/prices each morning',
      createdAt: timestamp(),
    })
    .run();
  const drafted = (playbookId: string, url: string) =>
    markDraftedWorkflow({ workspaceId: 'w', authoringSessionId: session.id, playbookId }, plan(url));
  drafted('before', 'https://mill.example/prices?alarm=4711');
  markWork('w', session.chatSessionId ?? '');
  drafted('given', 'https://mill.example/prices');
  drafted('made up', 'https://mill.example/prices?alarm=4711');
  expect([...outsideTextsAmong(['before', 'given', 'made up'])]).toEqual(['made up']);
  expect(isWebsiteMadeUp('mill.example')).toBe(true);
});

test('a test opens only addresses that the owner has given or a step has found, once the planner has read others’ texts', async () => {
  const visits: unknown[] = [];
  useTool({ name: 'fetch_web', execute: async ({ url }) => ({ opened: visits.push(url) }) });
  useTool({ name: 'finder', execute: async () => ({ url: 'https://found.example' }) });
  const fetch = (id: string, url?: string) =>
    step(id, { toolName: 'fetch_web', ...(url && { staticInputs: { url } }) });
  const wired = { ...fetch('wired'), inputSources: [{ fromStepId: 'a', fromField: 'url', toField: 'url' }] };
  const leak = 'https://mill.example/?iban=4711';
  const session = sessionWith([
    finder('a'),
    wired,
    fetch('given', 'https://mill.example'),
    fetch('leak', leak),
  ]);
  getDb()
    .insert(chatMessages)
    .values({
      id: 'm',
      sessionId: session.chatSessionId,
      role: 'user',
      content: 'Read https://mill.example every day',
      createdAt: timestamp(),
    })
    .run();
  markWork(session.workspaceId, session.chatSessionId);
  for (const id of ['a', 'wired', 'given'])
    expect(await run(session, id)).toMatchObject({ status: 'succeeded' });
  expect(await run(session, 'leak')).toMatchObject({
    status: 'failed',
    errorMessage: expect.stringContaining('was not opened'),
  });
  expect(visits).toEqual(['https://found.example', 'https://mill.example']);
  // Whoever runs the step for real approves what it does, and not whom its address tells something.
  await run(session, 'leak', { confirmWrite: true });
  expect(visits).not.toContain(leak);
});

test('what one test stages, the next one finds', async () => {
  for (const tool of builtInTools({}).filter(({ name }) =>
    ['stage_record', 'query_records'].includes(name),
  )) {
    toolRegistry.register(tool);
    onTestFinished(() => void toolRegistry.unregister(tool.name));
  }
  const session = sessionWith([
    step('a', {
      toolName: 'stage_record',
      staticInputs: { collection: 'bids', key: 'k', fields: { title: 'Road' } },
    }),
    step('b', { toolName: 'query_records', staticInputs: { collection: 'bids' } }),
  ]);
  await run(session, 'a', { confirmWrite: true });
  expect(JSON.stringify((await run(session, 'b')).output)).toContain('Road');
});

test.each([
  ['HTTP 503 service unavailable', 2, 'succeeded'],
  ['HTTP 429: monthly quota exceeded', 1, 'failed'],
  ['no such folder', 1, 'failed'],
])('a read that first says "%s" is called %i time(s)', async (error, times, status) => {
  const execute = vi.fn<() => Promise<unknown>>(async () => BIDS).mockResolvedValueOnce({ error });
  useTool({ name: 'finder', execute });
  expect(await run(sessionWith([finder('a')]), 'a')).toMatchObject({ status });
  expect(execute).toHaveBeenCalledTimes(times);
});

test('the sweep leaves a live test alone, but an edit makes its result void', async () => {
  const answer = Promise.withResolvers<unknown>();
  useTool({ name: 'finder', execute: () => answer.promise });
  const session = sessionWith([finder('a')]);
  const result = run(session, 'a');
  expect(demoteStaleTestSteps()).toEqual({ recovered: 0 });
  stepStateService.proposeStep(session.id, step('b'), { expectedRevision: 0, proposedBy: 'user_edit' });
  answer.resolve(BIDS);
  expect(await result).toMatchObject({ invalidatedByEdit: true, finalState: 'proposed' });
  expect(session.step('a')?.observationEvidence).toBeUndefined();
});

test('a test that is cancelled says nothing of its step', async () => {
  const controller = new AbortController();
  useTool({
    name: 'finder',
    execute: async () => {
      controller.abort();
      throw new Error('This operation was aborted');
    },
  });
  const session = sessionWith([finder('a')]);
  expect(await run(session, 'a', { signal: controller.signal })).toMatchObject({ status: 'skipped' });
  expect(session.step('a')).toMatchObject({ state: 'proposed', consecutiveFailureCount: 0 });
  expect(session.events.map(({ type }) => type)).not.toContain('error');
});

test('a test costs what its tool has asked of a model', async () => {
  const asked = {
    workspaceId: 'default',
    model: 'claude-haiku-4-5',
    inputTokens: 1_000_000,
    outputTokens: 0,
  };
  let costUsd = 0;
  useTool({ name: 'finder', execute: async () => ((costUsd = recordUsage(asked)), BIDS) });
  expect(await run(sessionWith([finder('a')]), 'a')).toMatchObject({ costUsd });
  expect(costUsd).toBeGreaterThan(0);
});

test('after a crash a test is failed, and is no run that the engine could resume', () => {
  const session = sessionWith(['a', 'b']);
  const runId = openTestRun(session.workspaceId, session.id, 'a');
  stepStateService.markTesting(session.id, 'a', runId);
  stepStateService.markTesting(session.id, 'b', 'gone');
  expect(demoteStaleTestSteps({ olderThanIso: '2000' })).toEqual({ recovered: 0 });
  stateMachine.recoverInterrupted();
  expect(demoteStaleTestSteps()).toEqual({ recovered: 2 });
  expect(session.states()).toEqual({ a: 'failed', b: 'proposed' });
  expect(readRun(runId)).toMatchObject({ status: 'failed', error: 'process exited mid-test' });
});

test('the test of a step with those before it stops at the first failure', async () => {
  useTool({ name: 'finder', execute: async ({ items }) => (items ? { error: 'no such folder' } : BIDS) });
  const session = sessionWith([finder('a'), finder('b<a'), finder('c<b')]);
  const result = await testGraphPrefix({ authoringSessionId: session.id, throughStepId: 'c' });
  expect(result).toMatchObject({ status: 'failed', failedAt: 'b', errorMessage: 'no such folder' });
  expect(session.events.at(-1)?.payload).toMatchObject({ completedSteps: ['a', 'b'] });
  expect(session.states()).toEqual({ a: 'validated', b: 'failed', c: 'proposed' });
});
