/*
 * Maps artifact types to English display labels.
 */
import type { ArtifactType } from '../schemas/artifact.ts';

/**
 * `Record` demands a label for every member of `ArtifactType`.
 */
export const TYPE_LABELS: Record<ArtifactType, string> = {
  document: 'Document',
  report: 'Report',
  note: 'Note',
  draft: 'Draft',
  email_draft: 'Email draft',
  folder: 'Folder',
  slides: 'Slides',
  spreadsheet: 'Spreadsheet',
  html: 'Web page',
};
