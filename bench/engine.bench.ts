/*
 * Puts 500 queued runs in a temporary workspace and lets the execution engine work through them
 * with scripted agents, noting their order, how many run at once and how long the main loop is
 * blocked. While the engine is still running, `fullQueuePass` times one look at a full queue.
 * After it has stopped, `journalWrite` times a flush for a step with a long history. That order
 * matters, because the last part deletes all runs.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { executionEngine } from '#main/contracts/engine.ts';
import { closeDb, getDb, getSqlite, openWorkspaceDatabase, runSteps, workflowRuns } from '#main/db/index.ts';
import { createScriptedRuntime, provideScriptedAgents, storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { startExecutionEngine } from '#main/engine/index.ts';
import { StepJournal } from '#main/engine/loop/StepJournal.ts';
import type { Figure } from './measuring.ts';

const RUNS = 500;
const LIMIT = 3;
const EVENTS = 5000;

/**
 * Nanoseconds in a millisecond, the unit in which the event loop monitor reports.
 */
const MS = 1_000_000;

/** A morning's queue, a run with a long history, and what every start and every end of a run waits for. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
  const order: string[] = [];
  let executing = 0;
  let most = 0;
  // Stands for the agent of every run. It notes the run when it starts, and counts itself in and
  // out around a tool call of 1 ms, during which other runs can start; `most` keeps the highest
  // count.
  const script = async ({ task, call }: Parameters<Parameters<typeof createScriptedRuntime>[0]>[0]) => {
    order.push(task.runId!);
    most = Math.max(most, ++executing);
    await call('web_search', { query: 'figures' }, () => delay(1));
    executing--;
    return 'The figures are in.';
  };
  const withdraw = provideScriptedAgents(script);
  try {
    // The start times are a millisecond apart, so the order in which the runs are stored is the
    // order they are due in.
    const expected = Array.from({ length: RUNS }, (_, index) =>
      storeQueuedRun({
        startTime: new Date(Date.now() + index).toISOString(),
        playbookSnapshot: { instructions: 'Collect the figures. '.repeat(500) },
      }),
    );
    const blocked = monitorEventLoopDelay({ resolution: 1 });
    blocked.enable();
    const started = performance.now();
    const stop = startExecutionEngine({ createRuntime: () => createScriptedRuntime(script) });
    const recovered = performance.now() - started;
    await delay(0);
    // The start itself has its own figure. One turn of the loop lets the monitor record that
    // block, and the reset drops it, so that `blocked.max` covers the execution alone.
    blocked.reset();
    // `order` grows when a run starts, not when it ends, so the wait also needs `executing` to
    // come back to zero.
    while (order.length < RUNS || executing > 0) await delay(5);
    const drained = performance.now() - started;
    blocked.disable();

    const pass = await fullQueuePass();
    await stop();
    return [
      { name: `${RUNS} queued runs taken up at the start`, value: recovered, unit: 'ms', limit: 300 },
      { name: `${RUNS} queued runs executed`, value: drained, unit: 'ms', limit: 20_000 },
      { name: 'runs out of their order', value: countMoved(order, expected), unit: 'runs', limit: 0 },
      { name: 'runs at once', value: most, unit: 'runs', limit: LIMIT },
      { name: 'longest block of the main loop meanwhile', value: blocked.max / MS, unit: 'ms', limit: 50 },
      { name: `a look at ${RUNS} queued runs`, value: pass, unit: 'ms', limit: 30 },
      { name: `one write of ${EVENTS} events of a step`, value: journalWrite(), unit: 'ms', limit: 50 },
    ];
  } finally {
    withdraw();
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Compares place by place: for a, c, b, d against a, b, c, d it gives 2, as both swapped runs
 * stand in the wrong place.
 */
const countMoved = (order: string[], expected: string[]) =>
  order.filter((id, index) => id !== expected[index]).length;

/** With every place taken, so that the whole queue is read and nothing starts. */
async function fullQueuePass(): Promise<number> {
  // As many runs as there are places, each with a playbook that requires approval, so they hold
  // their places instead of finishing.
  const blockers = Array.from({ length: LIMIT }, () =>
    storeQueuedRun({ playbookSnapshot: { approvalRequired: true } }),
  );
  for (const id of blockers) executionEngine.startRun(id);
  // Gives the blockers time to take their places before the 500 others are queued behind them.
  await delay(50);
  for (let index = 0; index < RUNS; index++) executionEngine.startRun(storeQueuedRun());
  const times = Array.from({ length: 5 }, () => {
    const started = performance.now();
    executionEngine.dequeueNext('default');
    return performance.now() - started;
  });
  // The fastest of five looks, as the one least disturbed by other work.
  return Math.min(...times);
}

function journalWrite(): number {
  const runId = storeQueuedRun({ status: 'completed' });
  const stepId = `${runId}-step`;
  getDb().insert(runSteps).values({ id: stepId, runId, name: 'Long', type: 'action' }).run();
  const journal = new StepJournal(stepId, [], new Map([['hunter2', '[REDACTED:key]']]));
  const output = { text: 'A page of a report. '.repeat(1000) };
  const append = (id: number) =>
    journal.append({
      type: 'tool_result',
      tool: 'read_page',
      id: `${id}`,
      output,
      durationMs: 5,
      outcome: 'ok',
    });
  // The history is written once before the clock starts, so the timed flushes meet a step that
  // already has 5,000 events of 20,000 characters output each.
  for (let id = 0; id < EVENTS; id++) append(id);
  journal.flush();
  // A flush with nothing new might have nothing to do, so each round first adds one event, outside
  // the timed part.
  const times = Array.from({ length: 9 }, (_, later) => {
    append(EVENTS + later);
    const started = performance.now();
    journal.flush();
    return performance.now() - started;
  });
  journal.close();
  getSqlite().pragma('wal_checkpoint(TRUNCATE)');
  getDb().delete(workflowRuns).run();
  // Index 4 of nine sorted times is the middle one.
  return times.sort((a, b) => a - b)[4] ?? 0;
}
