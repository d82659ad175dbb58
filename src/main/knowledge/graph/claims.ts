import { and, eq, ne, sql } from 'drizzle-orm';
import { getDb, knowledgeClaims, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';

const log = createLogger('knowledge-core');

export const DEFAULT_CLAIM_CONFIDENCE = 0.8;
const REINFORCEMENT = 0.05;
const CORRECTION_CONFIDENCE = 0.95;

export type KnowledgeClaim = typeof knowledgeClaims.$inferSelect;

export interface ClaimScope {
  projectId?: string;
  agentId?: string;
  topic?: string;
  contextFileId?: string;
}

export interface ClaimInput {
  workspaceId: string;
  subjectEntityId?: string | null;
  predicate: string;
  objectEntityId?: string | null;
  objectValue?: string | null;
  statement: string;
  scope?: ClaimScope;
  confidence?: number;
  temporalValidity?: { validFrom?: string; validUntil?: string };
}

export const clampToUnit = (value: number): number => Math.min(1, Math.max(0, value));

export const getClaim = (id: string): KnowledgeClaim | null =>
  getDb().select().from(knowledgeClaims).where(eq(knowledgeClaims.id, id)).get() ?? null;

export const listClaimsForEntity = (entityId: string): KnowledgeClaim[] =>
  getDb()
    .select()
    .from(knowledgeClaims)
    .where(and(eq(knowledgeClaims.subjectEntityId, entityId), eq(knowledgeClaims.status, 'active')))
    .all();

function updateClaim(id: string, changes: Partial<KnowledgeClaim>): void {
  getDb()
    .update(knowledgeClaims)
    .set({ updatedAt: timestamp(), ...changes })
    .where(eq(knowledgeClaims.id, id))
    .run();
}

/** The oldest active claim with the same subject, predicate and object, however it is worded. */
export function findActiveDuplicate(input: ClaimInput, exceptId?: string): KnowledgeClaim | null {
  const { subjectEntityId = null, predicate, objectEntityId = null, objectValue = null } = input;
  // With neither subject nor object only the wording tells two claims apart.
  const isShapeless = subjectEntityId === null && objectEntityId === null && objectValue === null;
  return (
    getDb()
      .select()
      .from(knowledgeClaims)
      .where(
        and(
          eq(knowledgeClaims.workspaceId, input.workspaceId),
          // A plus sign hides a column's index. The subject narrows most, and without one the predicate.
          sql`+${knowledgeClaims.status} = 'active'`,
          sql`+${knowledgeClaims.objectEntityId} IS ${objectEntityId}`,
          subjectEntityId === null
            ? sql`+${knowledgeClaims.subjectEntityId} IS NULL AND ${knowledgeClaims.predicate} = ${predicate}`
            : sql`${knowledgeClaims.subjectEntityId} = ${subjectEntityId} AND +${knowledgeClaims.predicate} = ${predicate}`,
          sql`${knowledgeClaims.objectValue} IS ${objectValue}`,
          isShapeless ? eq(knowledgeClaims.statement, input.statement) : undefined,
          exceptId === undefined ? undefined : ne(knowledgeClaims.id, exceptId),
        ),
      )
      .orderBy(sql`rowid`)
      .get() ?? null
  );
}

/** Writes the claim, or reinforces the active one of the same shape. */
export const writeClaim = (input: ClaimInput): string => storeClaim(input, findActiveDuplicate(input));

function storeClaim(input: ClaimInput, duplicate: KnowledgeClaim | null): string {
  const now = timestamp();
  if (duplicate) {
    // A company fact keeps the words in which it was confirmed.
    const saysMore = duplicate.authority === null && input.statement.length > duplicate.statement.length;
    updateClaim(duplicate.id, {
      confidence: clampToUnit(duplicate.confidence + REINFORCEMENT),
      ...(saysMore && { statement: input.statement }),
      lastReinforcedAt: now,
      updatedAt: now,
    });
    return duplicate.id;
  }
  const id = generateId();
  getDb()
    .insert(knowledgeClaims)
    .values({
      ...input,
      id,
      scope: input.scope ? JSON.stringify(input.scope) : null,
      temporalValidity: input.temporalValidity ? JSON.stringify(input.temporalValidity) : null,
      confidence: input.confidence ?? DEFAULT_CLAIM_CONFIDENCE,
      createdAt: now,
      updatedAt: now,
      lastReinforcedAt: now,
    })
    .run();
  return id;
}

/** Corrects the wording of a claim. Answers the id of the claim that carries the correction. */
export function supersedeClaim(oldClaimId: string, statement: string): string {
  const old = getClaim(oldClaimId);
  if (!old) throw new Error(`knowledge-core: claim ${oldClaimId} not found`);
  if (old.status === 'candidate') throw new Error(`knowledge-core: claim ${oldClaimId} is awaiting review`);
  // Its value counts, not its wording, and its changes belong in the ledger.
  if (old.authority) throw new Error(`knowledge-core: claim ${oldClaimId} is a company fact`);
  const { workspaceId, subjectEntityId, predicate, objectEntityId, objectValue } = old;
  const shape = { workspaceId, subjectEntityId, predicate, objectEntityId, objectValue };
  const correction = { ...shape, statement, confidence: CORRECTION_CONFIDENCE };
  return getDb().transaction(() => {
    const id = storeClaim(correction, findActiveDuplicate(correction, oldClaimId));
    updateClaim(oldClaimId, { status: 'superseded', supersededBy: id });
    return id;
  });
}

export function archiveClaim(id: string): void {
  updateClaim(id, { status: 'archived' });
}

/** Never fails. Approval counts as seeing the claim again, and so holds its decay off. */
export function bumpClaimConfidence(id: string, delta: number): void {
  try {
    const claim = getClaim(id);
    if (!claim) return;
    updateClaim(id, {
      confidence: clampToUnit(claim.confidence + delta),
      ...(delta > 0 && { lastReinforcedAt: timestamp() }),
    });
  } catch (err) {
    log.warn({ err, claimId: id }, 'knowledge-core: bumpClaimConfidence failed (non-fatal)');
  }
}
