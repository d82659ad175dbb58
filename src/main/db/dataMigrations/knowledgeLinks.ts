/*
 * Moves the links of agents from older columns and rows to the ones in use now. The first
 * migration resolves pinned shadow memory items to the knowledge ids in their `source`, rewrites
 * the agents, then deletes the shadows. The second fills an agent's empty document list from its
 * guidelines and context files. Both work out the changes in memory first and write them in one
 * transaction.
 */
import { eq, or, sql } from 'drizzle-orm';
import { createLogger } from '#main/log/index.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { agents, memoryItems } from '../tables/index.ts';

const log = createLogger('migration');

/**
 * Captures what follows the prefix: `knowledge:claim:12` gives `claim:12`. A source of another
 * form gives no match and so no unit.
 */
const SHADOW_SOURCE = /^knowledge:((?:entity|claim|projection):.+)$/s;
// Spelt out, not bound: only so does it match the condition of the index that finds them.
const isShadow = sql`${memoryItems.source} LIKE 'knowledge:%'`;

/**
 * The lists come from stored JSON, whose entries need not be strings whatever the column type
 * says.
 */
const texts = (list: string[]): string[] => list.filter((item) => typeof item === 'string');

/**
 * Lets agents link what they know directly. They used to link memory items that stood for it, which go
 * away once no agent needs them.
 */
export function migrateShadowPinsToLinkedKnowledge(db: QueryBuilder): void {
  const shadows = db
    .select({ id: memoryItems.id, source: memoryItems.source })
    .from(memoryItems)
    .where(isShadow)
    .all();
  if (shadows.length === 0) return;
  const { id, linkedMemoryItems, linkedKnowledgeIds } = agents;
  const everyAgent = db.select({ id, linkedMemoryItems, linkedKnowledgeIds }).from(agents).all();
  // This return comes before the cleanup as well, so without agents the shadow rows stay.
  if (everyAgent.length === 0) return;

  const unitOf = new Map(shadows.map((shadow) => [shadow.id, SHADOW_SOURCE.exec(shadow.source)?.[1]]));
  const changed = everyAgent.flatMap((agent) => {
    const linked = texts(agent.linkedMemoryItems);
    // With `m1` standing for `claim:12`, the pins `['m1', 'x']` give the unit `claim:12`, while
    // `x` remains a memory link. Ids that are not shadows add nothing.
    const units = linked.flatMap((item) => unitOf.get(item) ?? []);
    if (units.length === 0) return [];
    return [
      {
        id: agent.id,
        linkedMemoryItems: linked.filter((item) => !unitOf.get(item)),
        linkedKnowledgeIds: [...new Set([...texts(agent.linkedKnowledgeIds), ...units])],
      },
    ];
  });
  // Has to come before the delete below, since the shadow rows hold the only mapping from pin to
  // knowledge id used here. If it throws, they are still there for another run.
  db.transaction((tx) => {
    for (const { id: agentId, ...links } of changed) {
      tx.update(agents).set(links).where(eq(agents.id, agentId)).run();
    }
  });
  if (changed.length > 0) {
    log.info(`[db] Migrated ${changed.length} agent(s) from shadow-row pins to linked_knowledge_ids`);
  }

  // The links are already saved, so a failed delete is only logged. The next run finds the shadows
  // again, no agent that pins them, and just retries the delete.
  try {
    const { changes } = db.delete(memoryItems).where(isShadow).run();
    log.info(`[db] Deleted ${changes} orphaned compat shadow memory_items`);
  } catch (err) {
    log.warn({ err }, '[db] Shadow row cleanup failed (non-fatal):');
  }
}

/** Merges the two lists of documents that agents used to link into the one that they link now. */
export function mergeAgentLinkedKnowledgeDocs(db: QueryBuilder): void {
  const { id, linkedKnowledgeDocIds, linkedGuidelines, linkedContextFiles } = agents;
  const changed = db
    .select({ id, linkedKnowledgeDocIds, linkedGuidelines, linkedContextFiles })
    .from(agents)
    .where(or(sql`${linkedGuidelines} <> '[]'`, sql`${linkedContextFiles} <> '[]'`))
    .all()
    .flatMap((agent) => {
      // Guidelines come first and duplicates collapse: `['a', 'b']` and `['b', 'c']` give `a, b,
      // c`. An agent that already has documents in the new list is passed over, which also covers
      // agents merged by an earlier run, as the old lists are not cleared.
      const merged = new Set(texts([...agent.linkedGuidelines, ...agent.linkedContextFiles]));
      return agent.linkedKnowledgeDocIds.length === 0 && merged.size > 0
        ? [{ id: agent.id, linkedKnowledgeDocIds: [...merged] }]
        : [];
    });
  if (changed.length === 0) return;
  db.transaction((tx) => {
    for (const { id: agentId, ...links } of changed) {
      tx.update(agents).set(links).where(eq(agents.id, agentId)).run();
    }
  });
  log.info(
    `[db] Merged linked guidelines/context into linked_knowledge_doc_ids for ${changed.length} agent(s)`,
  );
}
