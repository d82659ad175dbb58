/*
 * Gathers what a failed run left behind and puts it into words for the chat. The run's row and its
 * step rows become a failure context, which the fork stores with the session. The same context,
 * with the step of the playbook that most likely failed, then feeds the opening message.
 */
import { eq } from 'drizzle-orm';
import { getDb, runSteps, type workflowRuns } from '#main/db/index.ts';
import type { FailureContext } from '#shared/schemas/failureContext.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';

/** A name this short may be part of any goal. */
const MAX_VAGUE_NAME_CHARS = 10;

/**
 * Names a step only when exactly one step of the run failed; with none or several there is no
 * single suspect.
 */
function pinFailingStep(snippets: FailureContext['stepSnippets'], steps: readonly PhysicalStep[]) {
  const [failed, another] = snippets.filter(({ status }) => status === 'failed');
  if (!failed || another) return undefined;
  const name = failed.stepName.toLowerCase();
  // Run steps are matched by name, as their ids are those of the run's own rows. "Fetch open
  // invoices" finds the goal "Fetch open invoices from May", while "Send mail", with 9 characters,
  // must equal the goal. Longer names count by their first 30 characters, and the first step that
  // fits wins.
  return steps.find((step) => {
    const goal = step.goal.toLowerCase();
    return goal === name || (name.length > MAX_VAGUE_NAME_CHARS && goal.includes(name.slice(0, 30)));
  })?.id;
}

export function buildFailureContext(
  run: typeof workflowRuns.$inferSelect,
  playbook: { name: string; steps: readonly PhysicalStep[] },
): { failureContext: FailureContext; pinnedStepId: string | undefined } {
  const stepSnippets = getDb()
    .select({ id: runSteps.id, name: runSteps.name, status: runSteps.status })
    .from(runSteps)
    .where(eq(runSteps.runId, run.id))
    .all()
    .map(({ id, name, status }) => ({ stepId: id, stepName: name || id, status }));
  // Checked below to be a non-empty string before it is cut to 300 characters.
  const summary = run.wesExplainProgressJson?.summary;
  return {
    failureContext: {
      runId: run.id,
      playbookId: run.playbookId,
      playbookName: run.playbookName || playbook.name,
      failedAt: run.endTime ?? run.startTime,
      status: run.status,
      ...(run.error && { errorMessage: run.error }),
      ...(typeof summary === 'string' && summary && { progressSummary: summary.slice(0, 300) }),
      stepSnippets,
    },
    pinnedStepId: pinFailingStep(stepSnippets, playbook.steps),
  };
}

export function buildInvestigationOpeningMessage(failure: FailureContext, pinnedStepId?: string): string {
  const when = new Date(failure.failedAt).toLocaleString(undefined, {
    dateStyle: 'medium',
    timeStyle: 'short',
  });
  // Takes the first failed step even if several failed, so the message can name a failing step
  // while none is pinned.
  const failed = failure.stepSnippets.find(({ status }) => status === 'failed');
  const lines = [
    `I've opened an investigation session for the playbook **${failure.playbookName}** that failed on ${when}.`,
    failure.errorMessage && `**Error:** ${failure.errorMessage.slice(0, 300)}`,
    failed &&
      `**Failing step:** "${failed.stepName}"${failed.errorMessage ? ` — ${failed.errorMessage.slice(0, 200)}` : ''}`,
    failed
      ? "**Suggested approach:** Fix the failing step first — it's the narrowest change. Test it, then re-promote when all steps pass."
      : '**Suggested approach:** Review the steps, focus on the one most likely to have caused the run to stop, and test it.',
    pinnedStepId && `(Most likely failing step: \`${pinnedStepId}\`.)`,
  ];
  // Parts that do not apply are undefined, false or empty here, and the filter drops them so that
  // they leave no blank lines.
  return `${lines.filter(Boolean).join('\n')}\n\nYou can ask me questions about what went wrong, or tell me which step to repair.`;
}
