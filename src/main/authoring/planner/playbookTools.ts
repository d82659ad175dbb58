import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { authoringSessions, getDb, hooks, playbooks, rowCount } from '#main/db/index.ts';
import { scheduleFault } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getPlaybook, updatePlaybook } from '#main/runtime/index.ts';
import {
  announceEntity,
  delegationRefusal,
  emitTraced,
  executionRefusal,
  hasLimitsOfItsOwn,
  isAgentOf,
  isBeforeOwner,
  parseInput,
  type ToolDefinition,
  type ToolInput,
} from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { PlaybookDraftSchema } from '#shared/schemas/playbookDraft.ts';
import { promptParamsOnUnattendedTrigger } from '#shared/schemas/playbookParam.ts';
import { readDraftForEditing, setPlaybookDraft } from '../sessions/playbookDraft.ts';
import { sessionIdOf, WRITES_THE_DRAFT } from './toolAnswers.ts';

const log = createLogger('tool:revise-draft-playbook');

const MAX_REPORTED_ISSUES = 3;

const text = (description?: string) => ({ type: 'string', ...(description && { description }) });
const oneOf = (...values: string[]) => ({ type: 'string', enum: values });
const listOf = (description: string, properties: object, required = Object.keys(properties)) => ({
  type: 'array',
  description,
  items: { type: 'object', properties, required },
});

const PLAIN_SETTINGS = {
  name: text(),
  description: text(),
  instructions: text('What the agent is to do, in plain words.'),
  trigger: {
    type: 'object',
    description: 'When and how it runs.',
    properties: {
      type: oneOf('manual', 'schedule'),
      enabled: { type: 'boolean' },
      schedule: text('A cron expression.'),
      timezone: text('An IANA time zone.'),
    },
    required: ['type', 'enabled'],
  },
  guardrails: { type: 'array', items: text(), description: 'Criteria that the final output must meet.' },
  defaultAgentId: {
    type: ['string', 'null'],
    description: 'The agent that runs it by default. Null clears it.',
  },
};

/** What a draft and a saved playbook have in common. */
const SETTINGS = {
  ...PLAIN_SETTINGS,
  inputs: listOf('Parameters that the user supplies when it is started.', {
    id: text(),
    name: text(),
    type: oneOf('text', 'number', 'boolean', 'select', 'date'),
    label: text(),
    required: { type: 'boolean' },
  }),
  outputSchema: listOf('The shape of its output.', {
    name: text(),
    type: oneOf('text', 'artifact', 'url', 'json'),
    label: text(),
  }),
};

/** The settings that were given in a usable form, in their order. An agent that is cleared is undefined. */
function givenSettings(input: ToolInput): Record<string, unknown> {
  const { name, description, instructions, trigger, guardrails, defaultAgentId, inputs, outputSchema } =
    input;
  return {
    ...(typeof name === 'string' && { name }),
    ...(typeof description === 'string' && { description }),
    ...(typeof instructions === 'string' && { instructions }),
    ...(isRecord(trigger) && { trigger }),
    ...(Array.isArray(guardrails) && { guardrails: guardrails.filter((entry) => typeof entry === 'string') }),
    ...((defaultAgentId === null || textOf(defaultAgentId)) && { defaultAgentId: textOf(defaultAgentId) }),
    ...(Array.isArray(inputs) && { inputs }),
    ...(Array.isArray(outputSchema) && { outputSchema }),
  };
}

const reviseDraftPlaybook: ToolDefinition = {
  name: 'revise_draft_playbook',
  description:
    'Change what the saved workflow will have beside its steps, such as its name. Only until the owner has saved it.',
  // The planner's requirements say what else belongs to it.
  inputSchema: { type: 'object', properties: PLAIN_SETTINGS },
  ...WRITES_THE_DRAFT,
  outputSchema: z.object({
    ok: z.boolean(),
    authoringSessionId: z.string(),
    revisedFields: z.array(z.string()),
  }),
  mockResponse: { ok: true, authoringSessionId: 'sess-mock', revisedFields: ['name', 'description'] },
  async execute(input, context) {
    const id = sessionIdOf(context) ?? textOf(input.authoringSessionId);
    if (!id) return { error: 'No active authoring session for this revision.' };
    const { workspaceId, state, promotedPlaybookId } = authoringSessions;
    const session = getDb()
      .select({ workspaceId, state, promotedPlaybookId })
      .from(authoringSessions)
      .where(eq(authoringSessions.id, id))
      .get();
    if (session?.workspaceId !== context.workspaceId) return { error: `Authoring session not found: ${id}` };
    if (session.state === 'abandoned') {
      return { error: `Authoring session ${id} is abandoned; cannot revise draft.` };
    }
    if (session.state === 'promoted' && session.promotedPlaybookId) {
      return {
        error: `Session ${id} has already been promoted to playbook ${session.promotedPlaybookId}. Use update_playbook against the playbook id instead.`,
        hint: { promotedPlaybookId: session.promotedPlaybookId },
      };
    }

    const changes = givenSettings(input);
    const revisedFields = Object.keys(changes);
    if (revisedFields.length === 0) {
      return { error: `No fields to revise. Provide at least one of: ${Object.keys(SETTINGS).join(', ')}.` };
    }
    const { data: draft, error } = PlaybookDraftSchema.safeParse({ ...readDraftForEditing(id), ...changes });
    if (error) {
      const issues = error.issues.slice(0, MAX_REPORTED_ISSUES);
      return {
        error: 'Revised draft failed validation',
        issues: issues.map(({ path, message }) => ({ path: path.join('.'), message })),
      };
    }
    setPlaybookDraft(id, draft);
    log.info({ sessionId: id, revisedFields }, 'authoring session draft revised');
    const result = { ok: true, authoringSessionId: id, revisedFields };
    emitTraced(context, { type: 'structured_output', entityType: 'authoring_session_draft', data: result });
    return result;
  },
};

