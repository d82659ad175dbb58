/** The acts on company facts that are claims: one value for a field of an entity. */
import { and, eq, inArray, sql } from 'drizzle-orm';
import { getDb, knowledgeClaims, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { AUTHORITY_CONFIDENCE, type ContextAuthority } from '#shared/knowledge/index.ts';
import type { KnowledgeClaim } from '../graph/claims.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { appendEvent, notifyStateChange } from './ledger.ts';
import { requireEntity } from './stateEntities.ts';

/**
 * The three together name one slot: the entity is the claim's subject and the field its predicate.
 */
interface Field {
  workspaceId: string;
  entityId: string;
  field: string;
}

interface FactInput extends Field {
  value: string;
  authority: ContextAuthority;
}

/**
 * For comparison, not for storage: " Net  30 Days" and "net 30 days" count as equal, while the
 * claim keeps the spelling that it came with.
 */
export const normalizeFactValue = (value: string): string =>
  value.trim().toLowerCase().replaceAll(/\s+/g, ' ');

/**
 * The rowid order makes the first claim a stable choice, which setFact and retireFact log as the
 * old value.
 */
const claimsOf = ({ workspaceId, entityId, field }: Field, statuses: KnowledgeClaim['status'][]) =>
  getDb()
    .select()
    .from(knowledgeClaims)
    .where(
      and(
        eq(knowledgeClaims.workspaceId, workspaceId),
        eq(knowledgeClaims.subjectEntityId, entityId),
        eq(knowledgeClaims.predicate, field),
        inArray(knowledgeClaims.status, statuses),
      ),
    )
    .orderBy(sql`rowid`)
    .all();

/** Not through the graph's writer, which would reinforce an equal claim and leave its authority as it was. */
function insertClaim(fact: FactInput, status: 'active' | 'candidate'): string {
  const { workspaceId, entityId, field, value, authority } = fact;
  // Throws for an entity that is unknown, merged away or in another workspace, so no claim is
  // inserted for it.
  const { canonicalName } = requireEntity(workspaceId, entityId);
  const id = generateId();
  const now = timestamp();
  getDb()
    .insert(knowledgeClaims)
    .values({
      id,
      workspaceId,
      subjectEntityId: entityId,
      predicate: field,
      objectValue: value,
      statement: `${canonicalName} — ${field}: ${value}`,
      confidence: AUTHORITY_CONFIDENCE[authority],
      authority,
      status,
      createdAt: now,
      updatedAt: now,
      lastReinforcedAt: now,
    })
    .run();
  return id;
}

/**
 * The replaced claims stay in the table and point to the claim that took their place.
 */
function supersede(claims: readonly { id: string }[], supersededBy: string): void {
  const ids = claims.map(({ id }) => id);
  getDb()
    .update(knowledgeClaims)
    .set({ status: 'superseded', supersededBy, updatedAt: timestamp() })
    .where(inArray(knowledgeClaims.id, ids))
    .run();
}

/** Makes the value the field's current one, in place of the earlier ones and of the proposal that it came from. */
export function setFact(fact: FactInput, proposal?: { id: string }): { claimId: string } {
  const { workspaceId, entityId, field, value } = fact;
  const claimId = getDb().transaction(() => {
    // Has to be read before the insert: afterwards the new claim would be among the active ones
    // and be superseded by itself.
    const replaced = claimsOf(fact, ['active']);
    const id = insertClaim(fact, 'active');
    // A proposal is still a candidate and so is not among the active claims. Without adding it
    // here, it would go on waiting after it was confirmed.
    supersede(proposal ? [...replaced, proposal] : replaced, id);
    const oldValue = replaced[0]?.objectValue;
    appendEvent({ workspaceId, entityId, eventType: 'fact_changed', field, oldValue, newValue: value });
    return id;
  });
  // Sent after the transaction, so that listeners are not told of a change that was rolled back.
  notifyStateChange({ workspaceId, entityId, kind: 'fact_set' });
  return { claimId };
}

/** Null for a value that is blank, current, pending, or that the owner has rejected or retired. */
export function proposeFact(
  proposal: Field & { value: string; quote?: string | undefined },
): { claimId: string } | null {
  const { workspaceId, entityId, field } = proposal;
  const value = proposal.value.trim();
  if (!value) return null;
  requireEntity(workspaceId, entityId);
  // Superseded claims are left out, so a value that was once replaced can be proposed again. If
  // Berlin has replaced Munich, " berlin " gives null and Munich becomes a candidate.
  const known = claimsOf(proposal, ['active', 'candidate', 'archived']);
  if (known.some((claim) => normalizeFactValue(claim.objectValue ?? '') === normalizeFactValue(value))) {
    return null;
  }
  return getDb().transaction(() => {
    // The field's active value stays in force until the proposal is confirmed.
    const claimId = insertClaim({ workspaceId, entityId, field, value, authority: 'observed' }, 'candidate');
    const quote = proposal.quote?.trim();
    // The quote is stored after the claim because the source refers to the claim's ID. A blank
    // quote leaves the claim without evidence.
    if (quote) {
      const { sourceId } = knowledgeCore.captureSource({
        workspaceId,
        kind: 'manual',
        refTable: 'knowledge_claims',
        refId: claimId,
        content: quote,
        metadata: { capturedBy: 'company_state_extraction' },
      });
      knowledgeCore.linkEvidence({ workspaceId, targetType: 'claim', targetId: claimId, sourceId });
    }
    const newValue = { field, value, authority: 'observed', candidate: true };
    appendEvent({ workspaceId, entityId, eventType: 'created', field, newValue });
    return { claimId };
  });
}

export function candidateClaim(
  workspaceId: string,
  claimId: string,
): KnowledgeClaim & { subjectEntityId: string } {
  const claim = knowledgeCore.getClaim(claimId);
  // One error covers a claim that is unknown, foreign, without a subject or no longer pending. A
  // second confirmation of the same proposal therefore ends here, as the first has superseded it.
  if (claim?.workspaceId !== workspaceId || claim.status !== 'candidate' || !claim.subjectEntityId) {
    throw new ServiceError('NOT_FOUND', 'company-state: not a pending fact');
  }
  // The check above narrows the property but not the type of the whole claim, so the ID is set
  // again for the return type.
  return { ...claim, subjectEntityId: claim.subjectEntityId };
}

export function confirmProposedFact(workspaceId: string, claimId: string): { claimId: string } {
  const claim = candidateClaim(workspaceId, claimId);
  const { subjectEntityId: entityId, predicate: field, objectValue } = claim;
  // Inserts a new claim with the owner's authority instead of raising the candidate's, so the
  // returned ID differs from the one passed in.
  return setFact(
    { workspaceId, entityId, field, value: objectValue ?? '', authority: 'user_confirmed' },
    claim,
  );
}

export function rejectProposedFact(workspaceId: string, claimId: string): void {
  const { subjectEntityId: entityId, predicate: field, objectValue } = candidateClaim(workspaceId, claimId);
  getDb().transaction(() => {
    // Archived rather than deleted, so that proposeFact still finds the value and does not bring
    // it up again.
    knowledgeCore.archiveClaim(claimId);
    // The wrapper tells a rejected proposal from a lost value in the ledger: the field's active
    // value has not changed.
    const oldValue = { candidate: objectValue };
    appendEvent({ workspaceId, entityId, eventType: 'fact_changed', field, oldValue, newValue: null });
  });
}

/** False when the field had no value. */
export function retireFact(workspaceId: string, entityId: string, field: string): boolean {
  // Pending proposals for the field are not touched.
  const retired = claimsOf({ workspaceId, entityId, field }, ['active']);
  if (retired.length === 0) return false;
  getDb().transaction(() => {
    for (const { id } of retired) knowledgeCore.archiveClaim(id);
    const oldValue = retired[0]?.objectValue;
    appendEvent({ workspaceId, entityId, eventType: 'fact_changed', field, oldValue, newValue: null });
  });
  notifyStateChange({ workspaceId, entityId, kind: 'fact_set' });
  return true;
}
