/*
 * Drives the engine through its public contract with scripted agents and a test database, and
 * checks which runs begin, in which order, and what they leave behind. The default script records
 * each start and then blocks until the test ends that run, so a place stays taken for as long as a
 * test needs it. Most cases allow a single place, which makes the order visible in `started`.
 * Lease and time limit cases call those functions directly with a small context, and the room
 * cases put a fake room queue behind the engine.
 */
import { setImmediate } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, runCommands, runSteps } from '#main/db/index.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createExecutionEngine } from '../createExecutionEngine.ts';
import type { EngineContext } from '../EngineContext.ts';
import {
  createScriptedRuntime,
  provideScriptedAgents,
  storeQueuedRun,
  type AgentScript,
} from '../engine.fixture.ts';
import { inputGate } from '../gates/InputGate.ts';
import { PausableTimeout } from '../PausableTimeout.ts';
import { registerRunHost, type HostQueue } from '../hosts.ts';
import { createRegisters } from '../registers.ts';
import { readRun } from '../runs.ts';
import { registerRunExecutor, type RunExecutor } from '../specialRuns/runExecutors.ts';
import { startOwnerGates } from '../startOwnerGates.ts';
import { runStatus, stateMachine } from '../stateMachine.ts';
import { pauseTimeLimits, resumeTimeLimits } from '../timeLimits.ts';
import { getConcurrentRunLimit } from './capacity.ts';
import { acquireLease, releaseLease, renewLease } from './lease.ts';

useTestDatabase();

/** Runs end when the test says so, by run id. */
const ends = new Map<string, () => void>();
const started: string[] = [];
let script: AgentScript;
let stop: (() => unknown)[] = [];

// With one place, a second ordinary run can begin only after the first has ended or given its
// place away.
beforeEach(() => {
  vi.stubEnv('MAX_PARALLEL_RUNS', '1');
  ends.clear();
  started.length = 0;
  script = async ({ task, signal }) => {
    started.push(task.runId!);
    await new Promise<void>((resolve) => {
      ends.set(task.runId!, resolve);
      // Cancelling, pausing or shutting down has to end the blocked script too, or its promise
      // would stay open.
      signal.addEventListener('abort', () => resolve());
    });
    return 'Done.';
  };
  // Both read `script` when they are called and not here, so a test can replace it after this
  // setup.
  stop = [
    provideScriptedAgents((turn) => script(turn)),
    provide(executionEngine, createExecutionEngine({ createRuntime: () => createScriptedRuntime(script) })),
  ];
});

afterEach(async () => {
  // The engine has to shut down while it is still provided, before its services are withdrawn.
  await executionEngine.shutdown();
  for (const withdraw of stop) withdraw();
});

/**
 * The loop begins asynchronously, so this first waits until the script has registered its end,
 * then until the completion is stored.
 */
const end = async (runId: string) => {
  await vi.waitFor(() => expect(ends.has(runId)).toBe(true));
  ends.get(runId)?.();
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
};

// Only the leading whole number counts: '2.5' gives 2 and '1x' gives 1. A missing value, text,
// zero, a negative number and '9' all end at 3.
it.each([
  [undefined, 3],
  ['0', 3],
  ['-1', 3],
  ['many', 3],
  ['9', 3],
  ['2.5', 2],
  ['1x', 1],
])('with MAX_PARALLEL_RUNS %s executes %i runs at once', (lever, limit) => {
  expect(getConcurrentRunLimit({ MAX_PARALLEL_RUNS: lever })).toBe(limit);
});

// When the first run ends, the queue goes on with that run's workspace. So the third run comes
// before the second, which arrived earlier but belongs to another workspace.
it('holds runs until there is capacity and takes them in their order, of every workspace', async () => {
  const [first, second, third] = [
    storeQueuedRun(),
    storeQueuedRun({ workspaceId: 'other' }),
    storeQueuedRun(),
  ];
  const events: RunProgressEvent[] = [];
  // The event is sent during `startRun` itself, so the listener has to be there before.
  executionEngine.on(`run:${third}`, (event) => void events.push(event));
  for (const id of [first, second, third]) executionEngine.startRun(id);
  // Two runs wait at this moment, the second and the third itself.
  expect(events).toEqual([{ type: 'run_queued', runId: third, queueDepth: 2 }]);

  await end(first);
  await end(third);
  await end(second);
  expect(started).toEqual([first, third, second]);
  expect(executionEngine.queueDepth).toBe(0);
});

