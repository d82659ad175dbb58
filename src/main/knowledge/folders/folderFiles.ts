import { createHash } from 'node:crypto';
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { getAppConfig } from '#main/config/index.ts';
import { timestamp } from '#main/db/index.ts';
import { extractText, MAX_IMPORT_BYTES } from '#main/files/index.ts';
import { refusal } from '#main/lib/index.ts';
import { decodeText } from '#shared/decodeText.ts';
import { isRecord } from '#shared/isRecord.ts';
import { FOLDER_FILE_ENDINGS, KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { NO_TEXT_IN_FILE } from '../docs/bringIn.ts';

const PLAIN_EXTENSIONS = new Set(['md', 'txt']);
const TABLE_EXTENSIONS = new Set(['csv', 'tsv', 'xlsx']);
const IMPORTABLE_EXTENSIONS: ReadonlySet<string> = new Set(FOLDER_FILE_ENDINGS);
const SKIPPED_FOLDERS = new Set([
  'node_modules',
  '__pycache__',
  '__MACOSX',
  '$RECYCLE.BIN',
  'System Volume Information',
]);
/** What an office program writes beside a document while it is open. */
const LOCK_FILE = /^~\$/;
const MB = 1024 * 1024;
const MAX_PLAIN_BYTES = 5 * MB;
const READ_ATTEMPTS = 3;

export interface ImportCandidate {
  absolutePath: string;
  /** From the root, with forward slashes. */
  relativePath: string;
  /** In lower case, without the dot. */
  ext: string;
  title: string;
  folder: string;
}

export interface FolderListing {
  candidates: ImportCandidate[];
  /** Directories that could not be listed, as the start of their files' relative paths: "" is the root. */
  unlisted: string[];
}

/** The title and the knowledge folder that a file's place gives its document. */
export function namesOf(relativePath: string): { title: string; folder: string } {
  const { dir, name } = path.posix.parse(relativePath);
  // Among the guidelines, whatever a file says would be a rule for every agent.
  const folder = dir === KNOWLEDGE_FOLDERS.guidelines ? `${dir} (files)` : dir;
  return { title: name, folder: folder || KNOWLEDGE_FOLDERS.general };
}

/** The files that can be imported, depth first. Links are not followed, so nothing outside the root is met. */
export async function walk(rootPath: string, signal: AbortSignal): Promise<FolderListing> {
  const listing: FolderListing = { candidates: [], unlisted: [] };
  // It may lie in a home folder, and holds the other workspaces' files and what the browser has downloaded.
  const ownFolder = await realpath(getAppConfig().userDataDir).catch(() => undefined);
  const visit = async (directory: string, prefix: string): Promise<void> => {
    signal.throwIfAborted();
    const entries = await readdir(directory, { withFileTypes: true }).catch(() => undefined);
    if (!entries) listing.unlisted.push(prefix);
    for (const entry of entries ?? []) {
      const { name } = entry;
      if (name.startsWith('.')) continue;
      const [absolutePath, relativePath] = [path.join(directory, name), prefix + name];
      const ext = path.extname(name).slice(1).toLowerCase();
      if (entry.isDirectory()) {
        if (!SKIPPED_FOLDERS.has(name) && absolutePath !== ownFolder)
          await visit(absolutePath, `${relativePath}/`);
      } else if (entry.isFile() && IMPORTABLE_EXTENSIONS.has(ext) && !LOCK_FILE.test(name)) {
        listing.candidates.push({ absolutePath, relativePath, ext, ...namesOf(relativePath) });
      }
    }
  };
  // From the real root, so that a file whose path has any link in it can be told later.
  await visit(await realpath(rootPath).catch(() => rootPath), '');
  return listing;
}

export interface FolderFile {
  /** Of the bytes: a modification time survives some changes, and changes without any. */
  fileHash: string;
  fileMtime: string;
  /** Only on demand, since it takes long for Word and PDF. */
  readText: () => Promise<string>;
}

export async function readFolderImportFile({ absolutePath, ext }: ImportCandidate): Promise<FolderFile> {
  const [realPath, status] = await Promise.all([realpath(absolutePath), stat(absolutePath)]);
  // A long sync leaves time for that after the walk.
  if (realPath !== absolutePath || !status.isFile())
    throw refusal('This file has become a link, and links are not followed.');
  const isPlain = PLAIN_EXTENSIONS.has(ext);
  const maxBytes = isPlain ? MAX_PLAIN_BYTES : MAX_IMPORT_BYTES;
  if (status.size > maxBytes)
    throw refusal(`This file is larger than ${maxBytes / MB} MB: split it into smaller files.`);

  const bytes = await readBytes(absolutePath);
  const hash = createHash('sha256');
  for (let at = 0; at < bytes.length; at += MB) {
    if (at > 0) await nextTurn();
    hash.update(bytes.subarray(at, at + MB));
  }
  return {
    fileHash: hash.digest('hex'),
    fileMtime: timestamp(status.mtime),
    async readText() {
      if (isPlain) return decodeText(bytes);
      const content = TABLE_EXTENSIONS.has(ext)
        ? await (await import('./tableText.ts')).tableText(absolutePath, ext, bytes)
        : (await extractText(absolutePath, ext)).content;
      if (content.trim() === '') throw refusal(NO_TEXT_IN_FILE);
      return content;
    },
  };
}

/** Folders that a cloud service fills on demand interrupt the first read of a file. */
async function readBytes(file: string): Promise<Buffer> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await readFile(file);
    } catch (error) {
      if (attempt === READ_ATTEMPTS || !isRecord(error) || error.code !== 'EINTR') throw error;
    }
  }
}
