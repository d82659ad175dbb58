export { isBlockNoteArtifact, normalizeArtifactContent, prepareArtifactContent } from './artifactContent.ts';
export { extractText, extractWordBlocks } from './extractText.ts';
export { BINARY_FORMATS, type Extraction, type FileFormat, TEXT_EXTENSIONS } from './formats.ts';
export { MAX_IMPORT_BYTES, MAX_TEXT_LENGTH, MAX_UNPACKED_BYTES } from './limits.ts';
export {
  createTextArtifact,
  importFileAsArtifact,
  importProvidedSource,
  insertDocument,
} from './newDocuments.ts';
export { readXlsxRows, UnreadableFileError } from './runFileJob.ts';
export {
  assertImportableFile,
  cleanupOrphanedTempFiles,
  copyFileToStorage,
  copyFileToTempStorage,
  deleteStoredFile,
  getExportsDir,
  getFilesDir,
  keepFileVersion,
  promoteTempFile,
  resolveSafeFilePath,
  restoreFileVersion,
  writeFileToStorage,
} from './storage.ts';
export { exportBlockNoteToDocx, exportMarkdownToDocx } from './word/exportDocx.ts';
export { patchDocx } from './word/patchDocx.ts';
export { parseOps } from './word/replaceOps.ts';
export { readPdfPages, unpackArchive } from './runFileJob.ts';
export { readPicture } from './office/readPicture.ts';
export { sanitizeDocxText } from './office/xmlText.ts';
