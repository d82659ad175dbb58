/*
 * Moves a document into knowledge, rewriting its content on the way, then removes the rows that
 * hung on it.
 */
import { getDb } from '#main/db/index.ts';
import { withValuesWrittenOut } from '#main/lib/index.ts';
import { moveArtifactToKnowledge } from '#main/knowledge/index.ts';
import type { KnowledgeActivationMode } from '#shared/knowledge/index.ts';
import { deleteBelongings } from './deleteArtifacts.ts';

/** Knowledge has no sourced values: they go along as what they last came to. */
export function moveToKnowledge(
  workspaceId: string,
  artifactId: string,
  folder: string,
  activationMode: KnowledgeActivationMode,
) {
  // Immediate mode takes SQLite's write lock at the start, so no other connection can write
  // between the move and the cleanup.
  return getDb().transaction(
    (tx) => {
      const doc = moveArtifactToKnowledge(workspaceId, artifactId, folder, activationMode, (content) =>
        withValuesWrittenOut(content, workspaceId),
      );
      deleteBelongings(tx, artifactId);
      return doc;
    },
    { behavior: 'immediate' },
  );
}
