/** A reply whose questions a program's module has asked is written by that module, from the owner's answers. */
import { timestamp } from '#main/db/index.ts';
import { readRun, type StageOutcome, registerSerialStages } from '#main/engine/index.ts';
import { roomInputsOf, type RoomResult } from '#shared/rooms/index.ts';
import { programModule } from '../../definitions/programModules.ts';
import { changeCard } from '../store/changeCard.ts';
import { getRoomRecord } from '../store/records.ts';
import { canonicalRoomResultBinding } from './binding.ts';

const TITLE = 'Write the reply from the answers';

/**
 * A fixed plan of one serial step, so no planning is needed before the run starts.
 */
const PLAN = {
  executionPolicy: { executor: 'serial' },
  steps: [{ id: 'write', title: TITLE, goal: TITLE, definitionRef: { definitionId: 'room-reply:write:v1' } }],
};

/** The plan of a run that needs no agent; undefined when the card's answers are for the room's agent. */
export const answeredReplyPlan = (workspaceId: string, card: RoomResult) =>
  programModule(workspaceId, card.programId)?.answeredReply?.isFor(card) ? PLAN : undefined;

/**
 * Loads the run and the card it is bound to, has the program's module write the reply, and saves
 * that as a change of the card. Without a binding or a writer it throws before the card is
 * touched.
 */
async function writeAnsweredReply(runId: string, signal: AbortSignal): Promise<StageOutcome> {
  const run = readRun(runId);
  const { workspaceId = '', inputs = {} } = run ?? {};
  const { roomProgramId: programId = '' } = roomInputsOf({ inputs });
  const binding = canonicalRoomResultBinding(workspaceId, runId);
  const writer = programModule(workspaceId, programId)?.answeredReply;
  if (!binding || !writer) throw new Error('This reply can no longer be written. Write it on the card.');

  // The revision at which the request was accepted goes into the receipt. It is kept apart from
  // the revision read next, which is the base of the change.
  const { id, requestId, revision: acceptedRevision } = binding;
  const { result: card } = getRoomRecord(workspaceId, programId, id);
  const { change, costUsd } = await writer.write({ workspaceId, card, signal });
  // The run may have been cancelled while the module was writing. Stopping here keeps a cancelled
  // run from changing the card.
  signal.throwIfAborted();
  // The module's change is spread over the card, and the two cleared fields come after it, so an
  // old error cannot survive. For a card read at revision 2, the receipt names 3 as published.
  const { missing } = changeCard(
    { workspaceId, programId, id },
    card.revision,
    (now) => ({
      ...now,
      ...change,
      error: undefined,
      resolutionBlocker: undefined,
      lastResolution: {
        runId,
        requestId,
        acceptedRevision,
        publishedRevision: card.revision + 1,
        at: timestamp(),
      },
    }),
    { sourceRunId: runId },
  );
  // Judged by the card after the change, since the module may leave or add a question instead of
  // finishing the reply.
  const content =
    missing.length > 0
      ? 'One more thing is open before I can write this reply. It is on the card.'
      : 'The reply is written from your answers. Read it on the card before you send it.';
  return { output: { content }, costUsd };
}

/** Returns what takes that back. */
export const provideAnsweredReplies = (): (() => void) =>
  registerSerialStages('room-reply:v1', (runId, _stage, signal) => writeAnsweredReply(runId, signal));
