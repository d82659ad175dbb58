/*
 * Keeps the record of connected folders and the tie between files and their notes. Connecting
 * makes or finds a vault row, and disconnecting deletes it but leaves the notes with their paths.
 * When the folder comes back, findExistingDoc uses those paths and the stored list of disconnected
 * folders to link the old notes again. Unread files and disconnected folders are kept as workspace
 * settings in JSON.
 */
import path from 'node:path';
import { and, count, eq, isNull, type SQL } from 'drizzle-orm';
import { z } from 'zod';
import { desktop } from '#main/contracts/desktop.ts';
import {
  deleteSetting,
  getDb,
  getSetting,
  knowledgeDocs as docs,
  knowledgeVaults as vaults,
  timestamp,
  upsertSetting,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { parseStored } from '#main/models/index.ts';
import { generateId } from '#shared/ids.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { type KnowledgeDoc, setDocColumns, timesWithoutEdit } from '../docs/docStore.ts';

const log = createLogger('vaults');

/** A folder on the owner's disk whose files are kept as knowledge documents. It is read and never written. */
export type Vault = typeof vaults.$inferSelect;

/** It is null when the owner cancels. */
export const pickVaultRoot = async (rootPath?: string): Promise<string | null> =>
  rootPath || desktop.pickFolder({ title: 'Choose a folder of notes' });

/**
 * The root of a disk has no base name, so '/' is called by its whole path.
 */
export const vaultName = (rootPath: string): string => path.basename(rootPath) || rootPath;

export const getVault = (id: string): Vault | undefined =>
  getDb().select().from(vaults).where(eq(vaults.id, id)).get();

/**
 * A folder is known by workspace and exact path, so connecting it twice gives the same vault, and
 * two workspaces can each have their own.
 */
export function connectVault(workspaceId: string, rootPath: string): { vaultId: string; created: boolean } {
  const db = getDb();
  const known = db
    .select()
    .from(vaults)
    .where(and(eq(vaults.workspaceId, workspaceId), eq(vaults.rootPath, rootPath)))
    .get();
  if (known) return { vaultId: known.id, created: false };
  const [id, now] = [generateId(), timestamp()];
  db.insert(vaults)
    .values({ id, workspaceId, rootPath, name: vaultName(rootPath), createdAt: now, updatedAt: now })
    .run();
  return { vaultId: id, created: true };
}

/**
 * Changes just the fields that are given. An id that no longer exists matches no row and raises no
 * error.
 */
export function setVaultState(
  id: string,
  state: Partial<Pick<Vault, 'syncStatus' | 'syncError' | 'lastScannedAt'>>,
): void {
  getDb()
    .update(vaults)
    .set({ ...state, updatedAt: timestamp() })
    .where(eq(vaults.id, id))
    .run();
}

const unreadKey = (vaultId: string) => `knowledge.unreadFiles.${vaultId}`;

/** The files that the last sync could not read, by their paths from the root. */
export function noteUnreadFiles({ workspaceId, id }: Vault, paths: readonly string[]): void {
  // An empty list removes the setting, so files that have become readable do not linger from an
  // earlier sync.
  if (paths.length > 0) upsertSetting(workspaceId, unreadKey(id), JSON.stringify(paths));
  else deleteSetting(workspaceId, unreadKey(id));
}

/** It looks through all connected folders of a workspace. */
export const listUnreadFiles = (workspaceId: string): string[] =>
  getDb()
    .select({ id: vaults.id })
    .from(vaults)
    .where(eq(vaults.workspaceId, workspaceId))
    .all()
    .flatMap(({ id }) => parseStored(z.array(z.string()), getSetting(workspaceId, unreadKey(id))) ?? []);

const DISCONNECTED_KEY = 'knowledge.disconnectedFolders';

const disconnectedFolders = (workspaceId: string): string[] =>
  parseStored(z.array(z.string()), getSetting(workspaceId, DISCONNECTED_KEY)) ?? [];

/** The documents stay as manual ones, and remember their files for the day the folder is connected again. */
export function disconnectVault(vaultId: string): { detached: number } {
  return getDb().transaction((db) => {
    const vault = getVault(vaultId);
    if (vault) {
      // Remembers the root so that findExistingDoc can later judge whose notes these are. The set
      // keeps a folder that is disconnected twice in the list once.
      const folders = new Set([...disconnectedFolders(vault.workspaceId), vault.rootPath]);
      upsertSetting(vault.workspaceId, DISCONNECTED_KEY, JSON.stringify([...folders]));
      // The key contains the vault's id, and nothing would look it up once the row is gone.
      noteUnreadFiles(vault, []);
    }
    const { id, updatedAt, lastSyncedAt, sourcePath } = docs;
    const linked = db
      .select({ id, updatedAt, lastSyncedAt, sourcePath })
      .from(docs)
      .where(eq(docs.sourceVaultId, vaultId))
      .all();
    // The path and hash stay for a later match. The times are written along so that cutting the
    // link does not pass for an edit by the owner, which would stop the note from following its
    // file after reconnecting.
    for (const doc of linked) setDocColumns(doc.id, { sourceVaultId: null, ...timesWithoutEdit(doc) });
    db.delete(vaults).where(eq(vaults.id, vaultId)).run();
    return { detached: linked.length };
  });
}

/**
 * Returns a query that is still to be run. Conditions that are undefined drop out of the and.
 */
const docsOfFile = ({ workspaceId }: Vault, relativePath: string, ...conditions: (SQL | undefined)[]) =>
  getDb()
    .select()
    .from(docs)
    .where(and(eq(docs.workspaceId, workspaceId), eq(docs.sourcePath, relativePath), ...conditions));

export const findLinkedDoc = (vault: Vault, relativePath: string): KnowledgeDoc | undefined =>
  docsOfFile(vault, relativePath, eq(docs.sourceVaultId, vault.id)).get();

/** The document of a file: the linked one, else one that the folder left when it was disconnected, which is linked again. */
export function findExistingDoc(
  vault: Vault,
  relativePath: string,
  fileHash: string,
): KnowledgeDoc | undefined {
  const linked = findLinkedDoc(vault, relativePath);
  // A linked note is the file's own whatever its hash, since a changed file has a new one.
  if (linked) return linked;
  // Another folder may have left it. Its text is then taken for this file's only when it is the same.
  const former = disconnectedFolders(vault.workspaceId);
  // If this is the one folder ever disconnected in the workspace, a detached note with this path
  // came from it, and may be linked even though the file has changed. With Old and Older in the
  // list, a readme.md from New must have the same text to be matched.
  const isOwn = former.length === 1 && former[0] === vault.rootPath;
  const detached = docsOfFile(
    vault,
    relativePath,
    isNull(docs.sourceVaultId),
    isOwn ? undefined : eq(docs.fileHash, fileHash),
  ).get();
  if (!detached) return undefined;
  // Linked at once, so the next lookup finds it as a linked note.
  setDocColumns(detached.id, { sourceVaultId: vault.id });
  log.info({ vaultId: vault.id, docId: detached.id }, 'Vault sync adopted a detached doc');
  // The row was read before the update, so the new link is added to the copy that is returned.
  return { ...detached, sourceVaultId: vault.id };
}

/**
 * Gives 1 or 0 so that the sort can subtract: General against Bakers puts General first, and equal
 * values fall through to the names.
 */
const isGeneral = ({ folder }: { folder: string }) => Number(folder === KNOWLEDGE_FOLDERS.general);

export function listVaultFolderTree(workspaceId: string) {
  const db = getDb();
  const connected = db
    .select()
    .from(vaults)
    .where(eq(vaults.workspaceId, workspaceId))
    .orderBy(vaults.createdAt)
    .all();
  return connected.map(({ id, name, rootPath, lastScannedAt, syncStatus, syncError }) => {
    // Counts active notes only, so a folder whose notes all rest does not appear.
    const subfolders = db
      .select({ folder: docs.folder, count: count() })
      .from(docs)
      .where(and(eq(docs.sourceVaultId, id), eq(docs.active, true)))
      .groupBy(docs.folder)
      .all()
      .toSorted((a, b) => isGeneral(b) - isGeneral(a) || a.folder.localeCompare(b.folder));
    // Two notes in General and one in each of three other folders make 5.
    const docCount = subfolders.reduce((sum, subfolder) => sum + subfolder.count, 0);
    return { id, name, rootPath, lastScannedAt, syncStatus, syncError, docCount, subfolders };
  });
}
