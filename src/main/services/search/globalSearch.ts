import { getSqlite } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ENTITY_QUERIES, type EntityQuery, type SearchedEntityType } from './entityQueries.ts';
import { findChats } from './findChats.ts';

const log = createLogger('search');

export interface SearchResult {
  entityType: SearchedEntityType | 'chat';
  /** Of a chat: the session's. */
  id: string;
  name: string;
  /** The program of a room's result. */
  programId?: string;
  /** The playbook session that a chat belongs to. */
  authoringSessionId?: string;
}

interface SearchInput {
  query: string;
  workspaceId: string;
  limitPerType: number;
}

const TELLING_LENGTH = 3;

/** What the palette finds in a workspace: the best matches of each kind, kind after kind. */
export function globalSearch(input: SearchInput): SearchResult[] {
  const { query, workspaceId, limitPerType } = input;
  const expression = buildPaletteFtsQuery(query);
  if (!expression) return [];
  const found = ENTITY_QUERIES.flatMap((entityQuery) =>
    guarded(entityQuery.entityType, () => findEntities(entityQuery, expression, input)),
  );
  const chats = guarded('chat', () =>
    findChats(workspaceId, query, limitPerType).map(({ id, name, authoringSessionId }) => ({
      entityType: 'chat' as const,
      id,
      name,
      ...(authoringSessionId && { authoringSessionId }),
    })),
  );
  return [...found, ...chats];
}

/** A full-text expression for rows with all the typed words, of which the last may not be finished yet. */
function buildPaletteFtsQuery(typed: string): string {
  const words = typed
    // A null character, as texts from a PDF may hold, would end the expression.
    .split(/[\s\0]+/)
    .map((word) => word.replaceAll('"', ''))
    .filter(Boolean);
  // In quotes, so that no word is read as syntax.
  return words.length === 0 ? '' : `${words.map((word) => `"${word}"`).join(' ')}*`;
}

function findEntities(
  { entityType, sql, newestNamesSql }: EntityQuery,
  expression: string,
  { query, workspaceId, limitPerType }: SearchInput,
): SearchResult[] {
  const find = (statement: string) =>
    getSqlite()
      .prepare<[string, string, number], { id: string; name: string; programId: string | null }>(statement)
      .all(expression, workspaceId, limitPerType)
      .map(({ id, name, programId }) => ({ entityType, id, name, ...(programId && { programId }) }));
  const named = query.trim().length < TELLING_LENGTH ? find(newestNamesSql) : [];
  return named.length === limitPerType ? named : find(sql);
}

/** A kind whose index is broken is left out. */
function guarded(entityType: string, search: () => SearchResult[]): SearchResult[] {
  try {
    return search();
  } catch (err) {
    log.warn({ err, entityType }, 'globalSearch: query failed');
    return [];
  }
}
