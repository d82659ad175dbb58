/*
 * Starts the whole engine on a database file and checks what it does with runs that an earlier
 * process left behind. One case really stops and reopens everything, the other stores rows as an
 * interrupted process would leave them. The scripts note which run worked and when, in variables
 * that outlive a restart, so repeated or overlapping work shows.
 */
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, it, onTestFinished, vi } from 'vitest';
import { closeDb, getDb, openWorkspaceDatabase, runSteps, timestamp } from '#main/db/index.ts';
import { temporaryFolder } from '#main/db/migrations.fixture.ts';
import { RETRY_POLICY_INPUT_KEY } from '#shared/schemas/runRetryPolicy.ts';
import { normalizeOutputItems } from '#shared/sourceLinks.ts';
import { decideStep } from '../answers/ownerCommands.ts';
import { createScriptedRuntime, provideScriptedAgents, storeQueuedRun } from '../engine.fixture.ts';
import { readRun } from '../runs.ts';
import { startExecutionEngine } from '../startExecutionEngine.ts';
import { runStatus } from '../stateMachine.ts';

const stepOf = (id: string) => getDb().select().from(runSteps).where(eq(runSteps.runId, id)).get()!.id;

it.each(['before', 'after'])(
  'runs that asked %s their work and are approved twice after a restart work once, one at a time',
  async (approvalMode) => {
    vi.stubEnv('MAX_PARALLEL_RUNS', '1');
    const worked: string[] = [];
    let [atWork, most] = [0, 0];
    const script: Parameters<typeof createScriptedRuntime>[0] = async ({ task }) => {
      // `push` returns the new length, so the first piece of work gets number 1, the second 2.
      const number = worked.push(task.runId!);
      most = Math.max(most, ++atWork);
      // Staying at work for 30 ms lets an overlap show: `most` would then reach 2.
      await new Promise((resolve) => setTimeout(resolve, 30));
      atWork--;
      return `Result ${number}`;
    };
    const dbPath = join(temporaryFolder(), 'workspace.db');
    // The runs are stored before the engine starts, so it finds them already there. Quitting stops
    // the engine before it closes the database that it uses.
    const launch = (store = () => {}) => {
      openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
      store();
      const stop = startExecutionEngine({ createRuntime: () => createScriptedRuntime(script) });
      return () => stop().then(closeDb);
    };
    onTestFinished(provideScriptedAgents(script));
    const runs = ['a', 'b', 'c'];
    const allAre = (status: string) =>
      vi.waitFor(() => expect(runs.map(runStatus)).toEqual(runs.map(() => status)), 25_000);

    const playbookSnapshot = { steps: [{ approvalMode }] };
    const quit = launch(() => runs.forEach((id) => storeQueuedRun({ id, playbookSnapshot })));
    await allAre('awaiting_approval');
    await quit();
    onTestFinished(launch());
    // Each run is approved twice, in the order a, b, c, a, b, c.
    for (const runId of [...runs, ...runs]) decideStep({ runId, stepId: stepOf(runId), approved: true });
    await allAre('completed');

    expect([worked.toSorted(), most]).toEqual([runs, 1]);
    // Work repeated after the second approval would leave a higher number in the outputs.
    expect(worked.map((id) => normalizeOutputItems(readRun(id)?.outputs)[0])).toEqual([
      'Result 1',
      'Result 2',
      'Result 3',
    ]);
  },
);

it('what had begun goes on after a restart before what waited behind it', async () => {
  vi.stubEnv('MAX_PARALLEL_RUNS', '1');
  const worked: string[] = [];
  const script: Parameters<typeof createScriptedRuntime>[0] = async ({ task }) => {
    worked.push(task.runId!);
    return 'Done.';
  };
  openWorkspaceDatabase(join(temporaryFolder(), 'workspace.db'), { appVersion: '1.0.0' });
  onTestFinished(provideScriptedAgents(script));
  const policy = { profile: 'read_only', autoRetryAllowed: true, maxVerifierRetries: 2 };
  const inputs = { [RETRY_POLICY_INPUT_KEY]: policy };
  // Queued a second ago, yet expected last, behind both runs that had begun.
  storeQueuedRun({ id: 'waiting', queuedAt: timestamp(Date.now() - 1000) });
  // Stored as 'running' though no loop carries them, with a policy that allows an automatic retry.
  for (const id of ['first', 'second']) storeQueuedRun({ id, status: 'running', inputs });
  const stop = startExecutionEngine({ createRuntime: () => createScriptedRuntime(script) });
  onTestFinished(() => stop().then(closeDb));
  await vi.waitFor(() => expect(worked).toEqual(['first', 'second', 'waiting']), 5000);
});
