/** The acts on company facts that are entities of the graph: a product, a certification, a customer. */
import { and, eq, ne } from 'drizzle-orm';
import { getDb, knowledgeEntities, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  AUTHORITY_CONFIDENCE,
  type ContextAuthority,
  satisfiesAuthority,
  STATE_ENTITY_TYPES,
  type StateEntityType,
} from '#shared/knowledge/index.ts';
import {
  isEstablished as isCompanyFact,
  type KnowledgeEntity,
  namesOf,
  updateEntity,
} from '../graph/entities.ts';
import { findEntityByKeys } from '../graph/entityKeyIndex.ts';
import { aliasesBeside, entityNameSet, normalizeEntityName } from '../graph/entityNames.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { appendEvent, notifyStateChange } from './ledger.ts';

const log = createLogger('company-state');

const MIN_ALIAS_CHARS = 2;

/** Its message is for the owner, in the dialog in which the fact is edited. */
export class CompanyStateEditError extends ServiceError {
  constructor(message: string) {
    super('BAD_REQUEST', message);
  }
}

/** More than a model's reading stands behind it. What was only observed is a company fact, but not this. */
export const isVouchedFor = ({ authority, affirmedAt }: KnowledgeEntity): boolean =>
  affirmedAt !== null || (authority !== null && authority !== 'observed');

export function requireEntity(workspaceId: string, entityId: string): KnowledgeEntity {
  const entity = knowledgeCore.getEntity(entityId);
  // What was merged into another entity is an empty shell.
  if (entity?.workspaceId !== workspaceId || entity.status === 'superseded') {
    throw new ServiceError('NOT_FOUND', 'company-state: unknown entity');
  }
  return entity;
}

function requireCompanyFact(workspaceId: string, entityId: string): KnowledgeEntity {
  const entity = requireEntity(workspaceId, entityId);
  if (!isCompanyFact(entity)) throw new ServiceError('BAD_REQUEST', 'company-state: not a company fact');
  return entity;
}

export interface CaptureInput {
  workspaceId: string;
  type: StateEntityType;
  name: string;
  note?: string | null | undefined;
  authority: ContextAuthority;
  /** A new name waits for the owner, and a known one keeps its status. */
  asCandidate?: boolean;
}

/** Adds a fact, or joins the entity of that name. An authority is never lowered. */
export function captureStateEntity(input: CaptureInput): { entityId: string } {
  const { workspaceId, type } = input;
  const name = input.name.trim();
  if (!name) throw new ServiceError('BAD_REQUEST', 'company-state: entity name is required');
  const { entityId, authority } = getDb().transaction(() => writeCapture({ ...input, name }));
  log.info({ workspaceId, entityId, type, authority }, 'company-state: captured entity');
  notifyStateChange({ workspaceId, entityId, kind: 'captured' });
  return { entityId };
}

function writeCapture({ workspaceId, type, name, asCandidate, ...given }: CaptureInput) {
  const note = given.note?.trim() || undefined;
  const priorId = findEntityByKeys(workspaceId, entityNameSet(name), false);
  const prior = priorId === undefined ? null : knowledgeCore.getEntity(priorId);
  const wasVouchedFor = prior !== null && isVouchedFor(prior);
  const isObserved = given.authority === 'observed';

  const entityId = knowledgeCore.upsertEntity({
    workspaceId,
    type,
    canonicalName: name,
    // Agents take the note of a confirmed fact for confirmed: a web page must not write it.
    summary: wasVouchedFor && isObserved ? undefined : note,
    confidence: AUTHORITY_CONFIDENCE[given.authority],
  });
  const { sourceId } = knowledgeCore.captureSource({
    workspaceId,
    kind: 'manual',
    refTable: 'knowledge_entities',
    refId: entityId,
    content: `${type}: ${name}${note ? ` — ${note}` : ''}`,
    metadata: { capturedBy: 'company_state' },
  });
  knowledgeCore.linkEvidence({ workspaceId, targetType: 'entity', targetId: entityId, sourceId });

  const now = timestamp();
  const kept = prior?.authority && satisfiesAuthority(prior.authority, given.authority) && prior.authority;
  const authority = kept || given.authority;
  updateEntity(entityId, {
    ...(!kept && { authority, authorityAt: now }),
    ...(authority === 'user_confirmed' && { affirmedAt: now }),
    // Under a type that a model guessed, the owner's fact would be missing from its category.
    ...(!isObserved && (!prior?.authority || !wasVouchedFor) && { type }),
    status: asCandidate ? (prior?.status ?? 'candidate') : 'active',
  });
  const newValue = { type, name, authority };
  appendEvent({ workspaceId, entityId, eventType: 'created', newValue, sourceRef: sourceId });
  return { entityId, authority };
}

