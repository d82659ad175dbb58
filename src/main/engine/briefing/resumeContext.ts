/*
 * Writes the text that keeps a resumed agent from repeating finished steps, and returns their ids
 * beside it. The rows must first match the current plan, then they are sorted and split by whether
 * the step was observed. What the agent merely declared passes the same match, but can only add a
 * warning and never makes a step count as done.
 */
import type { runPlanProgress, runPlanState } from '#main/db/index.ts';

type PlanIdentity = Pick<typeof runPlanState.$inferSelect, 'planId' | 'planVersion'>;
type StepState = PlanIdentity &
  Pick<typeof runPlanState.$inferSelect, 'stepId' | 'stepIndex' | 'state' | 'toolName' | 'outputKey'>;
type StepProgress = PlanIdentity &
  Pick<typeof runPlanProgress.$inferSelect, 'stepId' | 'declaredStatus' | 'displayLabel'>;

export interface ResumeArgs {
  /** What was seen to happen. */
  planState: readonly StepState[];
  /** What the agent said had happened. */
  planProgress?: readonly StepProgress[];
  currentPlanVersion: number;
  /**
   * Without it, only rows that carry no plan id match.
   */
  currentPlanId?: string | undefined;
  /** The conversation holds the earlier results of tools. */
  hasContinuationHistory: boolean;
}

/** Tells the agent of an interrupted run which steps are done. Null when none of this plan is known to be. */
export function renderResumeContext(args: ResumeArgs): { text: string; resumedStepIds: string[] } | null {
  const { planState, planProgress = [], hasContinuationHistory } = args;
  if (!identityMatches(args, planState)) return null;
  // Sorts a copy, since the caller's rows are read-only. Both lists below keep this plan order.
  const steps = planState.toSorted((a, b) => a.stepIndex - b.stepIndex);
  // Any state but this one leaves the step under "Still to do", so a step without an observed
  // result is offered again.
  const done = steps.filter(({ state }) => state === 'observed');
  if (done.length === 0) return null;
  const resumedStepIds = done.map(({ stepId }) => stepId);
  const remaining = steps.filter(({ state }) => state !== 'observed');
  // Progress rows of another plan are dropped as a whole, without stopping the resume. If a and b
  // are declared done and only a was observed, b is listed here.
  const unproven = (identityMatches(args, planProgress) ? planProgress : []).filter(
    ({ stepId, declaredStatus }) => declaredStatus === 'done' && !resumedStepIds.includes(stepId),
  );

  const paragraphs = [
    ['## Resuming an interrupted run'],
    [
      'This run was interrupted and is being resumed. The steps below already completed',
      'successfully in the earlier attempt and their results are recorded: **do not repeat them.**',
      'Re-running them costs the user money and API quota, and can produce a different answer',
      'than the one already recorded.',
    ],
    hasContinuationHistory
      ? [
          'Prior tool results from this run are already in the conversation history.',
          'Reuse them; do not re-issue completed calls.',
        ]
      : [],
    done.map((step) => stepLine(step) + (step.outputKey ? ` — produced \`${step.outputKey}\`` : '')),
    remaining.length > 0
      ? ['Still to do:', '', ...remaining.map(stepLine)]
      : [
          'Everything the plan declared has evidence behind it.',
          'Verify that the final output was delivered, then finish.',
        ],
    unproven.length > 0 ? ['Declared progress without evidence (do not treat as complete):'] : [],
    unproven.map(
      ({ displayLabel, stepId }) =>
        `- **${displayLabel || stepId}** was marked done earlier, but there is no observed evidence — treat it as still to do.`,
    ),
    [
      'When you need a value that a completed step produced, query it from the store',
      '(staged records, evidence) rather than re-fetching the source.',
    ],
  ];
  // Puts an empty line before each paragraph that has lines, so empty ones leave no gap and the
  // text itself begins with a line break.
  const text = paragraphs.flatMap((lines) => (lines.length > 0 ? ['', ...lines] : [])).join('\n');
  return { text, resumedStepIds };
}

const stepLine = ({ stepId, toolName }: StepState): string =>
  `- **${stepId}**${toolName ? ` via \`${toolName}\`` : ''}`;

/** Steps of another plan may bear the same ids, and would be skipped without having run. */
function identityMatches({ currentPlanId, currentPlanVersion }: ResumeArgs, rows: readonly PlanIdentity[]) {
  // One row of another version rejects the whole set, and so does having no rows.
  if (rows.length === 0 || rows.some(({ planVersion }) => planVersion !== currentPlanVersion)) return false;
  // Rows without an id are dropped before counting: "p1", null and "p1" match the current id "p1",
  // while "p1" and "p2" together do not.
  const planIds = new Set(rows.map(({ planId }) => planId).filter(Boolean));
  return currentPlanId ? planIds.size === 1 && planIds.has(currentPlanId) : planIds.size === 0;
}
