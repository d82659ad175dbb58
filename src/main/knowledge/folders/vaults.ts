import path from 'node:path';
import { and, count, eq, isNull } from 'drizzle-orm';
import { desktop } from '#main/contracts/desktop.ts';
import { getDb, knowledgeDocs as docs, knowledgeVaults as vaults, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { type KnowledgeDoc, setDocColumns, timesWithoutEdit } from '../docs/docStore.ts';

const log = createLogger('vaults');

/** A folder on the owner's disk whose files are kept as knowledge documents. It is read and never written. */
export type Vault = typeof vaults.$inferSelect;

/** Null when the owner cancels. */
export const pickVaultRoot = async (rootPath?: string): Promise<string | null> =>
  rootPath || desktop.pickFolder({ title: 'Choose a folder of notes' });

export const vaultName = (rootPath: string): string => path.basename(rootPath) || rootPath;

export const getVault = (id: string): Vault | undefined =>
  getDb().select().from(vaults).where(eq(vaults.id, id)).get();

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

/** The documents stay as manual ones, and remember their files for the day the folder is connected again. */
export function disconnectVault(vaultId: string): { detached: number } {
  return getDb().transaction((db) => {
    const { id, updatedAt, lastSyncedAt, sourcePath } = docs;
    const linked = db
      .select({ id, updatedAt, lastSyncedAt, sourcePath })
      .from(docs)
      .where(eq(docs.sourceVaultId, vaultId))
      .all();
    for (const doc of linked) setDocColumns(doc.id, { sourceVaultId: null, ...timesWithoutEdit(doc) });
    db.delete(vaults).where(eq(vaults.id, vaultId)).run();
    return { detached: linked.length };
  });
}

/** The document of a file: the linked one, else one that a disconnected folder left, which is linked again. */
export function findExistingDoc(vault: Vault, relativePath: string): KnowledgeDoc | undefined {
  const isOfFile = and(eq(docs.workspaceId, vault.workspaceId), eq(docs.sourcePath, relativePath));
  const linked = getDb()
    .select()
    .from(docs)
    .where(and(isOfFile, eq(docs.sourceVaultId, vault.id)))
    .get();
  if (linked) return linked;
  const detached = getDb()
    .select()
    .from(docs)
    .where(and(isOfFile, isNull(docs.sourceVaultId)))
    .get();
  if (!detached) return undefined;
  setDocColumns(detached.id, { sourceVaultId: vault.id });
  log.info({ vaultId: vault.id, docId: detached.id }, 'Vault sync adopted a detached doc');
  return { ...detached, sourceVaultId: vault.id };
}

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
    const subfolders = db
      .select({ folder: docs.folder, count: count() })
      .from(docs)
      .where(and(eq(docs.sourceVaultId, id), eq(docs.active, true)))
      .groupBy(docs.folder)
      .all()
      .toSorted((a, b) => isGeneral(b) - isGeneral(a) || a.folder.localeCompare(b.folder));
    const docCount = subfolders.reduce((sum, subfolder) => sum + subfolder.count, 0);
    return { id, name, rootPath, lastScannedAt, syncStatus, syncError, docCount, subfolders };
  });
}