it('ends a run that failed on a full disk as soon as that can be stored', async () => {
  // Taken before the spy is installed, so that the replacement can still call the real transition.
  const { transition } = stateMachine;
  // Asked only for a transition to 'failed'. The first attempt is refused and the next goes
  // through, which makes the two calls expected below.
  const isFull = vi.fn<() => boolean>().mockReturnValueOnce(true).mockReturnValue(false);
  const spy = vi.spyOn(stateMachine, 'transition').mockImplementation((id, status, patch) => {
    if (status === 'failed' && isFull()) throw Object.assign(new Error('Full'), { code: 'SQLITE_FULL' });
    transition(id, status, patch);
  });
  onTestFinished(() => spy.mockRestore());
  const [run, next] = [storeQueuedRun(), storeQueuedRun()];
  script = async ({ task }) => {
    await setImmediate();
    if (task.runId === run) throw new Error('Nothing can be written');
    return 'Done.';
  };
  executionEngine.startRun(run);
  executionEngine.startRun(next);
  await vi.waitFor(() => expect(runStatus(next)).toBe('completed'), 10_000);
  expect([runStatus(run), isFull.mock.calls.length]).toEqual(['failed', 2]);
});

// There is one place and the parent keeps it. The child begins nevertheless, while the stranger,
// started before the child, is still waiting.
it('lets a run and the run that it waits for share a place', async () => {
  const parent = storeQueuedRun();
  const child = storeQueuedRun({ parentRunId: parent });
  const stranger = storeQueuedRun();
  executionEngine.startRun(parent);
  await vi.waitFor(() => expect(started).toEqual([parent]));
  executionEngine.startRun(stranger);
  executionEngine.startRun(child);
  await vi.waitFor(() => expect(started).toEqual([parent, child]));
});

// The child stops for its approval before its script runs, so it never shows up in `started`. The
// stranger gets the place although the parent has not ended.
it('gives the place of a run away while the run that it waits for asks the owner', async () => {
  const parent = storeQueuedRun();
  const child = storeQueuedRun({ parentRunId: parent, playbookSnapshot: { approvalRequired: true } });
  const stranger = storeQueuedRun();
  executionEngine.startRun(parent);
  await vi.waitFor(() => expect(started).toEqual([parent]));
  executionEngine.startRun(stranger);
  executionEngine.startRun(child);
  await vi.waitFor(() => expect(started).toEqual([parent, stranger]));
  expect(runStatus(child)).toBe('awaiting_approval');
});

// The parent has a limit of 1000 ms. Pausing by the child's id reaches the parent's timer through
// `parentRunId`, so 5000 ms pass without effect. After resuming, the full 1000 ms are still left
// and then run out.
it('does not count the time in which a run waits for one that asks the owner', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const parent = storeQueuedRun({ status: 'step_running' });
  const child = storeQueuedRun({ status: 'awaiting_input', parentRunId: parent });
  const context = { registers: createRegisters() } as EngineContext;
  const expire = vi.fn<() => void>();
  context.registers.runTimeouts.set(parent, new PausableTimeout(expire, 1000));
  pauseTimeLimits(context, child);
  vi.advanceTimersByTime(5000);
  expect(expire).not.toHaveBeenCalled();
  resumeTimeLimits(context, child);
  vi.advanceTimersByTime(1000);
  expect(expire).toHaveBeenCalledOnce();
});

it('does not let questions that nobody answers hold up other work', async () => {
  const working = script;
  // `asking` is declared further down, which works because the script reads it only once a run
  // executes.
  script = async (turn) =>
    turn.task.runId === asking ? `Answer: ${String(await turn.ask('ask_user', {}))}` : working(turn);
  const asking = storeQueuedRun();
  const approved = storeQueuedRun({ playbookSnapshot: { approvalRequired: true } });
  const next = storeQueuedRun();
  for (const id of [asking, approved, next]) executionEngine.startRun(id);
  await vi.waitFor(() => expect(runStatus(asking)).toBe('awaiting_input'));
  // The gate tells the engine of it.
  executionEngine.wakeQueuedRuns(asking);
  await vi.waitFor(() => expect(runStatus(approved)).toBe('awaiting_approval'));
  // Two runs are open with a question by now, and neither occupies the single place.
  await vi.waitFor(() => expect(started).toEqual([next]));
  // The answer comes while `next` holds the place. The run is expected to complete only after
  // `next` has ended, without a second answer.
  executionEngine.provideInput(asking, String(readRun(asking)?.pendingInput?.inputId), 'yes');
  await end(next);
  await vi.waitFor(() => expect(runStatus(asking)).toBe('completed'));
});

