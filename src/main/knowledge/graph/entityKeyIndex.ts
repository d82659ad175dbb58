import type { Database } from 'better-sqlite3';
import { getSqlite } from '#main/db/index.ts';
import { entityNameSet, safeParseStringArray } from './entityNames.ts';

// The keys of all entity names, in temporary tables of the connection. Unlike a map in memory they roll
// back with a caller's transaction, and the triggers notice whoever renames an entity directly.
const CREATE_INDEX = `
  CREATE TEMP TABLE entity_keys (
    key TEXT NOT NULL, entity_id TEXT NOT NULL, PRIMARY KEY (key, entity_id)) WITHOUT ROWID;
  CREATE INDEX temp.entity_keys_entity ON entity_keys (entity_id);
  CREATE TEMP TABLE unkeyed_entities AS SELECT id FROM knowledge_entities;
  CREATE TEMP TRIGGER entity_added AFTER INSERT ON main.knowledge_entities
    BEGIN INSERT INTO unkeyed_entities VALUES (new.id); END;
  CREATE TEMP TRIGGER entity_renamed AFTER UPDATE OF canonical_name, aliases ON main.knowledge_entities
    WHEN new.canonical_name <> old.canonical_name OR new.aliases <> old.aliases
    BEGIN INSERT INTO unkeyed_entities VALUES (new.id); END;`;

// CROSS JOIN fixes the order: left to itself the planner walks all entities of the workspace.
const OLDEST_MATCH = `
  SELECT entity.id FROM entity_keys CROSS JOIN knowledge_entities AS entity ON entity.id = entity_id
  WHERE key IN (SELECT value FROM json_each(?)) AND workspace_id = ? AND (type = 'tool') = ?
  ORDER BY entity.rowid LIMIT 1`;

/** The id of the oldest entity, of whatever status, that has one of the keys. Tools only match tools. */
export function findEntityByKeys(
  workspaceId: string,
  keys: Set<string>,
  isTool: boolean,
): string | undefined {
  const sqlite = getSqlite();
  if (!sqlite.prepare(`SELECT 1 FROM sqlite_temp_master WHERE name = 'entity_keys'`).get()) {
    sqlite.transaction(() => sqlite.exec(CREATE_INDEX))();
  }
  catchUp(sqlite);
  return sqlite
    .prepare<[string, string, number], { id: string }>(OLDEST_MATCH)
    .get(JSON.stringify([...keys]), workspaceId, Number(isTool))?.id;
}

function catchUp(sqlite: Database): void {
  const changed = sqlite
    .prepare<[], { id: string; name: string; aliases: string }>(
      `SELECT id, canonical_name AS name, aliases FROM knowledge_entities
       WHERE id IN (SELECT id FROM unkeyed_entities)`,
    )
    .all();
  if (changed.length === 0) return;
  const addKey = sqlite.prepare('INSERT INTO entity_keys VALUES (?, ?)');
  sqlite.transaction(() => {
    sqlite.exec(`
      DELETE FROM entity_keys WHERE entity_id IN (SELECT id FROM unkeyed_entities);
      DELETE FROM unkeyed_entities`);
    for (const { id, name, aliases } of changed) {
      for (const key of entityNameSet(name, safeParseStringArray(aliases))) addKey.run(key, id);
    }
  })();
}
