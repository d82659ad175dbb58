/*
 * Two tools let the planner change a workflow: one revises the draft of the active authoring
 * session, the other a saved playbook. Both take their common fields from PLAIN_SETTINGS and pass
 * them through givenSettings, after which a key that is present means a field to change. The draft
 * tool merges the changes into the stored draft, validates the whole, stores it and reports
 * whether it can be saved. The playbook tool asks first whether the task may make the change at
 * all, then whether the change fits the playbook, and writes in one transaction. Refusals are
 * returned as an error in the answer, before the first write.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { authoringSessions, getDb, hooks, playbooks, rowCount } from '#main/db/index.ts';
import { scheduleFault } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getPlaybook, updatePlaybook } from '#main/runtime/index.ts';
import {
  announceEntity,
  defineTool,
  delegationRefusal,
  emitTraced,
  executionRefusal,
  hasLimitsOfItsOwn,
  isAgentOf,
  isBeforeOwner,
  oneOf,
  orNull,
  partlyShown,
  requiredText,
  textsOrOne,
} from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { PlaybookDraftSchema } from '#shared/schemas/playbookDraft.ts';
import { PlaybookOutputDefSchema } from '#shared/schemas/playbookOutput.ts';
import { PlaybookParamSchema, promptParamsOnUnattendedTrigger } from '#shared/schemas/playbookParam.ts';
import { ParsedStepSchema } from '#shared/schemas/playbookStep.ts';
import { TriggerConfigSchema } from '#shared/schemas/triggerConfig.ts';
import { triggerOf } from '../rehearsal/cadence.ts';
import { readDraftForEditing, setPlaybookDraft } from '../sessions/playbookDraft.ts';
import { getById } from '../sessions/sessionRows.ts';
import { keepConstraints } from '../sessions/plannerWrites.ts';
import { readinessOf, sessionIdOf, WRITES_THE_DRAFT } from './toolAnswers.ts';

const log = createLogger('tool:revise-draft-playbook');

/**
 * A draft can fail in many places at once; the answer names the first three and leaves out the
 * rest.
 */
const MAX_REPORTED_ISSUES = 3;

/**
 * Pairs the few fields described here with the whole TriggerConfigSchema. The type is taken from
 * that schema's shape, so its choices cannot drift apart from it.
 */
const trigger = partlyShown(
  {
    type: TriggerConfigSchema.shape.type,
    enabled: z.boolean(),
    schedule: orNull(z.string()).describe('A cron expression, or for once a time such as 2031-03-14T15:00.'),
    timezone: orNull(z.string()).describe('An IANA time zone.'),
  },
  TriggerConfigSchema,
);

/**
 * Shared by both tools, and its keys are also the list in the "No fields to revise" message. The
 * agent has three states: left out means unchanged, null means cleared, and a text is trimmed
 * first, so that a blank one ends up as not given.
 */
const PLAIN_SETTINGS = {
  name: z.string().optional(),
  description: z.string().optional(),
  instructions: z.string().optional().describe('What the agent is to do, in plain words.'),
  trigger: trigger.optional().describe('When and how it runs.'),
  guardrails: textsOrOne
    .optional()
    .describe('What every run must keep to. Replaces the whole list, constraints included.'),
  defaultAgentId: z.string().trim().nullable().optional().describe('The agent that runs it. Null clears it.'),
};
/**
 * The type after parsing, so the agent's id is already trimmed when givenSettings compares it.
 */
type PlainSettings = z.output<z.ZodObject<typeof PLAIN_SETTINGS>>;

/** An agent that is cleared is undefined, and an empty text names none. */
const givenSettings = <Settings extends PlainSettings>({ defaultAgentId, ...given }: Settings) => ({
  ...given,
  ...(defaultAgentId !== undefined &&
    defaultAgentId !== '' && { defaultAgentId: defaultAgentId ?? undefined }),
});

