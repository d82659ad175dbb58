/*
 * Sets up work that starts by itself, as a pair of rows: a playbook that holds the instruction and
 * a hook that runs it. Reading the payload settles the start time or event, the agent that will
 * run it and whether the task may set it up at all; only then are both rows written in one
 * transaction. The scheduler is reloaded afterwards for timed hooks. Whether the pair starts
 * active depends on the owner's presence or approval, and the answer tells the model what to pass
 * on.
 */
import { z } from 'zod';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, hooks, playbooks, timestamp } from '#main/db/index.ts';
import { assertScheduleInterval, scheduleFault, type DomainEventType } from '#main/lib/index.ts';
import { HOOK_EVENTS } from '#shared/schemas/hook.ts';
import { generateId } from '#shared/ids.ts';
import { startsInWords, startsOften } from '#shared/workflowSchedule.ts';
import { delegationRefusal, executionRefusal, hasLimitsOfItsOwn } from '../permissions/agentLimits.ts';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { isAgentOf } from '../support/isInWorkspace.ts';
import { oneOf, optionalText, requiredText } from '../support/parseInput.ts';
import { isBeforeOwner, readPayload, type OutputOperation } from './outputKinds.ts';

/** A webhook needs a secret that only the owner should see, so it is set up in the settings. */
const HOOK_TYPES = ['schedule', 'event', 'manual', 'chat', 'post-execution'] as const;

/** A hook that waits for anything else would never fire. */
export const TRIGGER_EVENTS = HOOK_EVENTS satisfies readonly DomainEventType[];

/**
 * Bounds the playbook's description, which is the first line of the instruction: "Check invoices"
 * out of "Check invoices", a line break and further steps.
 */
const MAX_DESCRIPTION_CHARS = 200;

const CRON_EXAMPLE = 'such as "0 9 * * 1" for Mondays at 9:00 AM';

const NEEDS_COMPUTER =
  'It starts only while this computer is awake and Tavrin runs. What it missed waits on Home with a button. Tell the owner where the hour makes that likely.';

const COSTS_EACH_TIME =
  "Each start costs the owner a model's work, also where it finds nothing: tell him how many there are a day, and that he can have fewer.";

const startsOff = (place: string) =>
  `It is off, because nobody was present when it was made. The owner can turn it on under ${place}: say so in your answer.`;

/**
 * Models sometimes send a flag as text, so both true and "true" count for savesDocument. Anything
 * else, a missing value included, is false.
 */
const HookPayload = z.object({
  name: requiredText,
  type: oneOf(HOOK_TYPES),
  instruction: requiredText,
  agentId: optionalText,
  cron: optionalText,
  triggerEvent: optionalText,
  savesDocument: z.preprocess((value) => value === true || value === 'true', z.boolean()),
});

/**
 * Both fields are present in every answer of readHook, so that its callers can take it apart and,
 * after the test of the refusal, use the data without a further check.
 */
const refuse = (error: string) => ({ refusal: { error }, data: undefined });

/** The hook that a payload describes, or the answer when there can be none. */
function readHook(payload: ToolInput, context: ToolExecutionContext) {
  const { data, error } = readPayload(HookPayload, payload);
  if (error !== undefined) return refuse(error);
  const { type, agentId } = data;
  // A cron given for another type is dropped. A manual hook sent with "0 9 * * 1" therefore gets
  // no trigger, and the code below can use cron alone as the sign of a schedule.
  const cron = type === 'schedule' ? data.cron : null;
  if (type === 'schedule' && !cron) return refuse(`cron: is required for a schedule, ${CRON_EXAMPLE}`);
  const cronFault = cron && findCronFault(cron);
  if (cronFault) return refuse(cronFault);
  // The type is tested inside the search, so an event name sent with a schedule comes out as
  // undefined and is not stored.
  const triggerEvent = TRIGGER_EVENTS.find((event) => type === 'event' && event === data.triggerEvent);
  if (type === 'event' && !triggerEvent) {
    return refuse(`triggerEvent: must be one of: ${TRIGGER_EVENTS.join(', ')}`);
  }
  // A wrong id is refused here, as otherwise it would show only when the hook starts and finds
  // nobody to run it.
  if (agentId && !isAgentOf(context.workspaceId, agentId)) {
    return refuse(`agentId: there is no agent "${agentId}" in this workspace`);
  }
  // Without an agent of its own the hook is run by the one that creates it. The refusal is asked
  // about this final runner, not about the field in the payload.
  const runnerId = agentId ?? context.task.agentId;
  const refusal = hookRefusal(context, runnerId);
  return refusal ? refuse(refusal) : { refusal: undefined, data: { ...data, cron, triggerEvent, runnerId } };
}