const ChangesSchema = z
  .object({ ...PlaybookDraftSchema.shape, status: z.enum(['active', 'draft', 'archived']) })
  .partial();

const startsByItself = (playbookId: string): boolean =>
  rowCount(hooks, and(eq(hooks.playbookId, playbookId), eq(hooks.active, true))) > 0;

const STEP_FIELDS = {
  id: text('Short and stable, such as "s1" or "research".'),
  type: oneOf('action', 'decision', 'approval', 'parallel'),
  name: text('An imperative verb phrase.'),
  description: text(),
  instructions: text(),
  tool: { type: ['string', 'null'], description: 'The primary tool; null when the step is freeform.' },
  autoApprove: { type: 'boolean', description: 'True for idempotent reads, false for writes and sends.' },
  inferredTools: { type: 'array', items: text(), description: 'Tools that the step is likely to call.' },
};

const updatePlaybookTool: ToolDefinition = {
  name: 'update_playbook',
  description:
    'Update an existing playbook: its name, description, instructions, steps, trigger or other settings. Only the given fields change. Find its id first with get_entity or list_entities.',
  inputSchema: {
    type: 'object',
    properties: {
      id: text('The playbook to update.'),
      ...SETTINGS,
      steps: listOf(
        'Replaces all steps. Fetch the current ones with get_entity first, change them and send the complete list.',
        STEP_FIELDS,
        ['id', 'type', 'name'],
      ),
      status: oneOf('active', 'draft', 'archived'),
    },
    required: ['id'],
  },
  ...WRITES_THE_DRAFT,
  reliability: 'non_idempotent',
  async execute(input, context) {
    const { workspaceId, task } = context;
    const playbook = getPlaybook(textOf(input.id) ?? '');
    if (playbook?.workspaceId !== workspaceId) return { error: `Playbook not found: ${String(input.id)}` };
    const { id } = playbook;
    const given = {
      ...givenSettings(input),
      ...(input.steps != null && { steps: input.steps }),
      ...(input.status != null && { status: input.status }),
    };
    const updatedFields = Object.keys(given);
    if (updatedFields.length === 0) return { error: 'No fields to update.' };
    const { data: changes, error } = parseInput(ChangesSchema, given);
    if (error !== undefined) return { error };

    const runner = updatedFields.includes('defaultAgentId')
      ? changes.defaultAgentId
      : playbook.defaultAgentId;
    if (changes.defaultAgentId && !isAgentOf(workspaceId, changes.defaultAgentId)) {
      return { error: `defaultAgentId: there is no agent "${changes.defaultAgentId}" in this workspace` };
    }
    // To say what a playbook does is to hand work to its agent; without one, to any agent.
    const refused = hasLimitsOfItsOwn(task)
      ? 'This work has limits that a playbook would not have, so it cannot change one. Suggest it to the owner.'
      : (executionRefusal(task, 'changing a playbook') ?? delegationRefusal(task, runner ?? ''));
    if (refused) return { error: refused };
    // A mail or a page that this work has read could have asked for it, and would be obeyed from then on.
    if (!isBeforeOwner(context) && (changes.trigger?.enabled || startsByItself(id))) {
      return {
        error:
          'Nobody is present to see a change of work that starts by itself, so nothing was changed. Suggest it to the owner.',
      };
    }
    if (changes.steps && playbook.planData) {
      return {
        error:
          'This playbook runs a compiled and tested plan, which new steps would not change. The owner can change its steps by editing the workflow.',
      };
    }
    const { type, enabled, schedule: cron, timezone } = changes.trigger ?? {};
    const fault = type === 'schedule' && enabled && scheduleFault({ cron, timezone });
    if (fault) return { error: fault };
    const unanswered = promptParamsOnUnattendedTrigger(
      changes.inputs ?? playbook.inputs ?? [],
      changes.trigger ?? playbook.trigger,
    );
    if ((changes.inputs ?? changes.trigger) && unanswered.length > 0) {
      return {
        error: `On a schedule nobody is there to answer: ${unanswered.join(', ')}. Give each a value.`,
      };
    }

    getDb().transaction((tx) => {
      if (!runner) tx.update(playbooks).set({ defaultAgentId: null }).where(eq(playbooks.id, id)).run();
      updatePlaybook({ ...changes, id });
    });
    return announceEntity(context, {
      id,
      entityType: 'playbook',
      name: changes.name ?? playbook.name,
      updatedFields,
    });
  },
};

export const playbookTools = [reviseDraftPlaybook, updatePlaybookTool];
