/** A document of the workspace, and the rules that everybody who writes one follows. */
import { z } from 'zod';
import { TailorProvenanceSchema } from './tailoring.ts';

export const ArtifactTypeSchema = z.enum([
  'document',
  'report',
  'note',
  'draft',
  'folder',
  'slides',
  'spreadsheet',
  'email_draft',
  'html',
]);
export type ArtifactType = z.infer<typeof ArtifactTypeSchema>;

export const DocumentLifecycleSchema = z.enum(['spec', 'outline', 'drafting', 'review', 'final']);
export type DocumentLifecycle = z.infer<typeof DocumentLifecycleSchema>;

const NEXT_STAGES: Record<DocumentLifecycle, DocumentLifecycle[]> = {
  spec: ['outline'],
  outline: ['drafting'],
  drafting: ['review'],
  review: ['drafting', 'final'],
  final: ['review'],
};

/** Where the owner may move a document. One that was not written in stages stays without. */
export const nextLifecycleStages = (
  from: DocumentLifecycle | null | undefined,
): readonly DocumentLifecycle[] => (from ? NEXT_STAGES[from] : []);

/** The writing brief. */
export const DocumentSpecSchema = z.object({
  audience: z.string(),
  tone: z.string(),
  estimatedLength: z.string(),
  purpose: z.string().optional(),
  sources: z.array(z.string()).default([]),
  /** Guidelines, memories and files that the owner keeps from the writer. */
  excludedContextIds: z.array(z.string()).optional(),
});
export type DocumentSpec = z.infer<typeof DocumentSpecSchema>;

export const OutlineSectionSchema = z.object({
  id: z.string(),
  /** Also the text of the section's level-2 heading. */
  title: z.string(),
  description: z.string().default(''),
  keyPoints: z.array(z.string()).default([]),
  dataSources: z.array(z.string()).default([]),
  status: z.enum(['pending', 'drafted', 'approved']),
  order: z.number().int(),
});
export type OutlineSection = z.infer<typeof OutlineSectionSchema>;

export const DocumentOutlineSchema = z.object({ sections: z.array(OutlineSectionSchema) });
export type DocumentOutline = z.infer<typeof DocumentOutlineSchema>;

/** "[cite:N]" in the content names the one whose `index` is N. */
const CitationSchema = z.object({
  index: z.number(),
  metric: z.string(),
  tool: z.string(),
  query: z.string().optional(),
  result: z.unknown().optional(),
});

export const ArtifactSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  name: z.string(),
  type: ArtifactTypeSchema,
  content: z.string().default(''),
  tags: z.array(z.string()).default([]),
  /** The path of the folder that holds it, joined by "/"; null or empty at the root. */
  folder: z.string().nullish(),
  citations: z.array(CitationSchema).nullish(),
  createdAt: z.string(),
  /** The last write of any kind, except of the draft. */
  lastModified: z.string(),
  /** Compare `contentTimeOf`, never this alone. */
  contentModifiedAt: z.string().nullish(),
  /** What the owner has typed and not saved. */
  draftContent: z.string().nullish(),
  draftSavedAt: z.string().nullish(),
  fileFormat: z.enum(['pdf', 'docx', 'xlsx', 'pptx', 'html']).nullish(),
  filePath: z.string().nullish(),
  fileSize: z.number().nullish(),
  originalName: z.string().nullish(),
  docxMode: z.enum(['markdown', 'file', 'tiptap']).nullish(),
  createdBySessionId: z.string().nullish(),
  createdByRunId: z.string().nullish(),
  convertedFromArtifactId: z.string().nullish(),
  lifecycle: DocumentLifecycleSchema.nullish(),
  spec: DocumentSpecSchema.nullish(),
  outline: DocumentOutlineSchema.nullish(),
  /** Null: never verified; empty: verified without a finding. */
  warnings: z.array(z.looseObject({ kind: z.string() })).nullish(),
  tailorProvenance: TailorProvenanceSchema.nullish(),
});
export type Artifact = z.infer<typeof ArtifactSchema>;

/**
 * Whether the document is its Word file, and the stored content only the text of that. A file that came in without a
 * choice has no mode.
 */
export const isKeptAsWordFile = ({
  fileFormat,
  docxMode,
}: {
  fileFormat?: string | null | undefined;
  docxMode?: string | null | undefined;
}): boolean => fileFormat === 'docx' && (docxMode ?? 'file') === 'file';

type Times = Pick<Artifact, 'contentModifiedAt' | 'lastModified'>;

/** What a save is checked against. A document has no time of its own for it until its content first changes. */
export const contentTimeOf = (document: Times): string => document.contentModifiedAt ?? document.lastModified;

/** Later than the last one, also within a millisecond or after the clock was set back: else a stale save would pass. */
export const nextContentTime = (document: Times): string =>
  new Date(Math.max(Date.now(), Date.parse(contentTimeOf(document)) + 1 || 0)).toISOString();
