/*
 * Checks the stream of `watchRun` against a started engine, with scripted model replies and one
 * tool that blocks until the test lets it go. A test stores a run, watches it and reads the newest
 * state that the watcher has been told; holding the tool back fixes the moment at which things
 * happen. The engine, the abort signal and the count of tool calls are made anew before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import type { RunUpdate } from '#shared/schemas/runMonitor.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { decideStep, stepMark } from '../answers/ownerCommands.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { getConcurrentRunLimit } from '../queue/capacity.ts';
import { startRealEngine } from '../realEngine.fixture.ts';
import { listPendingRuns } from './runLists.ts';
import { readStoredRun, watchRun } from './watchRun.ts';

useTestDatabase();
const { models } = useModelStandIns();

let started: ReturnType<typeof startRealEngine>;
let watching: AbortController;
/** Lets every call of the tool `read_slowly` return. */
let release: () => void;
let calls: number;

// One promise serves all calls of the tool, so a single `release` frees those that wait and lets
// later ones return at once.
beforeEach(() => {
  [started, watching, calls] = [startRealEngine(), new AbortController(), 0];
  const { promise, resolve } = Promise.withResolvers<object>();
  release = () => resolve({});
  useTool({ name: 'read_slowly', execute: () => (calls++, promise) });
});
afterEach(async () => {
  watching.abort();
  release();
  await started.stop();
});

const until = (check: () => unknown) => vi.waitFor(check, 15_000);

function start(playbookSnapshot = {}): string {
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', playbookSnapshot });
  started.engine.startRun(runId);
  return runId;
}

/**
 * `watchRun` is called before this function returns, and its stream reads what is stored while it
 * is built. So nothing that the test does next can slip in before the snapshot.
 */
function watch(runId: string) {
  const updates: RunUpdate[] = [];
  const ended = (async () => {
    for await (const update of watchRun(runId, watching.signal)) updates.push(update);
  })();
  const states = () =>
    updates.flatMap((update) => {
      if (update.type === 'stored') return update.stored.run;
      return update.type === 'state' ? update.run : [];
    });
  return { updates, ended, run: () => states().at(-1) };
}

it('tells a watcher who comes in the middle of every event, once', async () => {
  models.reply({ calls: [{ name: 'read_slowly', input: {} }] });
  models.reply('All the bills are entered.');
  const runId = start();
  // The run now stands inside its tool call: the call has to come out of the stored log, the
  // result as a live event.
  await until(() => expect(calls).toBe(1));
  const { updates, ended, run } = watch(runId);
  release();
  await ended;
  const told = updates.flatMap((update) => {
    if (update.type === 'stored')
      return Object.values(update.stored.stepLogs).flatMap((log) => log?.map(({ type }) => type));
    return update.type === 'agent_event' ? update.event.type : [];
  });
  expect(told.filter((type) => type === 'tool_call' || type === 'tool_result')).toEqual([
    'tool_call',
    'tool_result',
  ]);
  expect(run()).toMatchObject({ status: 'completed', steps: [{ result: 'All the bills are entered.' }] });
});

it('tells that an approved run waits for a place, and follows it from there', async () => {
  const runId = start({ approvalRequired: true });
  const { run } = watch(runId);
  await until(() => expect(run()).toMatchObject({ status: 'awaiting_approval', isAnswered: false }));
  const places = getConcurrentRunLimit();
  // The run that waits for approval takes no place, so as many others as the limit allows can fill
  // them all.
  for (let other = 0; other < places; other++) {
    models.reply({ calls: [{ name: 'read_slowly', input: {} }] });
    start();
  }
  await until(() => expect(calls).toBe(places));
  decideStep({ runId, stepId: run()!.steps[0]!.id, approved: true });
  // The decision is stored but not yet taken: the status stays, and only `isAnswered` turns.
  await until(() => expect(run()).toMatchObject({ status: 'awaiting_approval', isAnswered: true }));
  expect(listPendingRuns(run()!.workspaceId)).toMatchObject([{ isAnswered: true }]);
  // One reply more than there are places: with a limit of 3, three for the blocked runs and one
  // for the approved run.
  for (let each = 0; each <= places; each++) models.reply('All the bills are entered.');
  release();
  await until(() => expect(run()).toMatchObject({ status: 'completed', isAnswered: false }));
});

it('stays with a failed run, whose retry no decision of before settles', async () => {
  const runId = start({ approvalRequired: true });
  const { run } = watch(runId);
  await until(() => expect(run()?.status).toBe('awaiting_approval'));
  const stepId = run()!.steps[0]!.id;
  // The mark of the waiting step as the owner's list shows it now. It differs between attempts,
  // although the step keeps its id.
  const shown = () => stepMark(listPendingRuns(run()!.workspaceId)[0]!.awaitingStep!);
  const before = shown();
  decideStep({ runId, stepId, approved: false, seen: before });
  await until(() => expect(run()?.status).toBe('failed'));
  const approve = (seen: string) => decideStep({ runId, stepId, approved: true, seen });
  expect(() => approve(before)).toThrow(/answered in the meantime/);

  started.engine.resumeFromStep(runId, stepId, 'retry');
  await until(() => expect(run()).toMatchObject({ status: 'awaiting_approval', isAnswered: false }));
  // A mark from before the retry is refused, and the refusal leaves no answer behind.
  expect(() => approve(before)).toThrow(/answered in the meantime/);
  expect(run()).toMatchObject({ status: 'awaiting_approval', isAnswered: false });
  models.reply('All the bills are entered.');
  approve(shown());
  await until(() => expect(run()?.status).toBe('completed'));
});

it('tells whether a run has held something back for the owner, whatever its inputs are', () => {
  // `{}` carries no mark at all and must still give `false`, not null.
  const heldBack = (inputs: Record<string, unknown>) =>
    readStoredRun(storeQueuedRun({ inputs }))?.run.hasHeldBack;
  expect([{ [HELD_BACK_INPUT_KEY]: true }, { [HELD_BACK_INPUT_KEY]: false }, {}].map(heldBack)).toEqual([
    true,
    false,
    false,
  ]);
});
