/*
 * Gives each workspace and category with an enabled, non-private long-term memory a topic row in
 * knowledge_projections, taken from the memory with the lowest rowid. One query picks the
 * categories without such a row, then each is inserted by itself. A row that fails is logged and
 * passed over, and as its topic is still absent, a later run selects it again. The connection must
 * already provide blocknote_to_text, which SQLite itself does not have.
 */
import { randomInt } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('migration');

interface Topic {
  workspaceId: string;
  category: string;
  body: string;
  createdAt: string;
}

// A column beside min() comes from the row with the least value: the first memory of each category.
const MISSING_TOPICS = `
  SELECT workspace_id AS workspaceId, category, created_at AS createdAt,
    blocknote_to_text(content, content_format) AS body, min(rowid)
  FROM memory_items AS memory
  WHERE type = 'long_term' AND enabled = 1 AND NOT private AND category <> '' AND NOT EXISTS (
    SELECT 1 FROM knowledge_projections
    WHERE workspace_id = memory.workspace_id AND kind = 'topic' AND key = memory.category)
  GROUP BY workspace_id, category`;

const ADD_TOPIC = `
  INSERT INTO knowledge_projections
    (id, workspace_id, kind, key, title, body, source_claim_ids, generated_at, generator, stale)
  VALUES (?, ?, 'topic', ?, ?, ?, '[]', ?, 'migration:long_term_to_topic', 0)`;

/**
 * The upper bound is exclusive, so the largest result is 'zzzzzz'; a small number such as 35 is
 * padded to '00000z'.
 */
const randomSuffix = (): string =>
  randomInt(36 ** 6)
    .toString(36)
    .padStart(6, '0');

/** Writes the topic document of each category that has a long-term memory and no document yet. */
export function migrateLongTermToTopicProjections(sqlite: Database): void {
  const topics = sqlite.prepare<[], Topic>(MISSING_TOPICS).all();
  if (topics.length === 0) return;
  const addTopic = sqlite.prepare(ADD_TOPIC);
  let added = 0;
  for (const { workspaceId, category, body, createdAt } of topics) {
    // The id holds just eight characters of the workspace id, so this part separates workspaces
    // that share those and the category.
    const made = `${Date.now().toString(36)}-${randomSuffix()}`;
    try {
      addTopic.run(
        `proj-${category}-${workspaceId.slice(0, 8)}-${made}`,
        workspaceId,
        category,
        category,
        body,
        createdAt,
      );
      added++;
    } catch (err) {
      log.warn({ err, workspaceId, category }, '[db] long_term migration row failed (non-fatal):');
    }
  }
  if (added > 0) log.info(`[db] Migrated ${added} long_term memory_items into topic projections`);
}
