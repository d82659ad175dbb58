import { getSqlite } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { searchTerms } from './words.ts';

const log = createLogger('full-text-search');

/** Up to this many words, a row must hold all of them. */
const MOST_REQUIRED_WORDS = 5;

/** Taken from the matches at first. Each further time ten times as many. */
const FIRST_BATCH = 500;

/** The full-text index of each kind of thing, and the table that it stands beside. */
export const FTS_TABLE_MAP: Readonly<Record<string, { index: string; table: string }>> = {
  mcp_tool: { index: 'fts_mcp_tool_index', table: 'mcp_tool_index' },
  custom_tool: { index: 'fts_custom_tools', table: 'custom_tools' },
  playbook: { index: 'fts_playbooks', table: 'playbooks' },
  agent: { index: 'fts_agents', table: 'agents' },
  artifact: { index: 'fts_artifacts', table: 'artifacts' },
  knowledge_doc: { index: 'fts_knowledge_docs', table: 'knowledge_docs' },
  todo: { index: 'fts_todos', table: 'todos' },
  skill: { index: 'fts_skills', table: 'skills' },
  memory: { index: 'fts_memory_items', table: 'memory_items' },
  connection: { index: 'fts_connections', table: 'connections' },
  knowledge_entity: { index: 'fts_knowledge_entities', table: 'knowledge_entities' },
  claim: { index: 'fts_knowledge_claims', table: 'knowledge_claims' },
  dataset: { index: 'fts_datasets', table: 'datasets' },
  feed_record: { index: 'fts_feed_records', table: 'feed_items' },
};

export interface FtsMatch {
  id: string;
  /** Negative: the smaller, the better. */
  rank: number;
}

export interface FtsSearchOptions {
  limit?: number;
  /** The only ids that count. An empty list does not restrict the search. */
  candidateIds?: readonly string[];
  /** The only workspace whose things count. Tools of connections belong to none. */
  workspaceId?: string;
  /** Rows with all words first, then those with any of them. */
  broaden?: boolean;
  /** "or": rows with any word, from the start. */
  mode?: 'and' | 'or';
}

/** The things of one kind that match a query best, best first. Never fails: a broken index finds nothing. */
export function ftsSearch(query: string, entityType: string, options: FtsSearchOptions = {}): FtsMatch[] {
  const { limit = 20, broaden = false, mode = 'and' } = options;
  const find = (expression: string) => run(expression, entityType, limit, options);
  try {
    const anyWord = buildFtsQueryOr(query);
    const first = mode === 'or' && !broaden ? anyWord : buildFtsQuery(query);
    const matches = find(first);
    if (first === anyWord || (matches.length > 0 && !broaden)) return matches;
    const known = new Set(matches.map(({ id }) => id));
    return [...matches, ...find(anyWord).filter(({ id }) => !known.has(id))].slice(0, limit);
  } catch (err) {
    log.warn({ err, entityType }, 'Full-text search failed — no matches');
    return [];
  }
}

/** A full-text expression for rows that hold all words of the query, or any of them if it has many. */
export function buildFtsQuery(query: string): string {
  const phrases = toPhrases(query);
  return phrases.join(phrases.length > MOST_REQUIRED_WORDS ? ' OR ' : ' ');
}

/** A full-text expression for rows that hold any word of the query. */
export const buildFtsQueryOr = (query: string): string => toPhrases(query).join(' OR ');

/** In quotes, so that no word is read as syntax. A null character, as texts from a PDF may hold, would end the expression. */
function toPhrases(query: string): string[] {
  const words = query.split(/[\s\0]+/).map((piece) => piece.replaceAll('"', '').toLowerCase());
  return searchTerms(words.filter((word) => word.length > 1)).map((word) => `"${word}"`);
}

function run(
  expression: string,
  entityType: string,
  limit: number,
  { candidateIds = [], workspaceId }: FtsSearchOptions,
): FtsMatch[] {
  const tables = FTS_TABLE_MAP[entityType];
  if (!tables || !expression) return [];
  const { index, table } = tables;
  // The cross join keeps the index first, which gives its rows in the order of their rank.
  const [join, condition, parameters] =
    workspaceId === undefined
      ? ['', '', [expression]]
      : [
          `CROSS JOIN ${table} owner ON owner.rowid = found.rowid`,
          'AND owner.workspace_id = ?',
          [expression, workspaceId],
        ];
  const statement = getSqlite().prepare<unknown[], FtsMatch>(
    `SELECT found.id, found.rank FROM ${index} found ${join}
     WHERE found.${index} MATCH ? ${condition} ORDER BY found.rank LIMIT ?`,
  );
  if (candidateIds.length === 0) return statement.all(...parameters, limit);
  return keepCandidates(statement.iterate(...parameters, -1), candidateIds, limit);
}

/**
 * The first matches that are among the candidates. There may be a hundred thousand of these: to look for
 * the few matches among them takes a fraction of the time that SQLite needs to take them all in.
 */
function keepCandidates<Match extends { id: string }>(
  matches: Iterable<Match>,
  candidateIds: readonly string[],
  limit: number,
): Match[] {
  const kept: Match[] = [];
  let batch = new Map<string, Match>();
  let batchSize = FIRST_BATCH;
  const keepFromBatch = () => {
    if (batch.size === 0) return;
    const found = new Set(candidateIds.filter((id) => batch.has(id)));
    for (const [id, match] of batch) if (found.has(id)) kept.push(match);
    batch = new Map();
    batchSize *= 10;
  };
  for (const match of matches) {
    batch.set(match.id, match);
    if (batch.size < batchSize) continue;
    keepFromBatch();
    if (kept.length >= limit) break;
  }
  keepFromBatch();
  return kept.slice(0, limit);
}
