/*
 * Assembles the full briefing of a playbook run from its stored snapshot, the prepared playbook
 * and the run's row. Dates in the playbook are resolved first, then the work spec, the goal and
 * the expanded plan are derived from the result and handed to `renderBriefing`. The charter goes
 * in with them, while the company facts are appended at the end. When a run goes on,
 * `resumeBriefing` separately reports which plan steps are on record as done.
 */
import { z } from 'zod';
import { getSignInStatus } from '#main/connections/index.ts';
import { workspaceNameOf } from '#main/models/index.ts';
import { listPlanProgressForRun, listPlanStateForRun } from '#main/oversight/index.ts';
import { expandPhysicalPlanTemplates } from '#main/plans/index.ts';
import { roomPrograms } from '#main/rooms/directory/index.ts';
import { PlaybookFinalOutputSchema } from '#shared/schemas/playbookOutput.ts';
import { OutputDestinationSchema } from '#shared/schemas/sessionRequirements.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { keepsDocuments } from '#main/tools/index.ts';
import type { RunRow } from '../runs.ts';
import { renderCompanyStateBriefing } from './companyState.ts';
import { groundValue } from './grounding.ts';
import { BriefedPlanSchema } from './planLines.ts';
import { renderBriefing } from './renderBriefing.ts';
import { renderCharterBlock } from '#main/rooms/directory/index.ts';
import { renderResumeContext } from './resumeContext.ts';
import { inputsOfOthers } from './runInputs.ts';
import { extractWorkSpec } from './workSpec.ts';

/**
 * Each field catches its own failure, so a malformed one in an old snapshot is dropped while the
 * others still count.
 */
const text = z.string().nullish().catch(null);
const texts = z.array(z.string()).nullish().catch(null);

/** What only the briefing reads of a run's playbook. */
const BriefedPlaybookSchema = z.object({
  category: text,
  guardrails: texts,
  requireApprovals: texts,
  finalOutput: PlaybookFinalOutputSchema.nullish().catch(null),
  outputDestination: OutputDestinationSchema.nullish().catch(null),
  planData: BriefedPlanSchema.optional().catch(undefined),
  steps: z
    .array(z.object({ name: text, instructions: text, description: text, tool: text }))
    .nullish()
    .catch(null),
});

/** What the agent of a playbook's run executes. Dates count from the run's start, also when it goes on days later. */
export function playbookBriefing(run: RunRow, prepared: PreparedPlaybook): string {
  const { name, description, instructions, successCriteria, forbiddenTools } = prepared;
  const { planData, steps, finalOutput, outputDestination, ...playbook } = groundValue(
    {
      ...BriefedPlaybookSchema.parse(run.playbookSnapshot ?? {}),
      name: name || run.playbookName,
      description,
      instructions,
      forbiddenTools,
    },
    new Date(run.startTime),
  );
  // The run's inputs come straight from the row and do not pass through `groundValue`, so a token
  // such as `{{today}}` that arrived in an input is not replaced here.
  const { workspaceId, approvalPolicy, inputs: runInputs } = run;
  // The documents of a run are put into their folder afterwards.
  const to = outputDestination?.kind !== 'workspace_folder' && outputDestination?.target;
  // A description "Weekly summary" and a target "Sales" give "Weekly summary; to Sales". With
  // neither, the text is empty and `finalOutput` is passed on unchanged.
  const output = [finalOutput?.description, to && `to ${to}`].filter(Boolean).join('; ');
  const workSpec = extractWorkSpec({
    playbook: {
      ...playbook,
      finalOutput: output ? { ...finalOutput, description: output } : finalOutput,
      successCriteria,
      workspaceId,
      approvalPolicy,
      sends: prepared.planData?.steps.some((step) => 'actionType' in step && step.actionType === 'send'),
    },
    runInputs,
    intentCapture: { runId: run.id },
  });
  // Hand-written steps count only when there is no plan with steps, or the agent would get two
  // lists. A step named "Fetch" with the description "Get sales" and the tool `web_search` becomes
  // "1. Fetch: Get sales (tool: `web_search`)".
  const handWrittenSteps = (planData?.steps.length ? [] : (steps ?? [])).map((step, index) => {
    const what = [step.name, step.instructions || step.description].filter(Boolean).join(': ');
    return `${index + 1}. ${what}${step.tool ? ` (tool: \`${step.tool}\`)` : ''}`;
  });
  // Without criteria, the guardrails stand in their place.
  const guardrails = successCriteria?.length ? (playbook.guardrails ?? []) : [];
  const goal = [
    playbook.instructions?.trim() || playbook.description?.trim() || playbook.name,
    handWrittenSteps.join('\n'),
    guardrails.length > 0 && ['Guardrails:', ...guardrails].join('\n- '),
  ]
    .filter(Boolean)
    .join('\n\n');
  // Closing steps are taken out before the plan is rendered, so step numbers are those of the
  // shortened list, and a reference to a closing step shows its quoted id.
  const closingIds = new Set(prepared.planData?.closingSteps.map(({ id }) => id));
  const physicalPlan =
    planData &&
    expandPhysicalPlanTemplates(
      { ...planData, steps: planData.steps.filter(({ id }) => !closingIds.has(id)) },
      {
        now: new Date(run.startTime),
        userEmail: getSignInStatus().user?.email,
        workspaceName: workspaceNameOf(workspaceId) ?? undefined,
      },
    );
  // A room's own run gets the charter with the rest of the room's context.
  const programId = run.roomId ? null : roomPrograms.programIdForPlaybook(workspaceId, run.playbookId);
  const charterBlock = programId && renderCharterBlock(workspaceId, programId);
  const briefing = renderBriefing({
    goal,
    workSpec,
    physicalPlan,
    runInputs: inputsOfOthers(runInputs),
    charterBlock,
    savesDocument: keepsDocuments(run, { outputDestination }),
  });
  // The expander is not given the run's id, so that placeholder is still in the text and is filled
  // here. The replacement covers the rendered briefing but not the company facts, which are joined
  // on afterwards.
  return [briefing.replaceAll('{{runtime.runId}}', run.id), renderCompanyStateBriefing(workspaceId)]
    .filter(Boolean)
    .join('\n\n');
}

/** What a run that goes on has done of its plan; undefined when nothing of it is on record. */
export function resumeBriefing(
  runId: string,
  { planData }: PreparedPlaybook,
  hasContinuationHistory: boolean,
) {
  // Records are matched by plan id and version, so without a version none of them could be tied to
  // this plan.
  if (planData?.version === undefined) return undefined;
  return renderResumeContext({
    planState: listPlanStateForRun(runId),
    planProgress: listPlanProgressForRun(runId),
    currentPlanId: planData.id,
    currentPlanVersion: planData.version,
    hasContinuationHistory,
  })?.text.trim();
}
