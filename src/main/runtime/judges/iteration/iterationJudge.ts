/*
 * Hooks into the moment before a model call and, at set intervals, has a judge look at long work.
 * The judge gets the briefing and a summary of the evidence so far, and its verdict reaches the
 * turn only as a notice.
 */
import { playbookRuns } from '#main/contracts/playbookRuns.ts';
import { rfpCollection } from '#main/contracts/rfpCollection.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import { judgeIteration, renderIterationJudgeNudge } from './judgeIteration.ts';

/**
 * Due at 12 iterations, then at 20, 28 and so on.
 */
const FIRST_AFTER_ITERATIONS = 12;
const EVERY_ITERATIONS = 8;

const isDue = (iterations: number): boolean =>
  iterations >= FIRST_AFTER_ITERATIONS && (iterations - FIRST_AFTER_ITERATIONS) % EVERY_ITERATIONS === 0;

/** Has long work looked at from outside now and then. */
export const iterationJudge: TurnHooks = {
  name: 'iteration judge',
  async beforeModelCall({ task, trace, iterations, signal, notify }) {
    const isLongWork = task.type === 'playbook-step' || task.researchMode;
    // Checked first, so that other turns cost no judging.
    if (!isLongWork || !isDue(iterations)) return;
    const result = await judgeIteration({
      workspaceId: task.workspaceId,
      runId: task.runId,
      modelOverride: task.private ? TAVRIN_PRIVATE : undefined,
      briefing: task.userMessage ?? '',
      iterations,
      evidence: playbookRuns.summarizeRunEvidence(trace),
      rfpMilestones: rfpCollection.milestones(task),
      signal,
    });
    // A judge that did not run, or whose verdict renders to nothing, leaves the turn undisturbed.
    const notice = result.ran ? renderIterationJudgeNudge(result.verdict, result.reason) : '';
    if (notice) notify(notice);
  },
};
