/*
 * Drives one stored run through the engine twice with scripted model replies, and compares what
 * the agent declared about its plan with what its tool calls showed. In the first pass the agent
 * declares a step done without calling its tool; in the retry it calls the tools and declares
 * nothing. Both passes share one run id, so the later expectations also show what the retry
 * replaced.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { z } from 'zod';
import { upsertSetting } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { listOutputMapForRun, listPlanProgressForRun, listPlanStateForRun } from '#main/oversight/index.ts';
import { recordedEvents } from '#main/oversight/oversight.fixture.ts';
import { definitionFromTool } from '#main/plans/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { updatePlan } from '#main/tools/planning/updatePlan.ts';
import { patience } from '#tests/support/patience.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from './engine.fixture.ts';
import { startRealEngine } from './realEngine.fixture.ts';
import { readRun } from './runs.ts';

useTestDatabase();
const { models } = useModelStandIns();

let started: ReturnType<typeof startRealEngine>;
beforeEach(() => void (started = startRealEngine()));
afterEach(() => started.stop());

const call = (name: string, input = {}) => models.reply({ calls: [{ name, input }] });

it('holds a run against its compiled plan, and a retry from its start afresh', async () => {
  const { engine } = started;
  upsertSetting('default', 'compiled_plan_progress', 'true');
  // Reads `runId`, which is declared further down. That works because nothing calls this before
  // the run is stored.
  const states = () => listPlanStateForRun(runId).map(({ state, provisional }) => [state, provisional]);
  let statesWhileSaving: unknown;
  useTool(updatePlan);
  useTool({ name: 'find_bids', outputSchema: z.object({ n: z.number() }), execute: async () => ({ n: 3 }) });
  useTool({ name: 'find_more', execute: async () => ({}) });
  useTool({
    name: 'save_list',
    async execute() {
      // Taken while the tool is still at work, so its own step must still be unobserved and both
      // states provisional.
      statesWhileSaving = states();
      return { artifactId: 'a1', content: 'Longer than the trace keeps. '.repeat(200) };
    },
  });
  // The tool must be registered by now, or there is no definition to refer to.
  const definitionRef = definitionFromTool(toolRegistry.get('find_bids')!);
  const planData = {
    id: 'plan',
    version: 3,
    steps: [
      { id: 'find', goal: 'Find bids', toolName: 'find_bids', allowedTools: ['find_more'], definitionRef },
      { id: 'save', goal: 'Save them', toolName: 'save_list' },
    ],
    outcomeEvidence: { requiredOutputStepIds: ['save'] },
  };
  const runId = storeQueuedRun({
    model: 'claude-sonnet-4-6',
    runConfig: { maxRetriesPerStep: 0 },
    playbookSnapshot: { name: 'Bids', planData },
  });

  // Steps count from 0, so index 1 is “save”, whose tool is not called in this pass.
  call('update_plan', { index: 1, status: 'done' });
  models.reply('All saved.');
  engine.startRun(runId);
  // Waits for the lease to be given up as well as for the status, so that the retry does not start
  // on a run that is still held.
  await vi.waitFor(
    () => expect(readRun(runId)).toMatchObject({ status: 'completed_with_errors', leaseOwner: null }),
    patience(10_000),
  );
  expect(readRun(runId)?.error).toContain('“Save them” was not done: nothing was saved.');
  expect(listPlanProgressForRun(runId)[1]).toMatchObject({
    declaredStatus: 'done',
    planId: 'plan',
    planVersion: 3,
  });
  expect(recordedEvents('plan_divergence_observed')).toMatchObject([{ runId, stepId: 'save' }]);

  // find_more has no step of its own; the plan only allows it within “find”. So two steps give
  // three outputs below.
  for (const tool of ['find_bids', 'find_more', 'save_list']) call(tool);
  models.reply('Three bids are saved.');
  engine.resumeFromStep(runId, '', 'retry');
  await vi.waitFor(() => expect(readRun(runId)?.status).toBe('completed'), patience(10_000));
  expect(statesWhileSaving).toEqual([
    ['observed', true],
    ['unobserved', true],
  ]);
  expect(states()).toEqual([
    ['observed', false],
    ['observed', false],
  ]);
  // The “done” of the first pass is gone, as the retry did not call update_plan.
  expect(listPlanProgressForRun(runId)[1]?.declaredStatus).toBe('pending');
  expect(listOutputMapForRun(runId).map(({ validation }) => validation)).toEqual([
    'typed',
    'untyped',
    // Judged as the tool gave it, not as the trace keeps it.
    'untyped',
  ]);
  expect(readRun(runId)).toMatchObject({
    verifierVerdict: { status: 'passed' },
    wesExplainProgressJson: { runStatus: 'completed', steps: [{ status: 'completed' }] },
  });
});
