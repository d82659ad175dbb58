/*
 * Lets the owner read a room's work sessions and act on the items and deliverables in them. The
 * two listings are addressed by room; the actions are addressed by workspace and review id,
 * without a program id. Actions that reach a provider or run a line's action demand an explicit
 * confirmation in the input. Handlers pass either single fields or the whole checked input to the
 * reviews code.
 */
import { z } from 'zod';
import {
  applyWorkProviderAction,
  completeProgramWorkDeliverable,
  executeWorkLineAction,
  listProgramWorkSessions,
  listRoomSenderCards,
  openProgramWorkDeliverable,
  promoteProgramWorkMember,
  proposeProgramWorkRule,
  recordProgramWorkCorrection,
  resolveProgramWorkRule,
} from '#main/rooms/reviews/index.ts';
import { correctionKindSchema, MAX_SESSION_ITEMS, providerActionSchema } from '#shared/rooms/index.ts';
import { procedure } from '../procedure.ts';

/**
 * An empty string is refused. The surface of an opened deliverable uses the same rule with a limit
 * of 40 characters.
 */
const id = z.string().min(1);
/**
 * Bounds a single call to MAX_SESSION_ITEMS entries; an empty list passes.
 */
const ids = z.array(id).max(MAX_SESSION_ITEMS);
/**
 * Empty text is allowed and 2000 characters is the last length that fits. A correction's note may
 * also be null or absent, but a proposed rule must have its text.
 */
const words = z.string().max(2000);
const room = z.object({ workspaceId: id, programId: id });
/**
 * Here id is the review itself, not the room or an item.
 */
const review = z.object({ workspaceId: id, id });
/**
 * The revision must be whole but, unlike that of a card, may be zero or negative as far as this
 * schema goes.
 */
const deliverable = review.extend({ deliverableId: id, revision: z.int() });
/**
 * Both false and a missing value fail, so the handler cannot run unconfirmed. That is why
 * runWorkLineAction need not pass the value on.
 */
const confirmed = z.literal(true);

/** A room's reviews of its source, and what the owner does with them. */
export const reviewProcedures = {
  workSessions: procedure
    .input(room)
    .query(({ input }) => listProgramWorkSessions(input.workspaceId, input.programId)),
  roomSenderCards: procedure
    .input(room.extend({ workSessionId: id.nullish() }))
    .query(({ input }) => listRoomSenderCards(input.workspaceId, input.programId, input.workSessionId)),
  runWorkLineAction: procedure
    .input(review.extend({ sourceItemId: id, confirmed }))
    .mutation(({ input }) => executeWorkLineAction(input.workspaceId, input.id, input.sourceItemId)),
  applyWorkProviderAction: procedure
    .input(
      deliverable.extend({
        action: providerActionSchema,
        confirmed,
        scope: z
          .discriminatedUnion('kind', [
            z.object({ kind: z.literal('members'), sourceItemIds: ids }),
            z.object({ kind: z.literal('fact_backed') }),
          ])
          .optional(),
      }),
    )
    .mutation(({ input }) => applyWorkProviderAction(input.workspaceId, input.id, input)),
  promoteWorkMember: procedure
    .input(review.extend({ deliverableId: id, sourceItemId: id }))
    .mutation(({ input }) => promoteProgramWorkMember(input.workspaceId, input.id, input)),
  recordWorkCorrection: procedure
    .input(
      review.extend({
        sourceItemId: id.optional(),
        sourceItemIds: ids.optional(),
        kind: correctionKindSchema,
        note: words.nullish(),
      }),
    )
    .mutation(({ input }) => recordProgramWorkCorrection(input.workspaceId, input.id, input)),
  proposeWorkRule: procedure
    .input(review.extend({ sourceItemId: id, text: words }))
    .mutation(({ input }) => proposeProgramWorkRule(input.workspaceId, input.id, input)),
  resolveWorkRule: procedure
    .input(review.extend({ proposalId: id, accept: z.boolean() }))
    .mutation(({ input }) =>
      resolveProgramWorkRule(input.workspaceId, input.id, input.proposalId, input.accept),
    ),
  openWorkDeliverable: procedure
    .input(deliverable.extend({ surface: id.max(40) }))
    .mutation(({ input }) =>
      openProgramWorkDeliverable(
        input.workspaceId,
        input.id,
        input.deliverableId,
        input.revision,
        input.surface,
      ),
    ),
  completeWorkDeliverable: procedure
    .input(deliverable)
    .mutation(({ input }) =>
      completeProgramWorkDeliverable(input.workspaceId, input.id, input.deliverableId, input.revision),
    ),
};
