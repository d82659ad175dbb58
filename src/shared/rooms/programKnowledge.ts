import { z } from 'zod';

export const MAX_PROGRAM_KNOWLEDGE_ITEMS = 20;
export const KNOWLEDGE_SUMMARY_MAX = 1000;
export const KNOWLEDGE_EXCERPT_MAX = 6000;

/** A card of a room, an answer in its chat, or a document that it made. */
export const roomSourceRefSchema = z.object({
  kind: z.enum(['record', 'response', 'artifact']),
  id: z.string().min(1),
});
export type RoomSourceRef = z.infer<typeof roomSourceRefSchema>;

export const savedSourceSchema = roomSourceRefSchema.extend({
  title: z.string(),
  excerpt: z.string().max(KNOWLEDGE_EXCERPT_MAX),
  at: z.string(),
});
export type SavedSource = z.infer<typeof savedSourceSchema>;

/** What the owner kept of a room's work: a summary in their words, with an excerpt of its source. */
export const programKnowledgeSchema = z.object({
  /** The source's kind, ":" and its id. */
  id: z.string(),
  summary: z.string(),
  revision: z.int().min(1),
  source: savedSourceSchema,
  savedAt: z.string(),
  updatedAt: z.string(),
  documentId: z.string().optional(),
  sourceId: z.string().optional(),
  originProgramId: z.string().optional(),
  scopeKey: z.string().optional(),
  usage: z.string().optional(),
  authority: z.literal('user_confirmed').optional(),
  /** What a change of the scope must name. */
  applicabilityUpdatedAt: z.string().optional(),
  /** From one of the older stores: it has no document. */
  legacy: z.boolean().optional(),
});
export type ProgramKnowledge = z.infer<typeof programKnowledgeSchema>;

export const programKnowledgeListSchema = z.array(programKnowledgeSchema);
