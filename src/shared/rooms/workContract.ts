import { z } from 'zod';

/** The key of a room's Gmail source when its work contract names none. */
export const DEFAULT_EMAIL_SOURCE_KEY = 'primary-inbox';

/** What the owner may do with the items that a room has reviewed. */
export const programWorkActionSchema = z.enum([
  'review_output',
  'provide_input',
  'send_source_reply',
  'mark_source_read',
  'defer',
  'save_knowledge',
]);
export type ProgramWorkAction = z.infer<typeof programWorkActionSchema>;

const text = (max: number) => z.string().trim().min(1).max(max);
const matching = (pattern: RegExp) => z.string().trim().regex(pattern);
const count = (max: number) => z.int().min(1).max(max);
const areDistinct = (values: readonly string[]) => new Set(values).size === values.length;

const dispositionSchema = z.object({
  key: matching(/^[a-z][a-z0-9_]{0,39}$/),
  label: text(80),
  bucket: z.enum(['needs_user', 'cleared']),
  /** Absent: an action when it needs the owner, else a clearance. */
  projection: z.enum(['action', 'briefing', 'clearance']).optional(),
});
export type ProgramDisposition = z.infer<typeof dispositionSchema>;

/** Tools are named without their connection's prefix. */
const sourceAdapterSchema = z.object({
  integrationId: text(100),
  searchTool: text(100),
  /** The input of the search tool that carries the item limit. */
  limitInputKey: matching(/^[A-Za-z][A-Za-z0-9_]{0,79}$/),
  pageSizeMax: count(1000).optional(),
  /** Each opens one item in full; a review's coverage is measured against them. */
  readTools: z.array(text(100)).max(10).optional(),
  /** What the built-in scan itself calls for an item's latest message. */
  threadReadTool: text(100).optional(),
  bodyExcerptChars: count(10_000).optional(),
});

/** How a program goes through a source item by item, and into which classes it sorts them. */
export const programWorkContractSchema = z.object({
  version: z.literal(1),
  unit: z.object({ singular: text(40), plural: text(40) }),
  sourceKey: matching(/^[a-z][a-z0-9-]{0,39}$/),
  sourceLabel: text(80).optional(),
  sourceAdapter: sourceAdapterSchema.optional(),
  /** Of the records that the program's recurring workflows publish. */
  feedRecordType: text(100).optional(),
  firstTask: z.object({ title: text(120), prompt: text(4000), maxItems: count(100) }),
  scanOptions: z
    .object({
      incrementalMaxItems: count(1000),
      fullMaxItems: count(1000),
      incrementalPrompt: text(4000),
      fullPrompt: text(4000),
    })
    .optional(),
  dispositions: z
    .array(dispositionSchema)
    .min(2)
    .max(30)
    .refine((all) => areDistinct(all.map(({ key }) => key)), 'Disposition keys must be unique'),
  capabilities: z.array(programWorkActionSchema).max(10).refine(areDistinct, 'Capabilities must be unique'),
});
export type ProgramWorkContract = z.infer<typeof programWorkContractSchema>;
