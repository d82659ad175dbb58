/** What the window may write of a document. Its stored file, its origin and its times are not among it. */
import { z } from 'zod';
import { ArtifactSchema } from '../schemas/artifact.ts';

const { workspaceId, type, folder, citations, lifecycle, spec, outline, warnings } = ArtifactSchema.shape;
const name = z.string().trim().min(1, 'Give it a name.');
const tags = z.array(z.string()).optional();

export const NewArtifactSchema = z.object({
  workspaceId,
  name,
  type,
  content: z.string().default(''),
  tags,
  folder,
  lifecycle,
  spec,
  outline,
});
export type NewArtifact = z.infer<typeof NewArtifactSchema>;

export const ArtifactUpdateSchema = z.object({
  id: z.string(),
  /** The `contentTimeOf` the document as it was loaded. Without it, the last write wins. */
  contentModifiedAtExpected: z.string().optional(),
  /** The content that this replaces is somebody else's, and becomes a version. */
  keepReplaced: z.boolean().optional(),
  name: name.optional(),
  content: z.string().optional(),
  tags,
  folder,
  citations,
  spec,
  outline,
  warnings,
});
export type ArtifactUpdate = z.infer<typeof ArtifactUpdateSchema>;

/** How a Word file is kept: as its text alone, as the file, or as an editable document beside the file. */
export const DocxModeSchema = z.enum(['markdown', 'file', 'tiptap']);
export type DocxMode = z.infer<typeof DocxModeSchema>;

/** A Word file that waits for the owner to choose its mode. */
export interface StagedWordFile {
  tempPath: string;
  name: string;
}

export interface UploadResult {
  canceled: boolean;
  files: { id: string; name: string }[];
  failures: { name: string; reason: string }[];
  pendingDocx: StagedWordFile[];
}
