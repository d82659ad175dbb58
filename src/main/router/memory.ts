/*
 * Exposes a workspace's memory as procedures that check their input with a schema and hand it to
 * the knowledge module or, for a reply given in a room, to the rooms workspace module. Where
 * feedback can concern either kind of reply, the input is a union with the room's shape first, and
 * the handler picks the service by whether `source` is in the parsed value. Zod takes the first
 * shape that fits and drops undeclared keys, so the order of these unions matters.
 */
import { z } from 'zod';
import {
  createMemory,
  deleteMemory,
  factsSince,
  forgetByMessage,
  getMemoryOverview,
  listMemoryItems,
  memoryText,
  organizationFactsBudget,
  quickCapture,
  rateMemories,
  recordCorrection,
  retireOrganizationFact,
  saveOrganizationFact,
  updateMemory,
} from '#main/knowledge/index.ts';
import {
  captureRoomReply,
  correctRoomReply,
  forgetRoomSource,
  memoriesGivenToRoomReply,
} from '#main/rooms/workspace/index.ts';
import { roomReplySchema } from '#shared/rooms/index.ts';
import {
  CorrectionSchema,
  MemoryCreateSchema,
  MemoryRatingSchema,
  MemoryRefSchema,
  memoryTypeEnum,
  MemoryUpdateSchema,
  QuickCaptureSchema,
} from '#shared/schemas/memory.ts';
import { procedure, router } from './procedure.ts';

/**
 * A fact is addressed by its workspace and key together. `saveFact` adds a `value` to this input,
 * trimmed before its length is checked, so a value of spaces is refused; `removeFact` needs
 * nothing more.
 */
const ofFact = procedure.input(z.object({ workspaceId: z.string(), factKey: z.string() }));
// Feedback names a reply of a room, or one of a chat.
const correct = procedure
  .input(z.union([roomReplySchema.extend(CorrectionSchema.pick({ content: true }).shape), CorrectionSchema]))
  .mutation(({ input }) =>
    'source' in input ? correctRoomReply(input, input.content) : recordCorrection(input),
  );

/** What the workspace remembers, and what the owner says of it. */
export const memoryRouter = router({
  list: procedure
    .input(z.object({ workspaceId: z.string(), type: memoryTypeEnum.optional() }))
    .query(({ input }) => listMemoryItems(input.workspaceId, input.type)),
  /** In words, for the owner who is about to send a message that was written before. */
  toldSince: procedure
    .input(z.object({ workspaceId: z.string(), written: z.string(), message: z.string() }))
    .query(({ input }) => factsSince(input.workspaceId, input).map(memoryText)),
  create: procedure.input(MemoryCreateSchema).mutation(({ input }) => createMemory(input)),
  update: procedure.input(MemoryUpdateSchema).mutation(({ input }) => updateMemory(input)),
  delete: procedure.input(MemoryRefSchema).mutation(({ input }) => {
    // The result of the call is not passed on: the caller gets `success` unless this throws.
    deleteMemory(input);
    return { success: true };
  }),
  rate: procedure
    .input(z.union([MemoryRatingSchema.extend(roomReplySchema.shape), MemoryRatingSchema]))
    .mutation(({ input }) => {
      // For a room's reply the memories are looked up from the reply itself. The looked-up list
      // stands after the spread, so it replaces any `memoryIds` that were sent: with ['a'] sent
      // and ['b', 'c'] found, b and c are rated. If the plain rating shape came first in the
      // union, it could match a room's rating too and strip the fields that this lookup needs.
      rateMemories('source' in input ? { ...input, memoryIds: memoriesGivenToRoomReply(input) } : input);
      return { success: true };
    }),
  quickCapture: procedure
    .input(
      z.union([roomReplySchema.extend(QuickCaptureSchema.pick({ title: true }).shape), QuickCaptureSchema]),
    )
    .mutation(({ input }) =>
      'source' in input ? captureRoomReply(input, input.title) : quickCapture(input),
    ),
  correct,
  /** As the feedback under a reply calls it. */
  recordCorrection: correct,
  forgetByMessage: procedure
    .input(z.union([roomReplySchema, z.object({ assistantMessageId: z.string() })]))
    .mutation(({ input }) =>
      'source' in input ? forgetRoomSource(input) : forgetByMessage(input.assistantMessageId),
    ),
  listFacts: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => ({ facts: organizationFactsBudget(input.workspaceId) })),
  saveFact: ofFact
    .input(z.object({ value: z.string().trim().min(1) }))
    .mutation(({ input }) => saveOrganizationFact(input.workspaceId, input.factKey, input.value)),
  removeFact: ofFact.mutation(({ input }) => retireOrganizationFact(input.workspaceId, input.factKey)),
  getProfile: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => getMemoryOverview(input.workspaceId)),
});
