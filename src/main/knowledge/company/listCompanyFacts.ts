/*
 * Collects for one workspace what the owner can act on: confirmed labelled facts with their place
 * in the briefing, pending ones, and the established entities of the state types, sorted by name.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { getDb, knowledgeEntities as entities } from '#main/db/index.ts';
import { STATE_ENTITY_TYPES } from '#shared/knowledge/index.ts';
import { isEstablished } from '../graph/entities.ts';
import {
  listOrganizationFactCandidates,
  organizationFactsBudget,
  ownOrganizationEntityId,
} from './organizationFacts.ts';
import { isVouchedFor } from './stateEntities.ts';

/** All that the owner can confirm, reword or retire: the labelled facts, and those that are entities. */
export function listCompanyFacts(workspaceId: string) {
  // Null until a first fact is saved or proposed, and then the filter below drops no row.
  // Afterwards it keeps out the entity that merely carries the labelled facts.
  const ownId = ownOrganizationEntityId(workspaceId);
  const rows = getDb()
    .select()
    .from(entities)
    .where(
      and(
        eq(entities.workspaceId, workspaceId),
        inArray(entities.status, ['active', 'candidate']),
        inArray(entities.type, STATE_ENTITY_TYPES),
      ),
    )
    .orderBy(entities.canonicalName)
    .all();
  // An entity still in status `candidate` is listed with `isConfirmed` false.
  return {
    about: organizationFactsBudget(workspaceId),
    proposed: listOrganizationFactCandidates(workspaceId),
    entities: rows
      .filter((entity) => entity.id !== ownId && isEstablished(entity))
      .map((entity) => ({
        id: entity.id,
        type: entity.type,
        name: entity.canonicalName,
        summary: entity.summary,
        isConfirmed: entity.status === 'active' && isVouchedFor(entity),
      })),
  };
}