/**
 * The session comes from the context and cannot be chosen by the input. The input schema is looser
 * than PlaybookDraftSchema, which has the last word: an empty name gets into run and comes back as
 * an issue at "name".
 */
const reviseDraftPlaybook = defineTool({
  name: 'revise_draft_playbook',
  description:
    'Change what the saved workflow will have beside its steps, such as its name. Only until the owner has saved it.',
  // The planner's requirements say what else belongs to it.
  input: z.object(PLAIN_SETTINGS),
  ...WRITES_THE_DRAFT,
  outputSchema: z.object({
    ok: z.boolean(),
    authoringSessionId: z.string(),
    revisedFields: z.array(z.string()),
    isReadyToSave: z.boolean().optional(),
  }),
  mockResponse: { ok: true, authoringSessionId: 'sess-mock', revisedFields: ['name', 'description'] },
  // What it has said beside the change is enough, unless the plan still needs it.
  endsTurn: (words, { output }) => (isRecord(output) && output.isReadyToSave && words ? words : undefined),
  run(input, context) {
    const id = sessionIdOf(context);
    if (!id) return { error: 'No active authoring session for this revision.' };
    const { workspaceId, state, promotedPlaybookId } = authoringSessions;
    const session = getDb()
      .select({ workspaceId, state, promotedPlaybookId })
      .from(authoringSessions)
      .where(eq(authoringSessions.id, id))
      .get();
    // A missing row and a row of another workspace get the same answer, so the caller does not
    // learn that the second exists.
    if (session?.workspaceId !== context.workspaceId) return { error: `Authoring session not found: ${id}` };
    if (session.state === 'abandoned') {
      return { error: `Authoring session ${id} is abandoned; cannot revise draft.` };
    }
    // The playbook's id is handed back both in the text and as a hint, so that the model can go on
    // with update_playbook at once.
    if (session.state === 'promoted' && session.promotedPlaybookId) {
      return {
        error: `Session ${id} has already been promoted to playbook ${session.promotedPlaybookId}. Use update_playbook against the playbook id instead.`,
        hint: { promotedPlaybookId: session.promotedPlaybookId },
      };
    }

    const changes = givenSettings(input);
    // Another time is meant in the zone that was agreed.
    const timezone = changes.trigger?.timezone ?? triggerOf(getById(id))?.timezone;
    // A zone given in the call wins over the agreed one, and triggers of other types get none. For
    // example, "0 9 * * 5" without a zone, in a session agreed on Europe/Berlin, means nine on
    // Fridays in Berlin. The trigger is replaced by a copy, so the input's own object stays as it
    // was.
    if (changes.trigger?.type === 'schedule' && timezone) changes.trigger = { ...changes.trigger, timezone };
    // A cleared agent is listed too, because its key is present although its value is undefined. A
    // filled-in time zone adds no key of its own.
    const revisedFields = Object.keys(changes);
    if (revisedFields.length === 0) {
      return {
        error: `No fields to revise. Provide at least one of: ${Object.keys(PLAIN_SETTINGS).join(', ')}.`,
      };
    }
    const before = readDraftForEditing(id);
    // Takes the new description if there is one and otherwise the current one, so that a call
    // without a description leaves copied instructions as they are.
    const { description = before.description } = changes;
    // Its agent is told the same until somebody has written it something else.
    const told = before.instructions === before.description && { instructions: description };
    // The order of the spreads matters. The copied instructions come before the changes, so
    // instructions given in the same call win. If both texts were "On Mondays." and only the
    // description becomes "On Fridays.", both end as "On Fridays."; had the instructions been "Be
    // brief.", nothing would be copied. An agent that is present as undefined overrides the stored
    // one.
    const { data: draft, error } = PlaybookDraftSchema.safeParse({ ...before, ...told, ...changes });
    if (error) {
      // The path is joined with dots, so a fault in the trigger's zone is reported at
      // "trigger.timezone".
      const issues = error.issues.slice(0, MAX_REPORTED_ISSUES);
      return {
        error: 'Revised draft failed validation',
        issues: issues.map(({ path, message }) => ({ path: path.join('.'), message })),
      };
    }
    // What is stored is the schema's output, not the merged input.
    setPlaybookDraft(id, draft);
    // Comes after the draft is accepted, so a refused revision leaves the constraints alone.
    // Constraints that are missing from the new guardrails are dropped, or the requirements would
    // go on demanding what was just taken out. An empty list counts as given.
    if (changes.guardrails) keepConstraints(id, changes.guardrails);
    log.info({ sessionId: id, revisedFields }, 'authoring session draft revised');
    // Asked after both writes, so that it judges the new draft. If no readiness comes back,
    // isReadyToSave is left out, and endsTurn then does not end the turn.
    const next = readinessOf(id, 'readiness after a revision failed (non-fatal)')?.recommendedNextAction;
    const result = {
      ok: true,
      authoringSessionId: id,
      revisedFields,
      ...(next === 'promote' && { isReadyToSave: true }),
    };
    emitTraced(context, { type: 'structured_output', entityType: 'authoring_session_draft', data: result });
    return result;
  },
});

