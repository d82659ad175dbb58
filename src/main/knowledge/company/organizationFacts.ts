/** Short labelled facts about the owner's own business, which every agent is told. */
import { and, desc, eq, sql } from 'drizzle-orm';
import { z } from 'zod';
import {
  getDb,
  getSetting,
  knowledgeClaims,
  knowledgeEvidence,
  knowledgeGaps,
  knowledgeSources,
  upsertSetting,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ContextAuthority } from '#shared/knowledge/index.ts';
import type { KnowledgeClaim } from '../graph/claims.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { captureStateEntity } from './stateEntities.ts';
import { normalizeFactValue, proposeFact, retireFact, setFact } from './stateFacts.ts';

const log = createLogger('organization-facts');

const ORG_ENTITY_NAME = 'Our organization';
const ENTITY_SETTING_KEY = 'knowledge.organizationEntityId';
const LABELS_SETTING_KEY = 'knowledge.organizationFactLabels';
const CONFIRMED: ReadonlySet<ContextAuthority | null> = new Set(['user_confirmed', 'system_of_record']);

export const MAX_FACT_LABEL_CHARS = 80;
const MAX_VALUE_CHARS = 1000;
/** It counts the characters of the whole block. */
export const ORGANIZATION_FACTS_CAP = 6000;
const BLOCK_HEADER = "# Facts about the owner's business (confirmed by the owner)";
const BLOCK_FOOTER =
  'Rely on these facts and do not ask for them again. They hold over older notes, memories and documents.';

