import { z } from 'zod';
import { localDate } from '../localDate.ts';

export const memoryTypeEnum = z.enum(['episodic', 'long_term', 'preference', 'pattern']);
export type MemoryType = z.infer<typeof memoryTypeEnum>;

const confidence = z.number().min(0).max(1);

/**
 * The last day on which something holds, as a model gives it. One that has passed was misread or mistaken, and would
 * have the owner's word forgotten at once.
 */
export const LastDaySchema = z.iso
  .date()
  .refine((day) => day >= localDate(new Date()))
  .optional()
  .catch(undefined);

export const MemoryCreateSchema = z.object({
  workspaceId: z.string().min(1),
  type: memoryTypeEnum,
  /** Markdown, or the JSON of a block document. */
  content: z.string(),
  source: z.string(),
  category: z.string().nullish(),
  title: z.string().nullish(),
  tags: z.array(z.string()).optional(),
  confidence: confidence.optional(),
  runId: z.string().nullish(),
  sessionId: z.string().nullish(),
  sourceMessageId: z.string().nullish(),
});
export type MemoryCreate = z.infer<typeof MemoryCreateSchema>;

export const MemoryRefSchema = z.object({ workspaceId: z.string(), id: z.string() });
export type MemoryRef = z.infer<typeof MemoryRefSchema>;

export const MemoryUpdateSchema = MemoryRefSchema.extend({
  content: z.string().optional(),
  title: z.string().nullish(),
  enabled: z.boolean().optional(),
});
export type MemoryUpdate = z.infer<typeof MemoryUpdateSchema>;

/** Memories that a reply was given: ids of items, or of the graph's units with "claim:" and the like in front. */
const contextItemIds = z.array(z.string()).optional();

export const MemoryRatingSchema = z.object({
  workspaceId: z.string(),
  signal: z.enum(['positive', 'negative']),
  /** Undoes an earlier rating. */
  revert: z.boolean().optional(),
  memoryIds: contextItemIds,
});
export type MemoryRating = z.infer<typeof MemoryRatingSchema>;

const ReplySchema = z.object({
  /** Left out, it is the chat's. */
  workspaceId: z.string().optional(),
  sessionId: z.string(),
  assistantMessageId: z.string().optional(),
});
export type RepliedIn = z.infer<typeof ReplySchema>;

export const QuickCaptureSchema = ReplySchema.extend({
  userMessage: z.string(),
  assistantMessage: z.string(),
  title: z.string().trim().optional(),
});
export type QuickCapture = z.infer<typeof QuickCaptureSchema>;

export const CorrectionSchema = ReplySchema.extend({
  content: z.string().trim().min(1, 'Write what is right first.'),
  contradictedMemoryIds: contextItemIds,
});
export type Correction = z.infer<typeof CorrectionSchema>;