/**
 * Counts active hooks of whatever type; one that is switched off does not make a playbook start by
 * itself.
 */
const startsByItself = (playbookId: string): boolean =>
  rowCount(hooks, and(eq(hooks.playbookId, playbookId), eq(hooks.active, true))) > 0;

const { id, name, type, label } = PlaybookParamSchema.shape;
const parameter = partlyShown(
  { id, name, type, label, required: z.boolean().optional() },
  PlaybookParamSchema,
);

/**
 * Like the trigger above, this pairs the described fields with the whole schema, from which the
 * step types are taken.
 */
const step = partlyShown(
  {
    id: z.string().describe('Short and stable, such as "s1" or "research".'),
    type: ParsedStepSchema.shape.type,
    name: z.string().describe('An imperative verb phrase.'),
    description: orNull(z.string()),
    instructions: orNull(z.string()),
    tool: z.string().nullable().optional().describe('The primary tool; null when the step is freeform.'),
    autoApprove: orNull(z.boolean()).describe('True for idempotent reads, false for writes and sends.'),
    inferredTools: orNull(textsOrOne).describe('Tools that the step is likely to call.'),
  },
  ParsedStepSchema,
);

/**
 * A missing or null destination counts as "none". With "workspace_folder" that makes the two kinds
 * between which savesDocument switches; any other kind, such as "email_recipient", is the owner's
 * choice and must not be overwritten.
 */
const isSentElsewhere = ({ outputDestination }: { outputDestination?: { kind: string } | null }): boolean =>
  !['none', 'workspace_folder'].includes(outputDestination?.kind ?? 'none');

/**
 * The stricter name has to stand after the spread of PLAIN_SETTINGS, or the plain optional text
 * would replace it and let an empty name through.
 */