describe.each(['awaiting_approval', 'awaiting_input'])('runs that were %s', (status) => {
  // Brings three runs to an open question and answers all of them in one go. With a single place
  // this works only because each run gives its place away as it begins to wait. The gates are
  // started here, so no test has to call `wakeQueuedRuns` by hand.
  async function answerThree(): Promise<[string, string, string]> {
    stop.push(startOwnerGates());
    const working = script;
    const approvalRequired = status === 'awaiting_approval';
    if (!approvalRequired) script = (turn) => turn.ask('ask_user', {}).then(() => working(turn));
    const runs = [1, 2, 3].map(() => storeQueuedRun({ playbookSnapshot: { approvalRequired } }));
    for (const id of runs) executionEngine.startRun(id);
    await vi.waitFor(() => expect(runs.map(runStatus)).toEqual([status, status, status]), 10_000);
    // A run that is stored later should work at once and not ask as well.
    script = working;
    for (const id of runs) {
      if (approvalRequired) executionEngine.approveStep(id, stepOf(id), true);
      else executionEngine.provideInput(id, String(readRun(id)?.pendingInput?.inputId), 'yes');
    }
    return runs as [string, string, string];
  }
  const stepOf = (id: string) => getDb().select().from(runSteps).where(eq(runSteps.runId, id)).get()!.id;

  // For the second run the expected list is the first two ids, and so on. A run that began too
  // early, or the fourth overtaking an answered one, would break the comparison.
  it('go on one after the other, before those that have not begun', async () => {
    const runs = [...(await answerThree()), storeQueuedRun()];
    executionEngine.startRun(runs[3]!);
    for (const [index, id] of runs.entries()) {
      await vi.waitFor(() => expect(ends.has(id)).toBe(true), 10_000);
      expect(started).toEqual(runs.slice(0, index + 1));
      await end(id);
    }
  });

  it('can be stopped while they wait for a place', async () => {
    const [first, second, third] = await answerThree();
    // The first run has the place by now, so the second is stopped with its answer given but not
    // yet taken up. That answer must not start it later.
    executionEngine.cancelRun(second);
    await end(first);
    await end(third);
    expect(started).toEqual([first, third]);
  });
});

// The second start meets a loop that is already registered, the third a run that is completed.
it('executes a run once, however often it is started', async () => {
  const runId = storeQueuedRun();
  executionEngine.startRun(runId);
  executionEngine.startRun(runId);
  await end(runId);
  executionEngine.startRun(runId);
  expect(started).toEqual([runId]);
});

it('starts nothing while it shuts down, and keeps the run queued', async () => {
  const [active, queued] = [storeQueuedRun(), storeQueuedRun()];
  executionEngine.startRun(active);
  await vi.waitFor(() => expect(started).toEqual([active]));
  // Not awaited yet, so that the next start falls into the middle of the shutdown.
  const closing = executionEngine.shutdown();
  executionEngine.startRun(queued);
  await closing;
  expect(started).toEqual([active]);
  expect(runStatus(active)).toBe('interrupted');
  // A stored `queuedAt` means that the run still has a place in the queue for a later start.
  expect(readRun(queued)).toMatchObject({ status: 'queued', queuedAt: expect.any(String) });
});

// Two contexts with different process ids and one shared clock stand for two processes on the same
// database.
it('leases a run to one process at a time', () => {
  const runId = storeQueuedRun();
  let now = Date.parse('2026-01-01');
  const process = (id: string) =>
    ({ registers: createRegisters(id), clock: { now: () => now } }) as unknown as EngineContext;
  const [one, other] = [process('one'), process('other')];
  expect([acquireLease(one, runId), acquireLease(other, runId), acquireLease(one, runId)]).toEqual([
    true,
    false,
    true,
  ]);
  expect(renewLease(other, runId)).toBe(false);
  // Has no effect, as `other` does not own the lease. The renewal by `one` below would fail
  // otherwise.
  releaseLease(other, runId);
  now += 119_000;
  expect(renewLease(one, runId)).toBe(true);
  // Now at 238 s. The lease taken at 0 s would have run out, but the renewal at 119 s has extended
  // it.
  now += 119_000;
  expect(acquireLease(other, runId)).toBe(false);
  // At 240 s, 121 s after the last renewal, the lease has expired and can be taken. The former
  // owner learns of it by its next renewal.
  now += 2000;
  expect(acquireLease(other, runId)).toBe(true);
  expect(renewLease(one, runId)).toBe(false);
});

