import {
  AGENT_BUILDER_ID_PREFIX,
  PLANNER_ID_PREFIX,
  ROOM_COORDINATOR_ID_PREFIX,
} from '#shared/schemas/systemAgents.ts';

/** What the palette finds by its text, each with the query for it. */
export type SearchedEntityType =
  | 'playbook'
  | 'agent'
  | 'artifact'
  | 'knowledge_doc'
  | 'custom_tool'
  | 'todo'
  | 'skill'
  | 'room_result';

interface Source {
  entityType: SearchedEntityType;
  index: string;
  table: string;
  /** The column that is shown, in the table and in the index. */
  name: string;
  filter: string;
  programId?: string;
}

/** The parameters of both: the full-text expression, the workspace's id and the most rows. */
export interface EntityQuery {
  entityType: SearchedEntityType;
  /** The best matches of all. */
  sql: string;
  /** The best of the newest whose name matches: enough for a letter or two, which stand in every text. */
  newestNamesSql: string;
}

const beginsWith = (prefix: string) => `substr(entity.id, 1, ${prefix.length}) = '${prefix}'`;
const SYSTEM_AGENTS = [PLANNER_ID_PREFIX, AGENT_BUILDER_ID_PREFIX, ROOM_COORDINATOR_ID_PREFIX]
  .map(beginsWith)
  .join(' OR ');

const sources: readonly Source[] = [
  {
    entityType: 'playbook',
    index: 'fts_playbooks',
    table: 'playbooks',
    name: 'name',
    filter: `entity.listed = 1 AND entity.status <> 'archived'`,
  },
  {
    entityType: 'agent',
    index: 'fts_agents',
    table: 'agents',
    name: 'name',
    filter: `NOT (${SYSTEM_AGENTS})`,
  },
  {
    entityType: 'artifact',
    index: 'fts_artifacts',
    table: 'artifacts',
    name: 'name',
    filter: `entity.type <> 'folder'`,
  },
  {
    entityType: 'knowledge_doc',
    index: 'fts_knowledge_docs',
    table: 'knowledge_docs',
    name: 'title',
    filter: 'entity.active = 1',
  },
  {
    entityType: 'custom_tool',
    index: 'fts_custom_tools',
    table: 'custom_tools',
    name: 'name',
    filter: `entity.status = 'active'`,
  },
  {
    entityType: 'todo',
    index: 'fts_todos',
    table: 'todos',
    name: 'title',
    filter: `entity.status <> 'cancelled'`,
  },
  {
    entityType: 'skill',
    index: 'fts_skills',
    table: 'skills',
    name: 'name',
    filter: `entity.active = 1 AND entity.status <> 'archived'`,
  },
  {
    entityType: 'room_result',
    index: 'fts_feed_records',
    table: 'feed_items',
    name: 'headline',
    programId: `json_extract(entity.payload, '$.programId')`,
    filter: `entity.record_type = 'room_result' AND entity.state = 'active'
      AND json_extract(entity.payload, '$.programId') IS NOT NULL`,
  },
];

const NEWEST_NAMES = 1000;

/** In the order in which the results are listed. */
export const ENTITY_QUERIES: readonly EntityQuery[] = sources.map(
  ({ entityType, index, table, name, filter, programId = 'NULL' }) => {
    const select = `SELECT entity.id, entity.${name} AS name, ${programId} AS programId`;
    // The cross join keeps the index first, which gives its rows in the order of their rank.
    const join = `found CROSS JOIN ${table} entity ON entity.rowid = found.rowid`;
    const condition = `entity.workspace_id = ? AND ${filter} ORDER BY found.rank LIMIT ?`;
    return {
      entityType,
      sql: `${select} FROM ${index} ${join} WHERE found.${index} MATCH ? AND ${condition}`,
      newestNamesSql: `${select} FROM (
        SELECT rowid, rank FROM ${index} WHERE ${index} MATCH '${name} : (' || ? || ')'
        ORDER BY rowid DESC LIMIT ${NEWEST_NAMES}
      ) ${join} WHERE ${condition}`,
    };
  },
);
