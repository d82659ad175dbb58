/** A statement in a document or a spreadsheet that keeps its source with it. */
import { z } from 'zod';

export const ContainerTypeSchema = z.enum(['artifact', 'spreadsheet', 'table']);
export type ContainerType = z.infer<typeof ContainerTypeSchema>;

/** The type of a claim whose value comes from a query. Every other type is a text. */
export const COMPUTED_VALUE = 'computed_value';

export const SourceRefSchema = z.looseObject({ kind: z.string(), id: z.string(), label: z.string() });
export type SourceRef = z.infer<typeof SourceRefSchema>;

/** A passage that supports a claim, and where it was found. */
export const ClaimEvidenceSchema = z.looseObject({
  quote: z.string().optional(),
  source: z.string().optional(),
});

export const ValueFormatSchema = z.object({
  /** "currency", "percent" or "number"; any other shows the value as plain text. */
  kind: z.string(),
  currency: z.string().optional(),
  /** Most fraction digits. */
  precision: z.int().min(0).max(20).optional(),
  /** Of a table, those that it is for. */
  columns: z.array(z.string()).optional(),
});

export const ComputedValuePayloadSchema = z.object({
  /** "duckdb" (a dataset), "postgres" or "sqlite" (a connection). */
  sourceType: z.string(),
  sourceId: z.string(),
  querySql: z.string().optional(),
  /** For a dataset, in place of a statement. */
  queryStructured: z
    .object({
      select: z.array(z.string()).optional(),
      where: z.string().optional(),
      orderBy: z.string().optional(),
    })
    .optional(),
  comparison: z.object({ window: z.string().optional(), higherIsBetter: z.boolean().optional() }).optional(),
  comparisonSql: z.string().optional(),
  format: ValueFormatSchema.optional(),
  // The rest is what the last successful run found.
  lastValue: z.unknown().optional(),
  priorValue: z.unknown().optional(),
  lastRowCount: z.number().optional(),
  truncated: z.boolean().optional(),
  lastRefreshedAt: z.string().optional(),
  sourceFingerprint: z.string().optional(),
});
export type ComputedValuePayload = z.infer<typeof ComputedValuePayloadSchema>;

export const SourcedClaimSpecSchema = z.object({
  containerType: ContainerTypeSchema,
  containerId: z.string(),
  /** Where the claim sits in its container, in the container's own terms. */
  anchor: z.record(z.string(), z.unknown()),
  claimType: z.string(),
  renderKind: z.string(),
  textSnapshot: z.string(),
  status: z.string().optional(),
  sourceRefs: z.array(SourceRefSchema),
  evidence: z.array(ClaimEvidenceSchema),
  reasoningSummary: z.string().optional(),
  generatedByRunId: z.string().optional(),
  generatedByToolCallId: z.string().optional(),
  computedValuePayload: ComputedValuePayloadSchema.optional(),
});
export type SourcedClaimSpec = z.infer<typeof SourcedClaimSpecSchema>;

export const SourcedClaimRecordSchema = SourcedClaimSpecSchema.extend({
  id: z.string(),
  workspaceId: z.string(),
  /** "inferred", "verified", "error", "stale" (found on reading, never stored), or what a text was given. */
  status: z.string(),
  lastVerifiedAt: z.string().nullable(),
  lastError: z.string().nullable(),
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type SourcedClaimRecord = z.infer<typeof SourcedClaimRecordSchema>;

export type ClaimPreview =
  | { ok: false; error: string }
  | {
      ok: true;
      rows?: Record<string, unknown>[];
      rowCount?: number;
      truncated?: boolean;
      value?: unknown;
      priorValue?: unknown;
    };