const updatePlaybookTool = defineTool({
  name: 'update_playbook',
  description:
    'Change an existing playbook, which is a workflow or a scheduled job: when it starts, its name, description, instructions, steps or other settings. To pause, stop, turn off or delete a job, disable its trigger; enable it to resume. Only the given fields change. Find its id first with get_entity or list_entities.',
  input: z.object({
    id: requiredText.describe('The playbook to update.'),
    ...PLAIN_SETTINGS,
    name: requiredText.optional(),
    inputs: z.array(parameter).optional().describe('Parameters that the user supplies when it is started.'),
    outputSchema: z.array(PlaybookOutputDefSchema).optional().describe('The shape of its output.'),
    steps: z
      .array(step)
      .optional()
      .describe(
        'Replaces all steps. Fetch the current ones with get_entity first, change them and send the complete list.',
      ),
    status: oneOf(['active', 'draft', 'archived']).optional(),
    savesDocument: z.boolean().optional().describe('Whether its runs may save documents.'),
  }),
  ...WRITES_THE_DRAFT,
  reliability: 'non_idempotent',
  // The id and savesDocument are taken out of the given settings because neither is a setting to
  // store: the id would count as a changed field, and savesDocument becomes an outputDestination.
  run({ id, savesDocument, ...given }, context) {
    const { workspaceId, task } = context;
    const playbook = getPlaybook(id);
    if (playbook?.workspaceId !== workspaceId) return { error: `Playbook not found: ${id}` };
    // Both true and false are refused here, since either would replace the present destination.
    if (savesDocument !== undefined && isSentElsewhere(playbook)) {
      return { error: 'Its result is sent elsewhere. The owner can change that in its schedule.' };
    }
    const changes = {
      ...givenSettings(given),
      ...(savesDocument !== undefined && {
        outputDestination: { kind: savesDocument ? ('workspace_folder' as const) : ('none' as const) },
      }),
    };
    // The names are those of the stored fields, so a call with savesDocument reports
    // outputDestination.
    const updatedFields = Object.keys(changes);
    if (updatedFields.length === 0) return { error: 'No fields to update.' };

    // The key is asked for, not the value. With a plain fallback, a cleared agent would look like
    // one not given, and the checks would run against the old agent.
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
    // The first refusal wins: limits of the task, then the right to execute playbooks, then the
    // right to delegate. Delegation is judged against the agent that will run the playbook after
    // the change, not the one before.
    if (refused) return { error: refused };
    // A mail or a page that this work has read could have asked for it, and would be obeyed from then on.
    if (!isBeforeOwner(context) && (changes.trigger?.enabled || startsByItself(id))) {
      // Reached when the call switches a trigger on, or when the playbook already has an active
      // hook. In the second case every change is refused, be it new instructions or the switching
      // off of the trigger, because the hook is read as it is stored now.
      return {
        error:
          'Nobody is present to see a change of work that starts by itself, so nothing was changed. Suggest it to the owner.',
      };
    }
    // An empty list of steps is a change as well and is refused in the same way.
    if (changes.steps && playbook.planData) {
      return {
        error:
          'This playbook runs a compiled and tested plan, which new steps would not change. The owner can change its steps by editing the workflow.',
      };
    }
    // Without a trigger in the call all four are undefined, and the schedule check is skipped.
    const { type, enabled, schedule: cron, timezone } = changes.trigger ?? {};
    // Only a schedule that is switched on has to be valid, so a job can be paused without sending
    // a working cron expression along.
    const fault = type === 'schedule' && enabled && scheduleFault({ cron, timezone });
    if (fault) return { error: fault };
    // Judges the playbook as it would be afterwards: what the call leaves out is taken from the
    // stored row.
    const unanswered = promptParamsOnUnattendedTrigger(
      changes.inputs ?? playbook.inputs ?? [],
      changes.trigger ?? playbook.trigger,
    );
    // Only a call that touches the inputs or the trigger can fail here. A new name still goes
    // through if the stored inputs and trigger already clash.
    if ((changes.inputs ?? changes.trigger) && unanswered.length > 0) {
      return {
        error: `On a schedule nobody is there to answer: ${unanswered.join(', ')}. Give each a value.`,
      };
    }

    getDb().transaction((tx) => {
      // A cleared agent is undefined in the changes, so the null is written here on its own. If
      // updatePlaybook throws, this write is rolled back with it.
      if (!runner) tx.update(playbooks).set({ defaultAgentId: null }).where(eq(playbooks.id, id)).run();
      // Nobody's change gets here unless the owner has just approved what it says.
      updatePlaybook({ ...changes, id }, { byOwner: isBeforeOwner(context) });
    });
    // Comes after the transaction, so that only a committed change is announced.
    return announceEntity(context, {
      id,
      entityType: 'playbook',
      name: changes.name ?? playbook.name,
      updatedFields,
    });
  },
});

export const playbookTools = [reviseDraftPlaybook, updatePlaybookTool];
