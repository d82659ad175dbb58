/** A copy of a document that is fitted to requirements: its checks, and the changes proposed for them. */
import { z } from 'zod';

export const TailorCheckSchema = z.object({
  id: z.string(),
  label: z.string(),
  text: z.string(),
  sourceRef: z.string().optional(),
  /** A heading of the document, or the name of a section to add. */
  targetSection: z.string().optional(),
  blocking: z.boolean(),
  /** Of the base as it was. */
  coverage: z.enum(['passing', 'partial', 'failing']),
  /** A rule of format or length, which the owner verifies by hand. */
  autoCheckable: z.boolean(),
  status: z.enum(['pending', 'proposed', 'open', 'passed', 'auto', 'presumed', 'dismissed']),
  regenCount: z.number().int().default(0),
});
export type TailorCheck = z.infer<typeof TailorCheckSchema>;
export type AnalysedCheck = Omit<TailorCheck, 'status' | 'regenCount'>;

export const needsChange = ({ status }: TailorCheck): boolean =>
  status === 'pending' || status === 'proposed' || status === 'open';

export const TailorProvenanceSchema = z.object({
  baseArtifactId: z.string(),
  requirementsSources: z.array(z.object({ kind: z.string(), label: z.string() })),
  checks: z.array(TailorCheckSchema),
  rfpRecord: z.object({ opportunityId: z.string() }).optional(),
  createdAt: z.string(),
});
export type TailorProvenance = z.infer<typeof TailorProvenanceSchema>;

export const TailorChangeSchema = z.object({
  checkId: z.string(),
  /** Further checks that this change meets. */
  checkIds: z.array(z.string()).optional(),
  summary: z.string(),
  /** "review" when it asserts what none of the owner's own material says. */
  verification: z.enum(['verified', 'review']),
  operations: z.array(z.looseObject({ op: z.string() })),
});
export type TailorChange = z.infer<typeof TailorChangeSchema>;

export const TailorStreamInputSchema = z.object({
  artifactId: z.string(),
  /** Without them, every check that needs a change. */
  checkIds: z.array(z.string()).optional(),
  /** What the owner has just turned down. */
  rejected: z.string().optional(),
});
export type TailorStreamInput = z.infer<typeof TailorStreamInputSchema>;

export type TailorStreamEvent =
  | { type: 'change-ready'; change: TailorChange }
  | { type: 'done'; failed: number };
