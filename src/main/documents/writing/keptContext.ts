import { count, eq, max } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { factsFor } from '#main/knowledge/index.ts';

/** What an outline was made with, by what its document is for. Gathering it takes a model several questions. */
const kept = new Map<string, { text: string; knowledge: string; at: number }>();

const KEPT_MS = 2 * 3_600_000;
const MOST = 20;
const MOST_TOLD = 20;

/** Changes with each document that the owner adds, changes or deletes, and with what he tells. */
function stateOfKnowledge(workspaceId: string): string {
  const { updatedAt, id } = knowledgeDocs;
  const state = getDb()
    .select({ count: count(id), last: max(updatedAt) })
    .from(knowledgeDocs)
    .where(eq(knowledgeDocs.workspaceId, workspaceId))
    .get();
  const told = factsFor(workspaceId, { matter: '', most: MOST_TOLD }).map(({ id }) => id);
  return JSON.stringify([state, told]);
}

const keyOf = (workspaceId: string, purpose: string): string => `${workspaceId}\n${purpose.trim()}`;

export function keepWritingContext(workspaceId: string, purpose: string, text: string | undefined): void {
  if (!text || !purpose.trim()) return;
  const key = keyOf(workspaceId, purpose);
  kept.delete(key);
  kept.set(key, { text, knowledge: stateOfKnowledge(workspaceId), at: Date.now() });
  const [oldest] = kept.keys();
  if (kept.size > MOST && oldest !== undefined) kept.delete(oldest);
}

/** For the sections of that document, unless it is old or the workspace knows more by now. */
export function keptWritingContext(workspaceId: string, purpose = ''): string | undefined {
  const found = kept.get(keyOf(workspaceId, purpose));
  const isFresh =
    found && Date.now() - found.at < KEPT_MS && found.knowledge === stateOfKnowledge(workspaceId);
  return isFresh ? found.text : undefined;
}
