/** What the stages of a proposal hand to each other, through the rows of its run. */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, runSteps } from '#main/db/index.ts';
import { exportMarkdownToDocx } from '#main/files/index.ts';
import { SEGMENT_KINDS } from '../sources/segments.ts';

const texts = z.array(z.string());

/**
 * Names one segment of a source by the segment's own kind and value, so a citation holds only
 * while those stay as they were.
 */
const LocatorSchema = z.object({ sourceId: z.string(), kind: z.enum(SEGMENT_KINDS), value: z.string() });
export type Locator = z.infer<typeof LocatorSchema>;

/**
 * Written by prepare_sources and again by prepare_requirements; the later stages read the second
 * one. A new field that isn't optional makes stored rows without it fail to parse, and their runs
 * can't go on.
 */
const ProposalEvidenceSchema = z.object({
  sourceId: z.string(),
  sourceUrl: z.string().nullable(),
  sourceHash: z.string(),
  evidenceHash: z.string(),
  complete: z.boolean(),
  limitations: texts,
  sourceText: z.string(),
  requirements: z.array(
    z.object({
      id: z.string(),
      text: z.string(),
      mandatory: z.boolean(),
      locator: LocatorSchema,
      responseStatus: z.literal('planned'),
    }),
  ),
  outline: z.array(z.object({ heading: z.string(), purpose: z.string() })),
  deadlines: texts,
  /** What the owner has to supply or to look up. */
  gaps: texts,
  companyMaterial: z.string(),
  template: z.string(),
  knowledgeSnapshotHash: z.string().optional(),
  knowledgeReceipt: z.object({ status: z.string(), sourceIds: texts }).optional(),
  knowledgeSourceRefs: texts,
});
export type ProposalEvidence = z.infer<typeof ProposalEvidenceSchema>;

/**
 * The two hashes say which text this is and which evidence it was written from. A review carries
 * the same pair, so the two can be matched later.
 */
const ProposalDraftSchema = z.object({
  sections: z.array(z.object({ heading: z.string(), markdown: z.string() })),
  content: z.string(),
  draftHash: z.string(),
  evidenceHash: z.string(),
  citations: z.array(z.object({ requirementId: z.string(), locator: LocatorSchema })),
  knowledgeSourceRefs: texts,
});
export type ProposalDraft = z.infer<typeof ProposalDraftSchema>;

/**
 * A verdict of "pass" lets the repair stage hand the draft on untouched. Issues can outlive the
 * repair: the blocking ones end up as open points for the owner.
 */
const ProposalReviewSchema = z.object({
  draftHash: z.string(),
  evidenceHash: z.string(),
  issues: z.array(
    z.object({
      id: z.string(),
      severity: z.enum(['blocking', 'advisory']),
      requirementId: z.string().optional(),
      message: z.string(),
    }),
  ),
  verdict: z.enum(['pass', 'repair']),
});
export type ProposalReview = z.infer<typeof ProposalReviewSchema>;

const ProposalPackageSchema = z.object({
  title: z.string(),
  markdown: z.string(),
  /** What the owner must know before using it. */
  notes: texts,
});
export type ProposalPackage = z.infer<typeof ProposalPackageSchema>;

/**
 * A stage fills in its own part and the line of content, so the four parts are optional and
 * content is not. Whoever needs a part must check that it is there.
 */
const ProposalStageResultSchema = z
  .object({
    evidence: ProposalEvidenceSchema,
    draft: ProposalDraftSchema,
    review: ProposalReviewSchema,
    package: ProposalPackageSchema,
    /** One line on the stage, for whoever looks at the run. */
    content: z.string(),
  })
  .partial({ evidence: true, draft: true, review: true, package: true });
export type ProposalStageResult = z.infer<typeof ProposalStageResultSchema>;

/** The keys are stages. */
export function loadOutputs(runId: string): Map<string, ProposalStageResult> {
  // Steps that failed or are still running are left out, so a later stage can't build on their
  // output.
  const rows = getDb()
    .select({ stageId: runSteps.planStepId, output: runSteps.output })
    .from(runSteps)
    .where(and(eq(runSteps.runId, runId), eq(runSteps.status, 'completed')))
    .all();
  const outputs = new Map<string, ProposalStageResult>();
  for (const { stageId, output } of rows) {
    // A row that doesn't fit the schema is skipped without an error here. The stage that needs it
    // then finds nothing and stops with a message to start a new draft.
    const { data } = ProposalStageResultSchema.safeParse(output);
    if (stageId && data) outputs.set(stageId, data);
  }
  return outputs;
}

/**
 * Null until the package stage has completed, and also when its stored output no longer fits the
 * schema.
 */
export const proposalPackageOf = (runId: string): ProposalPackage | null =>
  loadOutputs(runId).get('package')?.package ?? null;

/** Made anew when it is needed, so that no run keeps a file. */
export const proposalDocx = ({ markdown, title }: Pick<ProposalPackage, 'markdown' | 'title'>) =>
  exportMarkdownToDocx(markdown, title, { proposalLayout: true });
