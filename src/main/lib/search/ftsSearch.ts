import { getSqlite } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { buildFtsQuery, buildFtsQueryOr } from './ftsQuery.ts';
import { keepCandidates } from './keepCandidates.ts';

const log = createLogger('full-text-search');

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
