/** Between the owner's own folders and the workspace: files that are picked or dropped, and files to be shown. */
import { extname, isAbsolute, parse } from 'node:path';
import { desktop } from '#main/contracts/desktop.ts';
import {
  assertImportableFile,
  extractText,
  BINARY_FORMATS,
  getExportsDir,
  getFilesDir,
  importFileAsArtifact,
  resolveSafeFilePath,
} from '#main/files/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { unsupportedFile } from '#shared/documents/importFormats.ts';
import type { UploadResult } from '#shared/documents/index.ts';
import { stageDocxUpload } from './wordDocuments.ts';

const log = createLogger('documents');

const NOT_READABLE =
  'This file could not be copied: check that it is still there and that the disk has room.';

interface Upload {
  name: string;
  sourcePath: string;
}

export async function pickAndUpload(workspaceId: string): Promise<UploadResult> {
  const extensions = Object.keys(BINARY_FORMATS).map((extension) => extension.slice(1));
  const paths = await desktop.pickFiles({
    title: 'Import files',
    filters: [{ name: 'PDF, Word, Excel, PowerPoint, HTML', extensions }],
    multiple: true,
  });
  const uploads = paths.map((sourcePath) => ({ name: parse(sourcePath).name, sourcePath }));
  return { ...(await uploadFiles(workspaceId, uploads)), canceled: paths.length === 0 };
}

/** A workbook of the owner's choice as spreadsheet content. Nothing is stored. */
export async function importExcel() {
  const [path] = await desktop.pickFiles({
    title: 'Import Excel file',
    filters: [{ name: 'Excel', extensions: ['xlsx'] }],
    multiple: false,
  });
  if (!path) return { canceled: true as const };
  assertImportableFile(path);
  const { content, leftOut = [] } = await extractText(path, 'xlsx');
  return { canceled: false as const, content, leftOut, fileName: parse(path).name };
}

/** One file that fails does not hold up the others. Word files wait for the owner's choice. */
export async function uploadFiles(workspaceId: string, uploads: Upload[]): Promise<UploadResult> {
  const result: UploadResult = { canceled: false, files: [], failures: [], pendingDocx: [] };
  for (const { name, sourcePath } of uploads) {
    try {
      const fileFormat = formatOf(sourcePath);
      if (fileFormat === 'docx') {
        result.pendingDocx.push(await stageDocxUpload(workspaceId, name, sourcePath));
        continue;
      }
      const { id, unreadable } = await importFileAsArtifact({ workspaceId, name, sourcePath, fileFormat });
      result.files.push({ id, name });
      if (unreadable) result.failures.push({ name, reason: `Imported without its text. ${unreadable}` });
    } catch (err) {
      log.warn({ err }, 'A file was not imported');
      result.failures.push({ name, reason: err instanceof ServiceError ? err.message : NOT_READABLE });
    }
  }
  return result;
}

/** By the file's own name, so that no other kind of file can be brought in as one of these. */
function formatOf(sourcePath: string) {
  if (!isAbsolute(sourcePath)) {
    throw new ServiceError('BAD_REQUEST', 'Save this file to a folder first, then import it from there.');
  }
  const extension = extname(sourcePath).toLowerCase();
  const format = BINARY_FORMATS[extension];
  if (format) return format;
  throw new ServiceError('BAD_REQUEST', unsupportedFile(extension));
}

/** The path may come from a model's answer, so only stored files and exports are shown. */
export async function revealInFinder(filePath: string): Promise<void> {
  for (const folder of [getFilesDir(), getExportsDir()]) {
    const file = resolveSafeFilePath(filePath, folder);
    if (file.ok) return desktop.showItemInFolder(file.realFilePath);
  }
  throw new ServiceError('NOT_FOUND', 'This is not a file that Tavrin keeps or has exported.');
}
