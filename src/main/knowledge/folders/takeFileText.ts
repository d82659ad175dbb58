/*
 * Makes an edited note look unedited and unread, then lets a normal sync fill it from its file.
 */
import { refusal } from '#main/lib/index.ts';
import { deleteKnowledgeDoc } from '../docs/library.ts';
import { getKnowledgeDoc, keepOwnersText, requireKnowledgeDoc, setDocColumns } from '../docs/docStore.ts';
import { syncVault } from './syncVault.ts';

const UNREAD = '';

/** Lets a note that the owner has edited follow its file again. What they wrote stays beside it, switched off. */
export async function takeFileText(docId: string): Promise<void> {
  const doc = requireKnowledgeDoc(docId);
  if (!doc.sourceVaultId) throw refusal('This note follows no file. Connect its folder again first.');
  const { lastSyncedAt, updatedAt, fileHash, fileMtime, active } = doc;
  const kept = keepOwnersText(doc);
  // Equal times mean no edit, and the blank hash matches no file.
  setDocColumns(docId, { lastSyncedAt: doc.updatedAt, fileHash: UNREAD });
  try {
    await syncVault(doc.sourceVaultId);
  } finally {
    // A hash still blank means the sync never reached the file, so the old state returns and the
    // spare copy goes.
    if (requireKnowledgeDoc(docId).fileHash === UNREAD) {
      setDocColumns(docId, { lastSyncedAt, updatedAt, fileHash, fileMtime, active });
      deleteKnowledgeDoc(kept.id);
    }
  }
  // The missing copy shows that the note was put back.
  if (!getKnowledgeDoc(kept.id))
    throw refusal('The file cannot be read just now. Check that it is still there, and try again.');
}
