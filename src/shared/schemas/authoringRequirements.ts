import { z } from 'zod';

const CadenceSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('manual') }),
  z.object({
    kind: z.literal('schedule'),
    cron: z.string(),
    timezone: z.string(),
    humanLabel: z.string(),
  }),
  z.object({ kind: z.literal('skipped') }),
]);

const SourceSchema = z.object({
  id: z.string(),
  label: z.string(),
  kind: z.enum(['web_source', 'mcp_tool', 'user_input']),
  toolName: z.string().optional(),
  connectionId: z.string().optional(),
  url: z.string().optional(),
  selectedByUser: z.boolean().default(false),
});

const EntityFieldSchema = z.object({
  name: z.string(),
  type: z.string(),
  /** Read from the record, worked out by the run, or the same for every record. */
  source: z.enum(['extracted', 'derived', 'static']).default('extracted'),
  required: z.boolean().default(false),
  examples: z.array(z.union([z.string(), z.number(), z.boolean()])).optional(),
});

/** The kind of record that the work handles. */
const EntitySchema = z.object({
  type: z.string(),
  pluralLabel: z.string().optional(),
  collectionName: z.string().optional(),
  /** The memory across runs of what was handled; under another name everything counts as new again. */
  dedupStream: z.string().optional(),
  /** When a record counts as handled, such as `published_only`. */
  dedupUnit: z.string().optional(),
  identityHint: z.string().optional(),
  /** The fields whose new value brings a handled record back. */
  changesIn: z.array(z.string()).optional(),
  /** The name of a registered record schema. */
  schemaRef: z.string().optional(),
  fieldShape: z.array(EntityFieldSchema).optional(),
});

const description = z.string().optional();
const WindowSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('lookback_days'), days: z.int().positive(), description }),
  z.object({ kind: z.literal('since_last_run'), description }),
  z.object({ kind: z.literal('none'), description }),
]);

const OutputSchema = z.object({
  shape: z.enum(['artifact', 'email', 'slack_message', 'file', 'records', 'none']),
  destination: z.object({
    kind: z.enum(['workspace', 'slack', 'email', 'feed', 'pack_records', 'none']),
    target: z.string().optional(),
    /** Of published records. */
    packId: z.string().optional(),
    recordType: z.string().optional(),
  }),
});

const InputSchema = z.object({
  id: z.string(),
  name: z.string(),
  type: z.enum(['text', 'number', 'boolean', 'select', 'date']),
  label: z.string(),
  required: z.boolean(),
  sampleValue: z.unknown().optional(),
  defaultValue: z.unknown().optional(),
  options: z.array(z.string()).optional(),
});

/** What the compiler works from. The planner is shown this schema as JSON Schema: no transforms in it. */
export const AuthoringRequirementsSchema = z.object({
  cadence: CadenceSchema,
  sources: z.array(SourceSchema).default([]),
  entity: EntitySchema.optional(),
  /** How far back a run looks. */
  window: WindowSchema.optional(),
  output: OutputSchema,
  inputs: z.array(InputSchema).default([]),
  constraints: z.array(z.string()).default([]),
  examples: z.array(z.string()).default([]),
});
export type AuthoringRequirements = z.infer<typeof AuthoringRequirementsSchema>;
