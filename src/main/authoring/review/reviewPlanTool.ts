import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { agents, getDb } from '#main/db/index.ts';
import { resolveAvailableTools, validatePlaybook } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { withinBudget } from '#main/models/index.ts';
import { planCritic } from '#main/plans/index.ts';
import type { ToolDefinition, ToolExecutionContext } from '#main/tools/index.ts';
import { PlaybookStepSchema } from '#shared/schemas/playbookStep.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';

const log = createLogger('review-plan-tool');

const MAX_CALLS_PER_SESSION = 1;

const InputSchema = z
  .object({
    id: z.string(),
    name: z.string(),
    required: z.boolean().catch(true),
    defaultValue: z.unknown().optional(),
  })
  .transform((input) => ({ ...input, kind: 'prompt' as const, type: 'text' as const, label: input.name }));

const DraftSchema = z.object({
  name: z.string().catch(''),
  description: z.string().catch(''),
  instructions: z.string().min(1).nullable().catch(null),
  steps: z
    .array(
      PlaybookStepSchema.extend({
        type: PlaybookStepSchema.shape.type.catch('action'),
        instructions: z.string().catch(''),
      }),
    )
    .default([]),
  inputs: z.array(InputSchema).default([]),
  guardrails: z.array(z.string()).catch([]),
});

const text = (description: string) => ({ type: 'string', description });

/** By the turn: of the calls that a model makes at once, all are on the trace before the first one runs. */
const callsByTrace = new WeakMap<ToolExecutionContext['trace'], number>();

function findAgent(agentId: string | undefined) {
  const { id, name, role, writingStyle, enabledSkills } = agents;
  const found = getDb()
    .select({ id, name, role, writingStyle, enabledSkills })
    .from(agents)
    .where(eq(id, agentId ?? ''))
    .get();
  return found ?? null;
}

export const reviewPlanTool: ToolDefinition = {
  name: 'review_plan',
  description:
    'Self-critique of the playbook draft in progress. Returns a structured list of issues: a missing step, a wrong tool, ambiguous instructions, a bad order, a contract mismatch. Call it exactly once, after the semantic plan has compiled and just before promoting. Revise issues of severity "warning" through propose_semantic_plan and a recompile; suggestions are advisory.',
  inputSchema: {
    type: 'object',
    properties: {
      name: text('The current name of the draft.'),
      description: text('The current description of the draft.'),
      instructions: text('The current instructions in natural language, if any.'),
      steps: {
        type: 'array',
        description: 'The current steps in order, with the ids of the authoring state and the compiled plan.',
        items: {
          type: 'object',
          properties: {
            id: { type: 'string' },
            name: { type: 'string' },
            type: { type: 'string', enum: ['action', 'decision', 'approval', 'parallel'] },
            tool: text('Leave it out for a step without a tool.'),
            instructions: { type: 'string' },
            autoApprove: { type: 'boolean' },
          },
          required: ['id', 'name'],
        },
      },
      inputs: {
        type: 'array',
        description: 'The run-time inputs that the draft declares, if any.',
        items: {
          type: 'object',
          properties: {
            id: { type: 'string' },
            name: { type: 'string' },
            required: { type: 'boolean' },
            defaultValue: { description: 'Any value.' },
          },
          required: ['id', 'name'],
        },
      },
      guardrails: { type: 'array', items: { type: 'string' } },
    },
    required: ['name', 'steps'],
  },
  sideEffects: 'none',
  reliability: 'idempotent_read',
  parallelSafe: true,
  allowedAgentPrefixes: [PLANNER_ID_PREFIX],
  async execute(input, { workspaceId, task, trace }) {
    const calls = callsByTrace.get(trace) ?? 0;
    if (calls >= MAX_CALLS_PER_SESSION) {
      const message =
        'review_plan has already run in this session. Proceed with promotion using the feedback you received.';
      return { skipped: true, reason: 'already-called', message };
    }
    if (!withinBudget(workspaceId)) {
      return {
        skipped: true,
        reason: 'budget',
        message: 'Workspace budget exhausted — proceed without AI critique.',
      };
    }
    const parsed = DraftSchema.safeParse(input);
    if (!parsed.success) return { error: `Correct this and call again:\n${z.prettifyError(parsed.error)}` };
    callsByTrace.set(trace, calls + 1);

    const draft = { ...parsed.data, trigger: null };
    const agent = findAgent(task.agentId);
    const { errors, warnings } = validatePlaybook({ workspaceId, draft });
    const { ran, skipped, model, issues } = await planCritic.review({
      workspaceId,
      playbook: draft,
      agent,
      availableTools: resolveAvailableTools(agent?.enabledSkills ?? null),
    });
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
};