export const refuseHook: OutputOperation = (payload, context) => readHook(payload, context).refusal;

/** What starts work by itself, with a playbook of its own that says what to do. */
export const outputHookImpl: OutputOperation = (payload, context) => {
  const { data, refusal } = readHook(payload, context);
  if (refusal) return refusal;
  const { name, type, cron, triggerEvent, runnerId, savesDocument } = data;
  const { task } = context;
  const id = generateId();
  const playbookId = generateId();
  const now = timestamp();
  const origin = originOfHook(context);
  // Taken once and used for both rows and the notes, so that the playbook's trigger, the hook and
  // the answer agree on whether it is on.
  const active = isBeforeOwner(context);
  // One transaction for both, since a hook without its playbook would have nothing to run, and a
  // playbook without its hook would not start.
  getDb().transaction((tx) => {
    tx.insert(playbooks)
      .values({
        ...origin,
        id: playbookId,
        workspaceId: context.workspaceId,
        name,
        description: data.instruction.split('\n', 1)[0]?.slice(0, MAX_DESCRIPTION_CHARS) ?? '',
        category: 'auto-promoted:output-hook',
        instructions: data.instruction,
        defaultAgentId: runnerId,
        ...(savesDocument && { outputDestination: { kind: 'workspace_folder' } }),
        // Whoever changes the time later changes the playbook's, which its hook follows: another hook would run it twice.
        trigger: cron ? { type: 'schedule', enabled: active, schedule: cron } : null,
        ...(task.agentToolDenylist?.length && { forbiddenTools: task.agentToolDenylist }),
        createdAt: now,
        lastModified: now,
      })
      .run();
    // The cron stands here and in the playbook's trigger alike, and the source "playbook_trigger"
    // marks the hook as belonging to that trigger. Hooks of other types get an empty config and
    // the source "manual".
    tx.insert(hooks)
      .values({
        ...origin,
        id,
        workspaceId: context.workspaceId,
        name,
        type,
        triggerEvent: triggerEvent ?? null,
        playbookId,
        config: cron ? { cron } : {},
        action: { type: 'run_playbook', playbookId },
        active,
        source: cron ? 'playbook_trigger' : 'manual',
        createdAt: now,
      })
      .run();
  });
  // Must wait until the transaction is done, so that the scheduler finds the new row when it reads
  // its hooks again.
  if (type === 'schedule') scheduler.reload();
  const place = cron ? 'Workflows, in its schedule' : 'Automations';
  // Parts that do not apply are falsy and are filtered out below. A hook that is off gets the note
  // on turning it on in place of the one about the computer; the note on cost depends only on how
  // often it starts.
  const notes = [
    active ? cron && NEEDS_COMPUTER : startsOff(place),
    cron && startsOften(cron) && COSTS_EACH_TIME,
  ];
  const note = notes.filter(Boolean).join(' ');
  return announceEntity(context, {
    id,
    entityType: 'hook',
    name,
    playbookId,
    ...(cron && { starts: startsInWords(cron) }),
    results: savesDocument ? 'On Home and under Documents' : 'On Home, not under Documents',
    ...(note && { note }),
  });
};

/**
 * Limits of the task itself come first, as the hook would later run without them. After that the
 * task must be allowed to run code-like work, and to hand work to this runner.
 */
function hookRefusal({ task }: ToolExecutionContext, runnerId: string): string | undefined {
  if (hasLimitsOfItsOwn(task)) {
    return 'This work has limits that a hook would not have, so it cannot set one up. Suggest it to the owner.';
  }
  return executionRefusal(task, 'a hook') ?? delegationRefusal(task, runnerId);
}

/**
 * Gives null for a usable schedule. The interval check reports by throwing, so its message is
 * caught and returned like the other fault, and the model can correct the cron.
 */
function findCronFault(cron: string): string | null {
  const fault = scheduleFault({ cron });
  if (fault) return fault;
  try {
    assertScheduleInterval(cron);
    return null;
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

/**
 * At most one of the two is set, by the type of the task: the session for a chat, the run for a
 * playbook step. For other types both are null.
 */
const originOfHook = ({ task }: ToolExecutionContext) => ({
  createdBySessionId: (task.type === 'chat' && task.sessionId) || null,
  createdByRunId: (task.type === 'playbook-step' && task.runId) || null,
});