/** A label and the key that was made from it give the same key. "C++" and "C#" stay two. */
export function normalizeFactKey(labelOrKey: string): string {
  const text = labelOrKey.normalize('NFKC').toLowerCase();
  const words = text.match(/[\p{L}\p{M}\p{N}+#]+/gu) ?? text.match(/[^\s_]+/g) ?? ['fact'];
  return words.join('_');
}

export const ownOrganizationEntityId = (workspaceId: string): string | null =>
  getSetting(workspaceId, ENTITY_SETTING_KEY);

export function ensureOrganizationEntity(workspaceId: string): string {
  const storedId = ownOrganizationEntityId(workspaceId);
  if (storedId && knowledgeCore.getEntity(storedId)?.workspaceId === workspaceId) return storedId;
  const { entityId } = captureStateEntity({
    workspaceId,
    type: 'organization',
    name: ORG_ENTITY_NAME,
    note: "The workspace owner's own organization — facts confirmed on Home land here.",
    authority: 'user_confirmed',
  });
  upsertSetting(workspaceId, ENTITY_SETTING_KEY, entityId);
  return entityId;
}

const StoredLabelsSchema = z.array(z.tuple([z.string(), z.string()]));

function storedLabels(workspaceId: string): [factKey: string, label: string][] {
  const stored = getSetting(workspaceId, LABELS_SETTING_KEY);
  try {
    return StoredLabelsSchema.parse(JSON.parse(stored ?? '[]'));
  } catch (err) {
    log.warn({ err, workspaceId }, 'The labels of the organization facts are unreadable (non-fatal)');
    return [];
  }
}

function writeLabel(workspaceId: string, factKey: string, label: string): void {
  if (!label.trim()) return;
  const labels = new Map(storedLabels(workspaceId)).set(factKey, label.trim().slice(0, MAX_FACT_LABEL_CHARS));
  upsertSetting(workspaceId, LABELS_SETTING_KEY, JSON.stringify([...labels]));
}

/** By fact key: as the owner or the extraction named a fact, else as the question that asked for it did. */
export function organizationFactLabels(workspaceId: string): Map<string, string> {
  const asked = getDb()
    .select({ factKey: knowledgeGaps.factKey, label: knowledgeGaps.label })
    .from(knowledgeGaps)
    .where(eq(knowledgeGaps.workspaceId, workspaceId))
    .all()
    .map(({ factKey, label }) => [factKey, label.slice(0, MAX_FACT_LABEL_CHARS)] as const);
  return new Map([...asked, ...storedLabels(workspaceId)]);
}

const labelFor = (factKey: string, labels: ReadonlyMap<string, string>): string =>
  labels.get(factKey) || factKey.charAt(0).toUpperCase() + factKey.slice(1).replaceAll('_', ' ');

/** The owner's answer, in place of the key's earlier value. A label serves as a key too. */
export function saveOrganizationFact(workspaceId: string, key: string, answer: string, label = '') {
  const value = answer.trim().slice(0, MAX_VALUE_CHARS);
  if (!value) throw new ServiceError('BAD_REQUEST', 'organization-facts: an answer is required');
  const factKey = normalizeFactKey(key);
  const entityId = ensureOrganizationEntity(workspaceId);
  const { claimId } = setFact({ workspaceId, entityId, field: factKey, value, authority: 'user_confirmed' });
  writeLabel(workspaceId, factKey, label);
  log.info({ workspaceId, factKey }, 'organization fact saved');
  return { claimId, entityId, factKey };
}

/**
 * The owner's correction of a reply names every claim that the reply drew on. It becomes the value of a company
 * fact only when it can mean no other: that is the reply's only claim, or the correction says its label.
 */
export function correctCompanyFact(claim: KnowledgeClaim, correction: string, isOnlyClaim: boolean): void {
  const { workspaceId, subjectEntityId: entityId, predicate: field } = claim;
  const isNamed = `_${normalizeFactKey(correction)}_`.includes(`_${normalizeFactKey(field)}_`);
  const value = correction.trim().slice(0, MAX_VALUE_CHARS);
  if (entityId && value && (isOnlyClaim || isNamed))
    setFact({ workspaceId, entityId, field, value, authority: 'user_confirmed' });
}

export function retireOrganizationFact(workspaceId: string, key: string): boolean {
  const entityId = ownOrganizationEntityId(workspaceId);
  const factKey = normalizeFactKey(key);
  if (!entityId || !retireFact(workspaceId, entityId, factKey)) return false;
  log.info({ workspaceId, factKey }, 'organization fact retired');
  return true;
}

/** True when a fact now waits for the owner that did not before. */
export function proposeOrganizationFact(
  workspaceId: string,
  label: string,
  value: string,
  quote?: string,
): boolean {
  const field = normalizeFactKey(label);
  const entityId = ensureOrganizationEntity(workspaceId);
  if (!proposeFact({ workspaceId, entityId, field, value: value.slice(0, MAX_VALUE_CHARS), quote })) {
    return false;
  }
  if (!organizationFactLabels(workspaceId).has(field)) writeLabel(workspaceId, field, label);
  return true;
}

function ownClaims(
  workspaceId: string,
  status: KnowledgeClaim['status'],
  newestBy: 'createdAt' | 'updatedAt',
): KnowledgeClaim[] {
  const entityId = ownOrganizationEntityId(workspaceId);
  if (!entityId) return [];
  return (
    getDb()
      .select()
      .from(knowledgeClaims)
      // The plus signs keep the search on the subject's index: this runs for every turn.
      .where(
        and(
          eq(knowledgeClaims.subjectEntityId, entityId),
          sql`+${knowledgeClaims.workspaceId} = ${workspaceId} AND +${knowledgeClaims.status} = ${status}`,
        ),
      )
      .orderBy(desc(knowledgeClaims[newestBy]), sql`rowid DESC`)
      .all()
  );
}

/** The confirmed ones, newest first. */
export const listOrganizationFacts = (workspaceId: string) =>
  ownClaims(workspaceId, 'active', 'updatedAt').flatMap(
    ({ predicate, objectValue, authority, updatedAt }) => {
      const value = objectValue?.trim();
      return value && CONFIRMED.has(authority) ? [{ factKey: predicate, value, updatedAt }] : [];
    },
  );

/** The pending ones, newest first. `conflictsWith` is the confirmed value that each would replace. */
export function listOrganizationFactCandidates(workspaceId: string) {
  const labels = organizationFactLabels(workspaceId);
  const confirmed = new Map(listOrganizationFacts(workspaceId).map(({ factKey, value }) => [factKey, value]));
  return ownClaims(workspaceId, 'candidate', 'createdAt').map(({ id, predicate, objectValue, createdAt }) => {
    const value = objectValue ?? '';
    const current = confirmed.get(predicate);
    return {
      claimId: id,
      factKey: predicate,
      label: labelFor(predicate, labels),
      value,
      quote: quoteFor(id),
      conflictsWith: current && normalizeFactValue(current) !== normalizeFactValue(value) ? current : null,
      proposedAt: createdAt,
    };
  });
}

const quoteFor = (claimId: string): string | null =>
  getDb()
    .select({ content: knowledgeSources.content })
    .from(knowledgeEvidence)
    .innerJoin(knowledgeSources, eq(knowledgeSources.id, knowledgeEvidence.sourceId))
    .where(and(eq(knowledgeEvidence.targetType, 'claim'), eq(knowledgeEvidence.targetId, claimId)))
    .get()?.content || null;

const factLine = ({ label, value }: { label: string; value: string }): string =>
  `- ${label}: ${value}`.replaceAll(/\s+/g, ' ');

/** The confirmed facts, and whether agents are told each: the newest are, up to the first that does not fit. */
export function organizationFactsBudget(workspaceId: string) {
  const labels = organizationFactLabels(workspaceId);
  let used = BLOCK_HEADER.length + BLOCK_FOOTER.length + 2;
  return listOrganizationFacts(workspaceId).map(({ factKey, value, updatedAt }) => {
    const label = labelFor(factKey, labels);
    used += factLine({ label, value }).length + 1;
    return { factKey, value, updatedAt, label, inBriefing: used <= ORGANIZATION_FACTS_CAP };
  });
}

/** Null without facts. Never fails. */
export function renderOrganizationFactsBlock(workspaceId: string): string | null {
  try {
    const facts = organizationFactsBudget(workspaceId).filter(({ inBriefing }) => inBriefing);
    return facts.length > 0 ? [BLOCK_HEADER, ...facts.map(factLine), BLOCK_FOOTER].join('\n') : null;
  } catch (err) {
    log.warn({ err, workspaceId }, 'organization facts render failed (non-fatal)');
    return null;
  }
}
