/*
 * Puts documents, answers and attached knowledge into the test database. The helpers for documents
 * and answers return a reference that can be passed straight to the functions that read, save or
 * pin a source.
 */
import { artifacts, chatMessages, getDb, timestamp } from '#main/db/index.ts';
import { addKnowledgeDoc, writeKnowledgeApplicability } from '#main/knowledge/index.ts';
import { WORKSPACE as workspaceId } from '../definitions/room.fixture.ts';

export function addDocument(id: string, more: Partial<typeof artifacts.$inferInsert> = {}) {
  const now = timestamp();
  const row = { id, workspaceId, name: id, content: `Text of ${id}`, createdAt: now, lastModified: now };
  // `more` is spread last, so a test can override a default, such as the workspace.
  getDb()
    .insert(artifacts)
    .values({ ...row, type: 'document', ...more })
    .run();
  return { kind: 'artifact', id } as const;
}

/**
 * The role matters: a room source is read only from assistant messages.
 */
export function addAnswer(id: string, sessionId: string, content: string) {
  getDb()
    .insert(chatMessages)
    .values({ id, sessionId, role: 'assistant', content, createdAt: timestamp() })
    .run();
  return { kind: 'response', id } as const;
}

/** A knowledge document of the owner's that they attached to a room, and perhaps shared since. */
export function attachKnowledge(
  id: string,
  programId: string,
  scopeKey = `program:${programId}`,
  content = `Text of ${id}`,
) {
  addKnowledgeDoc({ id, workspaceId, title: id, content, activationMode: 'when_relevant' });
  // There is no source key here, so the document is not listed as saved work.
  writeKnowledgeApplicability({
    workspaceId,
    targetType: 'knowledge_doc',
    targetId: id,
    originProgramId: programId,
    scopeKey,
    usage: 'context',
    metadata: { addedVia: 'picker' },
  });
}
