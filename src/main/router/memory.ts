import { z } from 'zod';
import {
  createMemory,
  deleteMemory,
  forgetByMessage,
  getMemoryOverview,
  listMemoryItems,
  organizationFactsBudget,
  quickCapture,
  rateMemories,
  recordCorrection,
  retireOrganizationFact,
  saveOrganizationFact,
  updateMemory,
} from '#main/knowledge/index.ts';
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

const ofFact = procedure.input(z.object({ workspaceId: z.string(), factKey: z.string() }));
const correct = procedure.input(CorrectionSchema).mutation(({ input }) => recordCorrection(input));

/** What the workspace remembers, and what the owner says of it. */
export const memoryRouter = router({
  list: procedure
    .input(z.object({ workspaceId: z.string(), type: memoryTypeEnum.optional() }))
    .query(({ input }) => listMemoryItems(input.workspaceId, input.type)),
  create: procedure.input(MemoryCreateSchema).mutation(({ input }) => createMemory(input)),
  update: procedure.input(MemoryUpdateSchema).mutation(({ input }) => updateMemory(input)),
  delete: procedure.input(MemoryRefSchema).mutation(({ input }) => {
    deleteMemory(input);
    return { success: true };
  }),
  rate: procedure.input(MemoryRatingSchema).mutation(({ input }) => {
    rateMemories(input);
    return { success: true };
  }),
  quickCapture: procedure.input(QuickCaptureSchema).mutation(({ input }) => quickCapture(input)),
  correct,
  /** As the feedback under a reply calls it. */
  recordCorrection: correct,
  forgetByMessage: procedure
    .input(z.object({ assistantMessageId: z.string() }))
    .mutation(({ input }) => forgetByMessage(input.assistantMessageId)),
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
