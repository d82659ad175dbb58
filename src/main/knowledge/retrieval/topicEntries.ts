import { getSqlite } from '#main/db/index.ts';
import { listTopicDocs } from '../memory/topicDocuments.ts';
import type { Term } from './queryTerms.ts';
import { TermSearch } from './TermSearch.ts';

// What was distilled from many chats stands only in the entries of a few topic documents. Their index lives
// on the connection, and is filled anew whenever the documents differ from what it was made of.
const CREATE_INDEX = `
  CREATE TEMP TABLE IF NOT EXISTS indexed_topics (workspace_id TEXT PRIMARY KEY, bodies TEXT);
  CREATE VIRTUAL TABLE IF NOT EXISTS temp.topic_entries USING fts5(
    id UNINDEXED, title, content, workspace_id UNINDEXED, tokenize='unicode61 remove_diacritics 2')`;

interface Entry {
  id: string;
  title: string;
  content: string;
  page: { id: string; title: string };
}

/** The entries of the workspace's topic documents that fit the terms, best first. */
export function findTopicEntries(
  workspaceId: string,
  terms: readonly Term[],
  limit: number,
): (Entry & { score: number })[] {
  const entries = listTopicDocs(workspaceId)
    .filter(({ stale }) => !stale)
    .flatMap(({ id, title, body }) =>
      // What stands above the first entry is the topic's heading and its description.
      body
        .split(/^### /m)
        .slice(1)
        .map((text, place): Entry => {
          const [heading = '', ...lines] = text.split('\n');
          const content = lines.filter((line) => line.trim() && !line.startsWith('---')).join('\n');
          return { id: `${id}/${place}`, title: heading, content, page: { id, title } };
        }),
    );
  if (entries.length === 0) return [];
  index(workspaceId, entries);
  return new TermSearch('topic_entry', terms).best(limit, workspaceId).flatMap(({ id, score }) =>
    entries
      .filter((entry) => entry.id === id)
      // Tags only help to find it.
      .map((entry) => ({ ...entry, content: entry.content.replace(/^Tags: .*\n?/, ''), score })),
  );
}

function index(workspaceId: string, entries: readonly Entry[]): void {
  const sqlite = getSqlite();
  sqlite.exec(CREATE_INDEX);
  const bodies = JSON.stringify(entries);
  if (
    sqlite
      .prepare('SELECT 1 FROM indexed_topics WHERE workspace_id = ? AND bodies = ?')
      .get(workspaceId, bodies)
  )
    return;
  sqlite.transaction(() => {
    sqlite.prepare('DELETE FROM topic_entries WHERE workspace_id = ?').run(workspaceId);
    const add = sqlite.prepare('INSERT INTO topic_entries VALUES (?, ?, ?, ?)');
    for (const { id, title, content } of entries) add.run(id, title, content, workspaceId);
    sqlite.prepare('REPLACE INTO indexed_topics VALUES (?, ?)').run(workspaceId, bodies);
  })();
}
