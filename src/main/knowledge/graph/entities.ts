/*
 * Stores the entities of the knowledge graph and keeps one row for what is mentioned under several
 * names. upsertEntity looks for a shared name through the key index, then either merges the
 * mention into the row it found or inserts a new one. What a merge may change depends on authority
 * and affirmedAt, the two marks by which the owner's word outweighs later mentions.
 */
import { eq } from 'drizzle-orm';
import { getDb, knowledgeEntities, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { findEntityByKeys } from './entityKeyIndex.ts';
import { aliasesBeside, entityNameSet, pickCanonicalName, safeParseStringArray } from './entityNames.ts';

export type KnowledgeEntity = typeof knowledgeEntities.$inferSelect;
export type EntityType = KnowledgeEntity['type'];

export interface EntityInput {
  workspaceId: string;
  type: EntityType;
  canonicalName: string;
  aliases?: readonly string[];
  summary?: string | null;
  /**
   * Left out, it counts as 0, so such a mention never raises the stored confidence or changes the
   * type.
   */
  confidence?: number;
  /** A model wrote the summary: it does not replace the note of a company fact. */
  extracted?: boolean;
}

/** The owner vouched for it, or it stands on the ladder of authority. */
export const isEstablished = (entity: Pick<KnowledgeEntity, 'authority' | 'affirmedAt'>): boolean =>
  entity.authority !== null || entity.affirmedAt !== null;

export const namesOf = (entity: KnowledgeEntity): string[] => [
  entity.canonicalName,
  ...safeParseStringArray(entity.aliases),
];

export const getEntity = (id: string): KnowledgeEntity | null =>
  getDb().select().from(knowledgeEntities).where(eq(knowledgeEntities.id, id)).get() ?? null;

/**
 * The changes are spread last, so a caller can supply its own updatedAt. Changed names are picked
 * up by the key index at its next lookup.
 */
export function updateEntity(id: string, changes: Partial<KnowledgeEntity>): void {
  getDb()
    .update(knowledgeEntities)
    .set({ updatedAt: timestamp(), ...changes })
    .where(eq(knowledgeEntities.id, id))
    .run();
}

/**
 * Makes the entity established and from then on keeps seenAgain from changing its type.
 */
export function affirmEntity(id: string): void {
  const now = timestamp();
  updateEntity(id, { affirmedAt: now, updatedAt: now });
}

/** Folds the entity into the oldest one that shares a name with it, or creates it. */
export function upsertEntity(input: EntityInput): string {
  const { workspaceId, type, canonicalName, aliases = [] } = input;
  // Aliases count as much as the name itself. Tools are kept apart, so a tool and a company with
  // the same name remain two entities.
  const matchId = findEntityByKeys(workspaceId, entityNameSet(canonicalName, aliases), type === 'tool');
  const match = matchId === undefined ? null : getEntity(matchId);
  if (match) {
    updateEntity(match.id, seenAgain(match, input));
    return match.id;
  }
  const id = generateId();
  const now = timestamp();
  getDb()
    .insert(knowledgeEntities)
    .values({
      id,
      workspaceId,
      type,
      canonicalName: canonicalName.trim(),
      aliases: JSON.stringify(aliases),
      summary: input.summary ?? null,
      // No opinion, which the column's default would not say.
      confidence: input.confidence ?? 0,
      createdAt: now,
      updatedAt: now,
      lastSeenAt: now,
    })
    .run();
  return id;
}

/**
 * Works out the row after another mention. A name backed by authority stays; otherwise
 * pickCanonicalName chooses between the old and the new one.
 */
function seenAgain(stored: KnowledgeEntity, input: EntityInput): Partial<KnowledgeEntity> {
  const canonicalName = stored.authority
    ? stored.canonicalName
    : pickCanonicalName(stored.canonicalName, input.canonicalName);
  // Includes both canonical names, so the one that was not picked is still offered as an alias.
  const forms = [...namesOf(stored), input.canonicalName, ...(input.aliases ?? [])];
  const confidence = Math.max(stored.confidence, input.confidence ?? 0);
  // The type follows a surer mention only while the entity was seen at most once and never
  // affirmed. Stored at 0.6, it yields to 0.8 but not to another 0.6.
  const takesType = stored.mentionCount <= 1 && stored.affirmedAt === null && confidence > stored.confidence;
  // Protects an existing note only; if there is none, the extracted summary is taken. In all other
  // cases a new summary replaces the old, and a missing one leaves it.
  const keepsNote = input.extracted && stored.authority !== null && stored.summary !== null;
  const now = timestamp();
  return {
    canonicalName,
    aliases: JSON.stringify(aliasesBeside(canonicalName, forms)),
    type: takesType ? input.type : stored.type,
    confidence,
    summary: keepsNote ? stored.summary : (input.summary ?? stored.summary),
    mentionCount: stored.mentionCount + 1,
    updatedAt: now,
    lastSeenAt: now,
  };
}
