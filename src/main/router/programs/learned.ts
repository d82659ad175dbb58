/*
 * Previews a workflow made from a reply and saves it at a chosen cadence.
 */
import { z } from 'zod';
import { previewWorkflowFromMessage, saveWorkflowFromMessage } from '#main/rooms/learned/index.ts';
import { LEARNED_CADENCES, roomConversationSourceSchema } from '#shared/rooms/index.ts';
import { procedure } from '../procedure.ts';

/**
 * Both messageId and source are optional, so an input with neither passes this schema. Saving
 * takes the same fields plus a cadence.
 */
const ofReply = procedure.input(
  z.object({
    workspaceId: z.string(),
    programId: z.string(),
    messageId: z.string().optional(),
    source: roomConversationSourceSchema.optional(),
  }),
);

/** A workflow that repeats what a reply did. */
export const learnedProcedures = {
  previewWorkflowFromMessage: ofReply.query(({ input }) => previewWorkflowFromMessage(input)),
  saveWorkflowFromMessage: ofReply
    .input(z.object({ cadence: z.enum(LEARNED_CADENCES) }))
    .mutation(({ input }) => saveWorkflowFromMessage(input)),
};
