/*
 * Gives an agent the tool that puts a piece of work before the owner as a card. A call checks the
 * questions, resolves the source, steps back if email intake already holds the thread, and then
 * has writeRoomCard create or revise the card. Resolving the source is the one step that waits, so
 * the abort check and the session lookup come after it. The answer is built from the card as
 * stored, with notes on what the agent can still improve.
 */
import { z } from 'zod';
import { defineTool, type ToolExecutionContext } from '#main/tools/index.ts';
import { draftIssues, questionChoicesRefusal, type RoomResult } from '#shared/rooms/index.ts';
import { logWorkCardVerdict } from '../rules/verdicts.ts';
import { owningRoom } from '../store/owningRoom.ts';
import { boundCard, emailIntakeCardForThread, leadRunId, resolveSource } from './cardSource.ts';
import { publicationSchema, type Publication } from './publication.ts';
import { writeRoomCard } from './writeRoomCard.ts';

/**
 * An item is recognised by the card that the run is bound to, or else by the key that
 * resolveSource derives, which is why the agent is told to repeat the source.
 */
const DESCRIPTION = `Put one piece of work in front of the owner as a card: a reply to review, a decision to take, something to do, or an expense to book. Call it once for each item that needs the owner, never for your own progress or for a tool that failed. It sends nothing and books nothing.
An item has one card: publishing it again revises that card, so give the whole card, with the source that it has.`;

/**
 * Refusals come back as { error } for the agent to read, while a stopped run throws.
 */
export const publishRoomResultTool = defineTool({
  name: 'publish_room_result',
  description: DESCRIPTION,
  input: publicationSchema,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  outputSchema: z.object({ id: z.string(), sourceItemId: z.string() }),
  mockResponse: {
    id: 'sample-result',
    sourceItemId: 'sample-item',
    revision: 1,
    status: 'needs_review',
    isNew: true,
  },
  refuse: (fault) => ({ error: `Not saved: ${fault}. Correct this and publish the card again.` }),
  async run(publication, context) {
    const { workspaceId } = context;
    const { programId } = owningRoom(context);
    // Asked before the source is resolved, so that a card with unusable questions costs no reading
    // of Gmail.
    const refusal = questionChoicesRefusal(publication.missing);
    if (refusal) return { error: refusal };

    const item = await resolveSource(context, programId, publication);
    const { sourceItemId, gmail } = item;
    // A provided source has no gmail and skips this lookup.
    const intakeCardId = gmail && emailIntakeCardForThread(workspaceId, programId, gmail.threadId);
    if (intakeCardId) {
      const notes = ["The room's email intake already has a card for this thread. It was left as it is."];
      return { id: intakeCardId, sourceItemId, isNew: false, notes };
    }

    // The run may have been stopped, or the room reset, while Gmail was read.
    context.signal?.throwIfAborted();
    // Read after the wait and not together with programId, so that the card goes into the session
    // that the room has now.
    const sessionId = owningRoom(context).session.id;
    // This call is synchronous, so no stop or reset can slip in between the check above and the
    // write.
    const written = writeRoomCard(context, { programId, sessionId }, publication, item);
    if ('error' in written) return { error: `${written.error} Its card is ${written.id}.` };
    const { id, isNew, card } = written;
    const { workCardVerdict: verdict } = card;
    // The card is already stored at this point: the verdict is logged and holds nothing back.
    if (verdict?.aboutTheApp) {
      const entry = { workspaceId, programId, verdict, cardId: id, runId: leadRunId(context) };
      logWorkCardVerdict({ ...entry, path: 'publication', enforced: false });
    }
    const notes = notesOn(context, publication, id, card);
    const { revision, status } = card;
    return {
      id,
      sourceItemId: card.sourceItemId,
      revision,
      status,
      isNew,
      ...(notes.length > 0 && { notes }),
    };
  },
});

/** What the agent can still mend in this turn. */
function notesOn(
  context: ToolExecutionContext,
  { source, draft }: Publication,
  id: string,
  card: RoomResult,
): string[] {
  const notes: string[] = [];
  // A difference means that republished kept the owner's text, so the agent gets no list of faults
  // in words that it did not write. Otherwise a draft is checked as if no question were open. An
  // empty draft with one open question is passed over, since it waits for the answer.
  if (card.draft !== draft) notes.push('The owner has edited the draft, and their text was kept.');
  else if (card.workType === 'draft' && (draft || card.missing.length === 0))
    notes.push(...draftIssues({ ...card, missing: [] }));

  // The agent named an older message of the thread than the one the card now holds.
  if (source.kind === 'gmail' && card.gmail && card.gmail.messageId !== source.messageId) {
    notes.push(
      `The newest message of this thread is ${card.gmail.messageId}, and a reply answers that one. If you have not read it, read it and publish again.`,
    );
  }
  // Catches a run that was asked about one card but published under the source of another, which
  // leaves the first unrevised.
  const bound = boundCard(context, card.programId);
  if (bound && bound.row.id !== id) {
    const { source: own } = bound.result;
    const name = own.kind === 'gmail' ? { messageId: own.messageId } : { reference: own.reference };
    notes.push(
      `This is another card than the one that the request is about. To revise that one, publish with the source ${JSON.stringify({ kind: own.kind, ...name })}.`,
    );
  }
  return notes;
}
