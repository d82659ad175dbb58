import { z } from 'zod';

export const ObservedFieldSchema = z.object({
  name: z.string(),
  kind: z.enum(['string', 'number', 'boolean', 'object', 'array', 'null', 'unknown']),
  /** `always`: in every record. */
  presence: z.enum(['always', 'partial']),
});
export type ObservedField = z.infer<typeof ObservedFieldSchema>;

/** The shape of what a step really produced. */
export const ObservationEvidenceSchema = z.object({
  runId: z.string(),
  observedAt: z.string(),
  tool: z.string().optional(),
  schemaFingerprint: z.string(),
  recordCount: z.int().nonnegative(),
  fields: z.array(ObservedFieldSchema),
  confidence: z.enum(['empty', 'partial', 'confident']),
  /** The first records, shortened and without secrets. */
  sample: z.array(z.record(z.string(), z.unknown())).optional(),
});
export type ObservationEvidence = z.infer<typeof ObservationEvidenceSchema>;
