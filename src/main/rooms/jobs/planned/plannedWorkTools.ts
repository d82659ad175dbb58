/*
 * Gives a running background run two tools that save work for a later check: finishing a draft, or
 * writing one document towards the goal. Both first tie the call to its run and room and get the
 * common columns of a new row. They then check the policy and what the work rests on, derive a
 * dedupe key, and look for a row with that key before they insert one. Refusals are thrown with a
 * message that tells the model what is possible instead. Neither tool does the planned work
 * itself.
 */
import { hash } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import {
  getDb,
  programRoomGoalTasks as tasks,
  programRoomNextActions as actions,
  timestamp,
} from '#main/db/index.ts';
import {
  defineTool,
  requiredText,
  type ToolDefinition,
  type ToolExecutionContext,
} from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { roomInputsOf } from '#shared/rooms/index.ts';
import { getRoomRecord } from '../../cards/store/records.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { programRoomIncludesAgent } from '../../definitions/roomAgents.ts';
import { requestAndRunOf } from '../../requests/requestRows.ts';
import { nextCheckTime, roomState } from '../background/policy.ts';
import { validateRoomBackgroundRun } from '../background/runs.ts';
import { fingerprintOf } from '../background/scope.ts';
import { currentGoalEvidence, goalTaskView, openRoomGoalTask } from './goalTasks.ts';
import { isUnfinishedDraft, nextActionsWhere, nextActionView, plansFollowUps } from './nextActions.ts';

/** How a background run plans work for a later check. */

const MAX_OPEN_FOLLOW_UPS = 5;

/**
 * Text over the limit is refused, not cut, and the message names the limit.
 */
const text = (max: number, description: string) =>
  requiredText
    .refine((given) => given.length <= max, `is longer than ${max} characters`)
    .describe(description);

const followUpSchema = z.object({
  cardId: text(200, 'The id that publish_room_result returned'),
  title: text(120, 'What the owner sees as planned, at most 120 characters'),
  nextStep: text(1000, 'What the later check is to do, at most 1000 characters'),
});
const goalTaskSchema = z.object({
  title: text(120, 'Names the document, at most 120 characters'),
  reason: text(1000, "Why it matters for the room's goal now, in one or two sentences for the owner"),
  expectedArtifact: text(1000, 'What the document will hold, at most 1000 characters'),
  evidenceKind: z.enum(['artifact', 'record']).describe('As in the list of saved evidence'),
  evidenceId: text(200, 'As in the list of saved evidence'),
});

/** The running background run that was given this tool, with its room. */
function callingRun({ workspaceId, task }: ToolExecutionContext, tool: string, notAllowed: string) {
  // Without a run id, or when the run is not found, empty inputs stand in for it, so that there is
  // no marker and the call ends in the same refusal as a run without this tool.
  const run = task.runId ? requestAndRunOf(workspaceId, task.runId)?.run : undefined;
  const { roomBackground: marker, roomId, roomProgramId: programId } = roomInputsOf(run ?? { inputs: {} });
  // The list of tools belongs to the marker in the run's inputs, so an ordinary run of the room
  // cannot plan work.
  if (!run || !marker?.allowedTools.includes(tool)) throw new Error(notAllowed);
  if (run.status !== 'running' && run.status !== 'step_running')
    throw new Error('This background run is no longer active.');
  if (!roomId || !programId) throw new Error('The room binding is missing.');
  const { room, policy } = roomState(workspaceId, programId);
  // The binding is compared with the room as it is now. A room that was replaced, a different
  // session, or an agent that has since left the room ends the call.
  if (
    room?.id !== roomId ||
    room.sessionId !== task.sessionId ||
    !programRoomIncludesAgent(workspaceId, programId, task.agentId)
  ) {
    throw new Error('This agent is not authorized for the room.');
  }
  // One time serves both columns, so a new row has equal createdAt and updatedAt.
  const now = timestamp();
  return {
    run,
    marker,
    policy,
    newRow: { id: generateId(), workspaceId, programId, roomId, createdAt: now, updatedAt: now },
  };
}