/** The owner's word, whatever the entity was before. It also starts the time until it is stale anew. */
export function confirmStateEntity(workspaceId: string, entityId: string): void {
  const { status, authority: oldValue } = requireEntity(workspaceId, entityId);
  const now = timestamp();
  getDb().transaction(() => {
    updateEntity(entityId, {
      authority: 'user_confirmed',
      authorityAt: now,
      affirmedAt: now,
      updatedAt: now,
      status: 'active',
    });
    const eventType = status === 'candidate' ? 'promoted' : 'authority_changed';
    appendEvent({ workspaceId, entityId, eventType, oldValue, newValue: 'user_confirmed' });
  });
  notifyStateChange({ workspaceId, entityId, kind: 'confirmed' });
}

/** Marks it as no longer true, or as never having been. */
export function deprecateStateEntity(workspaceId: string, entityId: string, reason = 'deprecated'): void {
  const { status } = requireEntity(workspaceId, entityId);
  getDb().transaction(() => {
    updateEntity(entityId, { status: 'deprecated' });
    appendEvent({ workspaceId, entityId, eventType: 'deprecated', oldValue: status, newValue: reason });
  });
  notifyStateChange({ workspaceId, entityId, kind: 'deprecated' });
}

/** What is left out stays; a blank or null note removes the note. */
export function editStateEntity(
  workspaceId: string,
  entityId: string,
  edit: { name?: string | undefined; note?: string | null | undefined },
): void {
  const entity = requireCompanyFact(workspaceId, entityId);
  const oldValue = { name: entity.canonicalName, note: entity.summary };
  const newValue = {
    name: edit.name?.trim() ?? oldValue.name,
    note: edit.note === undefined ? oldValue.note : edit.note?.trim() || null,
  };
  if (!newValue.name) throw new CompanyStateEditError('A fact needs a name.');
  const changed = (['name', 'note'] as const).filter((part) => newValue[part] !== oldValue[part]);
  if (changed.length === 0) return;

  getDb().transaction(() => {
    if (changed.includes('name')) rename(entity, newValue.name);
    // Also when it is unchanged: a namesake's summary is nothing that the owner confirmed.
    updateEntity(entityId, { summary: newValue.note });
    const field = changed.join(',');
    appendEvent({ workspaceId, entityId, eventType: 'fact_changed', field, oldValue, newValue });
  });
  notifyStateChange({ workspaceId, entityId, kind: 'edited' });
}

/** Takes in what the graph knows under the new name, and keeps the old one as an alias. */
function rename({ id, workspaceId }: KnowledgeEntity, name: string): void {
  const key = normalizeEntityName(name);
  const namesakes = getDb()
    .select()
    .from(knowledgeEntities)
    .where(
      and(
        eq(knowledgeEntities.workspaceId, workspaceId),
        ne(knowledgeEntities.type, 'tool'),
        ne(knowledgeEntities.id, id),
      ),
    )
    .all()
    .filter((other) => namesOf(other).some((form) => normalizeEntityName(form) === key));
  const fact = namesakes.find(isCompanyFact);
  if (fact) {
    const state = fact.status === 'deprecated' ? ' marked no longer true' : '';
    throw new CompanyStateEditError(`“${fact.canonicalName}” is already a fact${state}.`);
  }
  for (const namesake of namesakes) knowledgeCore.mergeEntities(workspaceId, id, namesake.id);
  const forms = namesOf(requireEntity(workspaceId, id)).filter(
    (form) => form.trim().length >= MIN_ALIAS_CHARS,
  );
  updateEntity(id, { canonicalName: name, aliases: JSON.stringify(aliasesBeside(name, forms)) });
}

/** Puts a fact into another category. */
export function moveStateEntity(workspaceId: string, entityId: string, toType: string): void {
  const { type: oldValue } = requireCompanyFact(workspaceId, entityId);
  const type = STATE_ENTITY_TYPES.find((supported) => supported === toType);
  if (!type) throw new ServiceError('BAD_REQUEST', `company-state: unsupported type ${toType}`);
  if (type === oldValue) return;
  getDb().transaction(() => {
    updateEntity(entityId, { type });
    appendEvent({
      workspaceId,
      entityId,
      eventType: 'fact_changed',
      field: 'type',
      oldValue,
      newValue: type,
    });
  });
  notifyStateChange({ workspaceId, entityId, kind: 'edited' });
}
