/*
 * Lets the planner have its draft criticised before promotion. After the input is parsed, a call
 * passes the limit per trace, then the budget, then the structural validation, and only then
 * reaches the critic, which is the step that asks a model. A refusal at the first two gates
 * returns a skipped result with a message, and a skipped critique still returns the structural
 * findings, so the planner can always carry on.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { agents, getDb } from '#main/db/index.ts';
import { resolveAvailableTools, validatePlaybook } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { withinBudget } from '#main/models/index.ts';
import { planCritic } from '#main/plans/index.ts';
import {
  defineTool,
  oneOfOrNone,
  optionalText,
  orNull,
  partlyShown,
  textOrEmpty,
  texts,
  wantedText,
  type ToolExecutionContext,
} from '#main/tools/index.ts';
import { PlaybookStepSchema } from '#shared/schemas/playbookStep.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';

const log = createLogger('review-plan-tool');

/**
 * Holds for one trace object, the key of callsByTrace, so a new trace starts again at 0.
 */
const MAX_CALLS_PER_SESSION = 1;

/**
 * Reused so that the step types offered to the model stay the same as those of a stored step.
 */
const { type } = PlaybookStepSchema.shape;

/** What only the critic reads is never a reason to refuse the call. */
const DraftSchema = z.object({
  name: wantedText,
  description: textOrEmpty,
  instructions: optionalText,
  steps: z
    .array(
      partlyShown(
        {
          id: z.string(),
          name: z.string(),
          type: oneOfOrNone(type.options),
          tool: orNull(z.string()).describe('Leave it out for a step without a tool.'),
          instructions: textOrEmpty,
          autoApprove: orNull(z.boolean()),
        },
        PlaybookStepSchema.extend({ type: type.default('action') }),
      ),
    )
    .describe('The current steps in order, with the ids of the authoring state and the compiled plan.'),
  inputs: z
    .array(
      z
        .object({
          id: z.string(),
          name: z.string(),
          required: orNull(z.boolean()),
          defaultValue: z.unknown().optional(),
        })
        .transform(({ required = true, ...input }) => ({
          ...input,
          required,
          kind: 'prompt' as const,
          type: 'text' as const,
          label: input.name,
        })),
    )
    .default([])
    .describe('The run-time inputs that the draft declares, if any.'),
  guardrails: texts.default([]),
});

/** By the turn: of the calls that a model makes at once, all are on the trace before the first one runs. */
const callsByTrace = new WeakMap<ToolExecutionContext['trace'], number>();

/**
 * An agent that is not found becomes null, and the review goes ahead without its skills.
 */
function findAgent(agentId: string | undefined) {
  const { id, name, role, writingStyle, enabledSkills } = agents;
  const found = getDb()
    .select({ id, name, role, writingStyle, enabledSkills })
    .from(agents)
    .where(eq(id, agentId ?? ''))
    .get();
  return found ?? null;
}

/**
 * Since parallelSafe allows calls to overlap, the request in the description to call it once is
 * not enough, and run enforces the limit itself. Only agents whose id has the planner prefix may
 * use it.
 */
export const reviewPlanTool = defineTool({
  name: 'review_plan',
  description:
    'Self-critique of the playbook draft in progress. Returns a structured list of issues: a missing step, a wrong tool, ambiguous instructions, a bad order, a contract mismatch. Call it exactly once, after the semantic plan has compiled and just before promoting. Revise issues of severity "warning" through propose_semantic_plan and a recompile; suggestions are advisory.',
  input: DraftSchema,
  sideEffects: 'none',
  reliability: 'idempotent_read',
  parallelSafe: true,
  allowedAgentPrefixes: [PLANNER_ID_PREFIX],
  async run(given, { workspaceId, task, trace }) {
    const calls = callsByTrace.get(trace) ?? 0;
    if (calls >= MAX_CALLS_PER_SESSION) {
      const message =
        'review_plan has already run in this session. Proceed with promotion using the feedback you received.';
      return { skipped: true, reason: 'already-called', message };
    }
    // Comes before the count is raised, so a refusal over the budget does not use up the one
    // review of the turn.
    if (!withinBudget(workspaceId)) {
      return {
        skipped: true,
        reason: 'budget',
        message: 'Workspace budget exhausted — proceed without AI critique.',
      };
    }
    // Must stay ahead of the first await. Of two calls made together, the first sets 1 and the
    // second then reads 1 and is skipped. Set after the await, both would read 0 and both would
    // ask the model. A critique that is skipped or fails has used up the call as well.
    callsByTrace.set(trace, calls + 1);

    // The input has no trigger, so the validator and the critic both get an explicit null.
    const draft = { ...given, trigger: null };
    const agent = findAgent(task.agentId);
    const { errors, warnings } = validatePlaybook({ workspaceId, draft });
    const { ran, skipped, model, issues } = await planCritic.review({
      workspaceId,
      playbook: draft,
      agent,
      availableTools: resolveAvailableTools(agent?.enabledSkills ?? null),
    });
    // Not an error: the planner still gets the structural findings. The empty suggestions sit
    // inside static here, while those of a finished critique are at the top level of the result.
    if (!ran) {
      log.info({ reason: skipped }, 'Planner self-critique skipped');
      return {
        static: { errors, warnings, suggestions: [] },
        critique: { ran, skipped },
        message: 'Structural lint returned; AI critique was skipped. You may still revise or proceed.',
      };
    }
    return {
      static: { errors, warnings },
      suggestions: issues,
      critique: { ran, model, issueCount: issues.length },
      message:
        issues.length === 0
          ? 'No issues flagged. Proceed with promotion.'
          : `${issues.length} issue(s) flagged. Revise where severity is "warning" via propose_semantic_plan + recompile; suggestions are advisory. Then proceed with promotion.`,
    };
  },
});