function saveRoomNextAction(
  context: ToolExecutionContext,
  { cardId, title, nextStep }: z.infer<typeof followUpSchema>,
) {
  const notAllowed = 'Follow-through is only available to an authorized background room run.';
  const { run, marker, policy, newRow } = callingRun(context, 'save_room_next_action', notAllowed);
  const { workspaceId, programId, roomId } = newRow;
  // The policy must still be the one the run started under: a run marked with revision 3 is
  // refused once the policy is at revision 4, even if follow-through is still on.
  const isAllowed = policy?.enabled && policy.followThroughEnabled && policy.revision === marker.revision;
  if (!isAllowed || !plansFollowUps(localProgramDefinition(workspaceId, programId))) {
    throw new Error('Follow-through is not enabled for this room and run.');
  }
  const { row, result: card } = getRoomRecord(workspaceId, programId, cardId);
  const { sourceRevision } = card;
  // The card must have been published by this same run. A draft left by an earlier run, or one
  // that already has text or open questions, cannot be put off.
  if (row.runId !== run.id || !sourceRevision || !isUnfinishedDraft(card)) {
    throw new Error(
      'Only an unfinished, source-linked draft published by this background run can be continued.',
    );
  }
  // A card without an owner may be continued by whichever agent runs the check.
  if (card.ownerAgentId && card.ownerAgentId !== run.agentId)
    throw new Error('This draft belongs to another room agent.');

  // The key leaves out the title and the next step, so the same card at the same source revision
  // counts as the same work however it is worded. A new revision of the mail gives a new key.
  const dedupeKey = hash('sha256', `${cardId}:${sourceRevision}:finish_draft`);
  const planned = nextActionsWhere(eq(actions.roomId, roomId));
  // Searches rows of every status. A follow-up that was cancelled or completed is therefore
  // returned as it stands and not planned again.
  const same = planned.find((action) => action.dedupeKey === dedupeKey);
  if (same) return nextActionView(same);
  // Only planned and working rows count. With four of them a fifth is saved; with five the call is
  // refused. A repeated save has already returned above, so it succeeds even at the limit.
  if (
    planned.filter(({ status }) => status === 'planned' || status === 'working').length >= MAX_OPEN_FOLLOW_UPS
  ) {
    throw new Error('This room already has five follow-ups. Finish or stop one before saving another.');
  }
  // Records the card's revision, the mail's revision and the scope as they stand now, for later
  // checks to compare with. When the policy gives no next check time, the row is eligible from its
  // creation.
  return nextActionView(
    getDb()
      .insert(actions)
      .values({
        ...newRow,
        dedupeKey,
        title,
        nextStep,
        targetCardId: cardId,
        targetRevision: card.revision,
        sourceRevision,
        acceptedScopeFingerprint: policy.scopeFingerprint,
        originRunId: run.id,
        eligibleAt: nextCheckTime(policy) ?? newRow.createdAt,
      })
      .returning()
      .get(),
  );
}

function proposeRoomGoalTask(context: ToolExecutionContext, proposal: z.infer<typeof goalTaskSchema>) {
  const notAllowed = 'Only a planning check of the room can propose a goal task.';
  const { run, policy, newRow } = callingRun(context, 'propose_room_goal_task', notAllowed);
  validateRoomBackgroundRun(run);
  if (!policy) throw new Error(notAllowed);
  // The evidence is looked up in this room by kind and id, and its current revision is needed for
  // the key below.
  const evidence = currentGoalEvidence({ ...newRow, ...proposal });
  if (!evidence)
    throw new Error('That evidence is not saved in this room. Cite an item of the list, or propose no task.');
  const { scopeFingerprint } = policy;
  // A record that changes gets a new key, and so may lead to a new task. Other words for the same
  // evidence do not.
  const dedupeKey = fingerprintOf([
    proposal.evidenceKind,
    proposal.evidenceId,
    evidence.revision,
    scopeFingerprint,
  ]);
  // A room has one open task at a time. Proposing the same evidence again returns that task; any
  // other proposal is refused while it is open.
  const open = openRoomGoalTask(newRow.roomId);
  if (open?.dedupeKey === dedupeKey) return goalTaskView(open);
  if (open) throw new Error('This room has a task planned already. Propose no other.');
  const task = getDb()
    .insert(tasks)
    .values({
      ...newRow,
      ...proposal,
      dedupeKey,
      scopeFingerprint,
      evidenceRevision: evidence.revision,
      plannerRunId: run.id,
    })
    .onConflictDoNothing()
    .returning()
    .get();
  // No row comes back when the insert met a conflict. The open task was ruled out above, so the
  // key belongs to a task that has already ended, and unchanged evidence does not bring it back.
  if (!task)
    throw new Error(
      'An earlier task was planned from this evidence as it stands. Cite another item, or propose no task.',
    );
  return goalTaskView(task);
}

/**
 * Declares both tools as repeatable writes inside the app: a second call for the same open work
 * returns the saved row.
 */
const PLANS_ONLY = {
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: {},
  mockResponse: { id: 'sample-planned-work', status: 'planned' },
} as const;

export const plannedWorkTools: readonly ToolDefinition[] = [
  defineTool({
    ...PLANS_ONLY,
    name: 'save_room_next_action',
    description:
      'Only in a background check: plans that a later check finishes the reply on a card which this run has published with an empty draft and no questions. It sends nothing. Prefer writing the draft now.',
    input: followUpSchema,
    run: (input, context) => saveRoomNextAction(context, input),
  }),
  defineTool({
    ...PLANS_ONLY,
    name: 'propose_room_goal_task',
    description:
      "Only in a planning check: plans one internal document towards the room's goal, resting on one item of the saved evidence. A later check writes it; the owner can stop it until then.",
    input: goalTaskSchema,
    run: (input, context) => proposeRoomGoalTask(context, input),
  }),
];
