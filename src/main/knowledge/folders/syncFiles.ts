import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeDocs, timestamp } from '#main/db/index.ts';
import { markOutsideText, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { convertText } from '../docs/convertText.ts';
import { isSameContent } from '../docs/storedContent.ts';
import {
  type DocColumns,
  getKnowledgeDoc,
  insertDocRow,
  isEditedSinceSync,
  type KnowledgeDoc,
  setDocColumns,
  timeAfter,
  timesWithoutEdit,
} from '../docs/docStore.ts';
import {
  type FolderFile,
  type FolderListing,
  type ImportCandidate,
  namesOf,
  readFolderImportFile,
  walk,
} from './folderFiles.ts';
import { findExistingDoc, findLinkedDoc, getVault, noteUnreadFiles, type Vault } from './vaults.ts';

const log = createLogger('vaults');

const UNREACHABLE =
  'The folder cannot be read, or has no notes left. Check that its disk is plugged in, or disconnect it if it is gone for good. Its notes stay as they were.';
const UNREADABLE_FILE = 'This file cannot be opened: check that it is still there and that you may read it.';

export interface VaultSyncResult {
  vaultId: string;
  imported: number;
  /** Changed, renamed, moved, or back after it was gone. */
  updated: number;
  /** Unchanged, or edited in Tavrin. */
  skipped: number;
  /** Switched off because their files are gone. */
  missing: number;
  /** One for each file that could not be read. */
  errors: string[];
  /** Of every file that was read. */
  docIds: string[];
}

interface Sync {
  vault: Vault;
  /** The documents whose files are gone, by the hash of those files: a new file with it is the same file. */
  orphans: Map<string | null, string[]>;
  /** Fails when the sync may write no more. */
  assertRunning: () => void;
}

/** Brings a vault's documents in line with its files. It deletes nothing, and overwrites no edit of the owner. */
export async function syncFiles(
  vault: Vault,
  signal: AbortSignal,
  report: (progress: { total: number; processed: number; currentFile?: string }) => void,
): Promise<VaultSyncResult> {
  const assertRunning = () => {
    signal.throwIfAborted();
    if (!getVault(vault.id))
      throw new ServiceError('NOT_FOUND', 'The folder was disconnected while it was being read.');
  };
  const listing = await walk(vault.rootPath, signal);
  assertRunning();
  const sync: Sync = { vault, assertRunning, orphans: await findOrphans(vault, listing) };
  const result: VaultSyncResult = {
    vaultId: vault.id,
    imported: 0,
    updated: 0,
    skipped: 0,
    missing: 0,
    errors: [],
    docIds: [],
  };

  const unread: string[] = [];
  const total = listing.candidates.length;
  for (const [processed, candidate] of listing.candidates.entries()) {
    const currentFile = candidate.relativePath;
    report({ total, processed, currentFile });
    try {
      const { outcome, docId } = await syncFile(sync, candidate);
      result[outcome]++;
      result.docIds.push(docId);
    } catch (err) {
      assertRunning();
      // A full disk is no fault of one file, and would fail all others too.
      if (!(err instanceof ServiceError) && !isFileError(err)) throw err;
      log.debug({ err, vaultId: vault.id }, 'A file of a connected folder could not be read');
      unread.push(currentFile);
      result.errors.push(`${currentFile}: ${err instanceof ServiceError ? err.message : UNREADABLE_FILE}`);
    }
  }
  for (const id of [...sync.orphans.values()].flat()) {
    await nextTurn();
    assertRunning();
    if (markMissing(id)) result.missing++;
  }
  noteUnreadFiles(vault, unread);
  report({ total, processed: total });
  return result;
}

const isFileError = (error: unknown): boolean => error instanceof Error && 'syscall' in error;

async function findOrphans(vault: Vault, { candidates, unlisted }: FolderListing): Promise<Sync['orphans']> {
  const { workspaceId, sourceVaultId, sourcePath } = knowledgeDocs;
  const known = getDb()
    .select({ sourcePath })
    .from(knowledgeDocs)
    .where(and(eq(workspaceId, vault.workspaceId), eq(sourceVaultId, vault.id)))
    .all();
  // A disk that is not plugged in may leave an empty folder in its place.
  if (unlisted.includes('') || (candidates.length === 0 && known.length > 0)) {
    throw new ServiceError('PRECONDITION_FAILED', UNREACHABLE);
  }
  const present = new Set(candidates.map(({ relativePath }) => relativePath));
  const orphans: Sync['orphans'] = new Map();
  for (const { sourcePath: path } of known) {
    if (path === null || present.has(path) || unlisted.some((prefix) => path.startsWith(prefix))) continue;
    await nextTurn();
    const doc = getVault(vault.id) && findLinkedDoc(vault, path);
    if (doc) orphans.set(doc.fileHash, [...(orphans.get(doc.fileHash) ?? []), doc.id]);
  }
  return orphans;
}

async function syncFile(sync: Sync, candidate: ImportCandidate) {
  const { vault, orphans, assertRunning } = sync;
  const { relativePath, title, folder } = candidate;
  const file = await readFolderImportFile(candidate);
  const { fileHash, fileMtime } = file;
  assertRunning();
  const found = await withoutVainEdit(
    findExistingDoc(vault, relativePath, fileHash) ?? getKnowledgeDoc(orphans.get(fileHash)?.shift() ?? ''),
  );
  if (found && (found.fileHash === fileHash || isEditedSinceSync(found)))
    return keepText(found, candidate, file);

  const text = await file.readText();
  const fromFile = { ...(await convertText(text)), contentOriginal: text, fileHash, fileMtime };
  assertRunning();
  // The owner may have edited or deleted it meanwhile.
  const doc = found && getKnowledgeDoc(found.id);
  if (doc && isEditedSinceSync(doc)) return keepText(doc, candidate, file);
  if (doc) {
    const now = timeAfter(doc.updatedAt);
    markOutsideText(vault.workspaceId, { type: 'context_file', id: doc.id });
    setDocColumns(doc.id, {
      ...comeback(doc),
      ...fromFile,
      contentMigrationError: null,
      updatedAt: now,
      lastSyncedAt: now,
    });
    return { outcome: 'updated', docId: doc.id } as const;
  }
  const now = timestamp();
  const link = { workspaceId: vault.workspaceId, sourceVaultId: vault.id, sourcePath: relativePath };
  const { id } = insertDocRow({ ...link, ...fromFile, title, folder, lastSyncedAt: now }, now);
  markOutsideText(vault.workspaceId, { type: 'context_file', id });
  return { outcome: 'imported', docId: id } as const;
}

/** A letter that was typed and taken back is no edit, and the note goes on following its file. */
async function withoutVainEdit(doc: KnowledgeDoc | undefined): Promise<KnowledgeDoc | undefined> {
  if (!doc || !isEditedSinceSync(doc)) return doc;
  if (!isSameContent(doc, await convertText(doc.contentOriginal ?? ''))) return doc;
  setDocColumns(doc.id, { lastSyncedAt: doc.updatedAt });
  return { ...doc, lastSyncedAt: doc.updatedAt };
}

/** The document follows its file to a new place, and keeps a title or a folder that the owner gave it. */
function keepText(doc: KnowledgeDoc, candidate: ImportCandidate, { fileMtime }: FolderFile) {
  if (doc.sourcePath === candidate.relativePath && !isMissing(doc))
    return { outcome: 'skipped', docId: doc.id } as const;
  const old = namesOf(doc.sourcePath ?? '');
  setDocColumns(doc.id, {
    ...comeback(doc),
    ...timesWithoutEdit(doc),
    ...(doc.title === old.title && { title: candidate.title }),
    ...(doc.folder === old.folder && { folder: candidate.folder }),
    sourcePath: candidate.relativePath,
    fileMtime,
  });
  return { outcome: 'updated', docId: doc.id } as const;
}

/** A file that is gone has no time. Its document keeps its activation mode, which tells it from a paused one. */
const isMissing = (doc: KnowledgeDoc): boolean => doc.fileMtime === null;

const comeback = (doc: KnowledgeDoc): DocColumns =>
  isMissing(doc) ? { active: doc.activationMode !== 'never' } : {};

/** Agents stop reading a note that was deleted, unless the owner has made it their own by editing it. */
function markMissing(id: string): boolean {
  const doc = getKnowledgeDoc(id);
  if (!doc || isMissing(doc) || isEditedSinceSync(doc)) return false;
  setDocColumns(id, { active: false, fileMtime: null, ...timesWithoutEdit(doc) });
  return true;
}
