export { isBlockNoteArtifact, normalizeArtifactContent, prepareArtifactContent } from './artifactContent.ts';
export { extractText } from './extractText.ts';
export { BINARY_FORMATS, type Extraction, type FileFormat, TEXT_EXTENSIONS } from './formats.ts';
export { MAX_IMPORT_BYTES, MAX_TEXT_LENGTH } from './limits.ts';
export { createTextArtifact, importFileAsArtifact, importProvidedSource } from './newDocuments.ts';
export { readXlsxRows } from './readXlsxRows.ts';
export { UnreadableFileError } from './runFileJob.ts';
export {
  assertImportableFile,
  cleanupOrphanedTempFiles,
  copyFileToStorage,
  copyFileToTempStorage,
  deleteStoredFile,
  getFilesDir,
  promoteTempFile,
} from './storage.ts';
export { exportBlockNoteToDocx, exportMarkdownToDocx } from './word/exportDocx.ts';
export { patchDocx } from './word/patchDocx.ts';
export { parseOps } from './word/replaceOps.ts';