describe('in a room that works on one run at a time', () => {
  let holder: string | null;
  let mustYield: boolean;

  beforeEach(() => {
    holder = null;
    mustYield = false;
    const isFree = (runId: string) => holder === null || holder === runId;
    // Models a single room: `holder` is the run that has it, whatever the room id. Runs without a
    // room can always claim. The holder may claim again, and only the holder can release, so a
    // release by another run changes nothing.
    const queue: HostQueue = {
      roomForQueuedRun: (runId) => readRun(runId)?.roomId ?? null,
      roomQueueEnabled: () => true,
      roomIsAvailable: (runId) => !readRun(runId)?.roomId || isFree(runId),
      runsHeldByRooms: () => new Set(),
      claimRoomExecution(runId) {
        if (!readRun(runId)?.roomId) return true;
        if (!isFree(runId)) return false;
        holder = runId;
        return true;
      },
      releaseRoomExecution: (runId) => {
        if (holder === runId) holder = null;
      },
      // Set by a test to make the room refuse to go on with an answered run.
      continuationShouldYield: () => mustYield,
      recoverRoomExecutionClaims: () => 0,
    };
    stop.push(registerRunHost({ queue }));
  });

  it('passes over a run whose room is busy, which keeps its place', async () => {
    // A second place is free here, so only the busy room can hold `waiting` back.
    vi.stubEnv('MAX_PARALLEL_RUNS', '2');
    const holding = storeQueuedRun({ roomId: 'room' });
    const waiting = storeQueuedRun({ roomId: 'room' });
    const free = storeQueuedRun();
    executionEngine.startRun(holding);
    executionEngine.startRun(waiting);
    // Read before `free` overtakes, to show afterwards that being passed over does not move the
    // run to the end.
    const { queuedAt } = readRun(waiting)!;
    executionEngine.startRun(free);
    await vi.waitFor(() => expect(started).toEqual([holding, free]));
    expect(readRun(waiting)).toMatchObject({ status: 'queued', queuedAt });
    await end(holding);
    await vi.waitFor(() => expect(started).toEqual([holding, free, waiting]));
  });

  // `waiting` is never started by the test. Its earlier `queuedAt` alone puts it ahead of `late`,
  // whose start finds the room free.
  it('lets nobody overtake those that wait when the room has just been freed', async () => {
    const waiting = storeQueuedRun({ roomId: 'room', queuedAt: '2026-01-01T00:00:00.000Z' });
    const late = storeQueuedRun({ roomId: 'room' });
    executionEngine.startRun(late);
    await vi.waitFor(() => expect(started).toEqual([waiting]));
    await end(waiting);
    await vi.waitFor(() => expect(started).toEqual([waiting, late]));
  });

  it('starts a run that stands alone although everything is taken, and never repeats it', async () => {
    const [active, commit] = [storeQueuedRun(), storeQueuedRun()];
    // A failed fetch could look like something to try again, but the executor must be called
    // exactly once.
    const execute = vi.fn<RunExecutor['execute']>().mockRejectedValue(new Error('fetch failed'));
    const isFor = ({ id }: { id: string }) => id === commit;
    stop.push(registerRunExecutor({ isFor, execute, standsAlone: (id) => isFor({ id }) }));
    executionEngine.startRun(active);
    executionEngine.startRun(commit);
    await vi.waitFor(() => expect(runStatus(commit)).toBe('failed'));
    expect(execute).toHaveBeenCalledOnce();
  });

  it('gives its place away while a run waits for the owner, and takes the answer once it is free', async () => {
    const blocking = script;
    script = async (turn) =>
      turn.task.runId === asking ? `Answer: ${String(await turn.ask('ask_user', {}))}` : blocking(turn);
    const asking = storeQueuedRun({ roomId: 'room' });
    const next = storeQueuedRun({ roomId: 'room' });
    executionEngine.startRun(asking);
    executionEngine.startRun(next);
    // The gate tells the engine of it.
    await vi.waitFor(() => expect(runStatus(asking)).toBe('awaiting_input'));
    executionEngine.wakeQueuedRuns(asking);
    await vi.waitFor(() => expect(started).toEqual([next]));

    const inputId = String(readRun(asking)?.pendingInput?.inputId);
    // In a room's queue `deliverLater` keeps no callback, so an answer that comes too early has to
    // be found as a stored command. The row is put there by hand.
    getDb()
      .insert(runCommands)
      .values({
        id: 'c',
        runId: asking,
        type: 'provide_input',
        payload: { inputId, answer: 'yes' },
        createdAt: '2026',
      })
      .run();
    // False because `next` has the room. The question stays open and the answer is not consumed
    // yet.
    expect(executionEngine.provideInput(asking, inputId, 'yes')).toBe(false);
    expect(runStatus(asking)).toBe('awaiting_input');

    ends.get(next)?.();
    await vi.waitFor(() => expect(runStatus(asking)).toBe('completed'));
    // The stored answer was taken up and marked, and the room is free again after both runs.
    expect(getDb().select().from(runCommands).get()?.consumedAt).not.toBeNull();
    expect(holder).toBeNull();
  });

  it('has a run wait for its room also when its question has ended without an answer', async () => {
    stop.push(startOwnerGates());
    const blocking = script;
    script = async (turn) =>
      turn.task.runId === asking ? `Answer: ${String(await turn.ask('ask_user', {}))}` : blocking(turn);
    const asking = storeQueuedRun({ roomId: 'room' });
    const next = storeQueuedRun({ roomId: 'room' });
    executionEngine.startRun(asking);
    await vi.waitFor(() => expect(runStatus(asking)).toBe('awaiting_input'));
    executionEngine.startRun(next);
    await vi.waitFor(() => expect(started).toEqual([next]));
    // Goes straight to the gate and past the engine, as an ending without an answer does. The run
    // then has to regain its room by itself.
    inputGate.provide(String(readRun(asking)?.pendingInput?.inputId), undefined);
    // Gives the run a turn of the event loop in which it would wrongly go on if it did not wait.
    await setImmediate();
    expect([runStatus(asking), holder]).toEqual(['awaiting_input', next]);
    ends.get(next)?.();
    await vi.waitFor(() => expect(runStatus(asking)).toBe('completed'));
  });

  // The approval comes while `next` has the room, so the status must not change yet. The waiting
  // run begins its work only after `next` has ended.
  it('takes up an approval of all steps once the room is free', async () => {
    const playbookSnapshot = { approvalRequired: true };
    const waiting = storeQueuedRun({ roomId: 'room', playbookSnapshot });
    const next = storeQueuedRun({ roomId: 'room' });
    executionEngine.startRun(waiting);
    executionEngine.startRun(next);
    await vi.waitFor(() => expect(started).toEqual([next]));
    const step = getDb().select().from(runSteps).where(eq(runSteps.runId, waiting)).get();
    executionEngine.approveAllSteps(waiting, step!.id);
    expect(runStatus(waiting)).toBe('awaiting_approval');
    ends.get(next)?.();
    await vi.waitFor(() => expect(started).toEqual([next, waiting]));
  });

  it('lets others go first when the room has gone on with waiting runs often enough', async () => {
    script = async ({ ask }) => String(await ask('ask_user', {}));
    const asking = storeQueuedRun({ roomId: 'room' });
    executionEngine.startRun(asking);
    await vi.waitFor(() => expect(runStatus(asking)).toBe('awaiting_input'));
    executionEngine.wakeQueuedRuns(asking);
    const inputId = String(readRun(asking)?.pendingInput?.inputId);
    // Room and place are both free, so the refusal below comes from this switch alone. Once it is
    // off, the same answer is accepted.
    mustYield = true;
    expect(executionEngine.provideInput(asking, inputId, 'yes')).toBe(false);
    mustYield = false;
    expect(executionEngine.provideInput(asking, inputId, 'yes')).toBe(true);
    await vi.waitFor(() => expect(runStatus(asking)).toBe('completed'));
  });
});

// Pause and resume follow each other without an await, so the old loop is still registered when
// the run is resumed. The second entry in `started` shows that a new loop followed it. `end` then
// releases the second script, which has replaced the first in `ends`.
it('goes on with a run that was paused and resumed before its loop had ended', async () => {
  const runId = storeQueuedRun();
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(started).toEqual([runId]));
  executionEngine.pauseRun(runId);
  executionEngine.resumeRun(runId);
  await vi.waitFor(() => expect(started).toEqual([runId, runId]));
  await end(runId);
});

// A loop lets one turn of the event loop pass before it executes, and the pause falls into that
// gap. The run is still 'queued', gets a new place and is started by the queue without a resume.
it('keeps a run in the queue that is paused before it has begun', async () => {
  const runId = storeQueuedRun();
  executionEngine.startRun(runId);
  executionEngine.pauseRun(runId);
  expect(runStatus(runId)).toBe('queued');
  await vi.waitFor(() => expect(started).toEqual([runId]));
});
