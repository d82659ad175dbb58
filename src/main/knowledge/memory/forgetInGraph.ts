import { and, eq, inArray, ne, or, sql } from 'drizzle-orm';
import { getDb, knowledgeEntities, knowledgeSources } from '#main/db/index.ts';
import { extractUserVoice } from '../extraction/claimExtractor.ts';
import type { KnowledgeClaim } from '../graph/claims.ts';
import { isEstablished, updateEntity, type KnowledgeEntity } from '../graph/entities.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { isInLivingClaim, isUnbacked, retireEntity, unlink } from '../graph/retiring.ts';
import { CAPTURED_BY_BUILD, noted, type KnowledgeSource } from '../graph/sources.ts';
import { flagProjectionsOfRetiredClaims } from '../upkeep/sweeps.ts';
import { claimsBackedBy, compatAdapter, mappingsOf } from './compatAdapter.ts';

export interface Forgotten {
  itemIds: readonly string[];
  /** The reply whose exchange goes as well. */
  reply?: { id: string; sessionId: string | null };
}

const sourcesWhere = (workspaceId: string, condition: ReturnType<typeof and>): KnowledgeSource[] =>
  getDb()
    .select()
    .from(knowledgeSources)
    .where(and(eq(knowledgeSources.workspaceId, workspaceId), ne(knowledgeSources.content, ''), condition))
    .all();

const idsOf = (rows: readonly { id: string }[]): string[] => rows.map(({ id }) => id);

export const sentencesOf = (text: string): string[] =>
  text.split(/\n|(?<=[.!?])\s+/).filter((part) => part.trim());

/** Archives what was drawn from the items and the exchange, with all that hangs on it. Answers those claims. */
export function forgetInGraph(workspaceId: string, { itemIds, reply }: Forgotten): KnowledgeClaim[] {
  const mapped = mappingsOf(itemIds).map(({ targetId }) => targetId);
  const own = sourcesWhere(
    workspaceId,
    or(
      inArray(knowledgeSources.id, mapped),
      and(eq(knowledgeSources.refTable, 'memory_items'), inArray(knowledgeSources.refId, itemIds)),
      reply && eq(noted('messageId'), reply.id),
    ),
  );
  // A copy of the whole chat holds the exchange among others.
  const wholeChat = reply?.sessionId
    ? sourcesWhere(
        workspaceId,
        and(
          eq(noted('sessionId'), reply.sessionId),
          inArray(noted('capturedBy'), ['memory-summarizer', CAPTURED_BY_BUILD]),
          sql`${noted('messageId')} IS NULL`,
        ),
      )
    : [];
  const sources = [...own, ...wholeChat];
  for (const id of idsOf(sources)) knowledgeCore.eraseSource(id);

  const claimIds = [
    ...mapped,
    ...claimsBackedBy(idsOf(own)),
    ...claimsBackedBy(idsOf(wholeChat)).filter(isUnbacked),
  ];
  const claims = forgettable(claimIds).filter(({ status }) => status !== 'archived');
  compatAdapter.cascadeForget(itemIds);
  retireClaims(workspaceId, claims, sources);
  return claims;
}

/**
 * Other exchanges hold the fact too: an answer recalled it, or the owner told it twice. Their copies keep the
 * owner's other sentences, which are all that the graph reads of them.
 */
export function strikeFromExchanges(workspaceId: string, repeats: (text: string) => boolean): void {
  const exchanges = sourcesWhere(workspaceId, eq(noted('capturedBy'), 'memory-summarizer')).filter(
    ({ content }) => repeats(content),
  );
  if (exchanges.length === 0) return;
  for (const { id, content } of exchanges) {
    const rest = sentencesOf(extractUserVoice(content)).filter((sentence) => !repeats(sentence));
    knowledgeCore.eraseSource(id, `User: ${rest.join(' ')}`);
  }
  // Also those archived a moment ago, whose entities were kept because these exchanges named them.
  const claims = forgettable(claimsBackedBy(idsOf(exchanges))).filter(({ statement }) => repeats(statement));
  retireClaims(workspaceId, claims, []);
}

/** A company fact stands on the owner's word, and goes only by it. */
const forgettable = (claimIds: readonly string[]): KnowledgeClaim[] =>
  [...new Set(claimIds)]
    .flatMap((id) => knowledgeCore.getClaim(id) ?? [])
    .filter(({ authority }) => authority === null);

function retireClaims(
  workspaceId: string,
  claims: readonly KnowledgeClaim[],
  sources: readonly KnowledgeSource[],
): void {
  for (const { id } of claims) knowledgeCore.archiveClaim(id);
  for (const claim of claims) unlink(claim);
  for (const entity of entitiesIn(workspaceId, sources, claims)) clearEntity(entity, claims);
  flagProjectionsOfRetiredClaims(workspaceId);
}

const endsOf = (claims: readonly KnowledgeClaim[]): string[] =>
  claims.flatMap(({ subjectEntityId, objectEntityId }) =>
    [subjectEntityId ?? [], objectEntityId ?? []].flat(),
  );

const names = (text: string, { canonicalName }: KnowledgeEntity): boolean =>
  text.toLowerCase().includes(canonicalName.toLowerCase());

/** Nothing records which source an entity came from, so it is known by its claims and by its name. */
function entitiesIn(
  workspaceId: string,
  sources: readonly KnowledgeSource[],
  claims: readonly KnowledgeClaim[],
) {
  const said = sources.map(({ content }) => extractUserVoice(content)).join('\n');
  const ends = new Set(endsOf(claims));
  const since = sources.map(({ capturedAt }) => capturedAt).toSorted()[0];
  return getDb()
    .select()
    .from(knowledgeEntities)
    .where(and(eq(knowledgeEntities.workspaceId, workspaceId), ne(knowledgeEntities.canonicalName, '')))
    .all()
    .filter((entity) => ends.has(entity.id) || (since && entity.createdAt >= since && names(said, entity)));
}

function isNamedElsewhere(entity: KnowledgeEntity): boolean {
  const mayName = sql`instr(lower(${knowledgeSources.content}), lower(${entity.canonicalName})) > 0`;
  return sourcesWhere(entity.workspaceId, mayName).some(({ content }) =>
    names(extractUserVoice(content), entity),
  );
}

/** Its summary and its page may say what was forgotten. When nothing else knows of it, it goes altogether. */
function clearEntity(entity: KnowledgeEntity, claims: readonly KnowledgeClaim[]): void {
  const { id, workspaceId } = entity;
  const isKept = isEstablished(entity) || isInLivingClaim(id) || isNamedElsewhere(entity);
  if (isKept && !endsOf(claims).includes(id)) return;
  const page = knowledgeCore.findProjection(workspaceId, 'entity', id);
  if (page) knowledgeCore.markProjectionStale(page.id);
  if (isKept) {
    if (entity.authority === null) updateEntity(id, { summary: null });
    return;
  }
  retireEntity(entity);
}
