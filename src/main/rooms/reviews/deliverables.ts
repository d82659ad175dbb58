/*
 * Turns a review's classified items into the deliverables the owner sees: one action per card,
 * plus at most one briefing and one clearance digest. projectSession reads the cards once,
 * recomputes coverage, item ids and ranking from them, and hands the same map to
 * buildProgramWorkDeliverables, which sorts the items into groups and builds each group. Earlier
 * deliverables are looked up by id so that opening times, completion times and revisions survive a
 * rebuild. The builders return a new session and leave storing it to the caller.
 */
import { and, inArray, sql } from 'drizzle-orm';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import {
  cardIsClosed,
  DEFAULT_WORK_UNIT,
  isFactBacked,
  MAX_SYNTHESIS_REPAIRS,
  planProgramWorkAction,
  programWorkDeliverableSchema,
  providerActionSchema,
  type AggregateProposal,
  type AggregateProposalInput,
  type DeliverableProgress,
  type ProgramWorkClassification,
  type ProgramWorkContract,
  type ProgramWorkDeliverable,
  type ProgramWorkSession,
  type ProgramWorkSourceRef,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { recordOf, ROOM_RESULT, type RoomRecord } from '../cards/store/records.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { coverageFor } from './rules/coverage.ts';
import { evidenceClass, evidenceFacts, rankClearanceRows, sortedIds } from './rules/evidence.ts';
import { applyRanking, rankedActions } from './rules/ranking.ts';
import { buildSenderGroups, digestSections, fallbackLine, repairProposal } from './rules/sections.ts';
import { recentSessions } from './sessionRows.ts';

/** From a review's classifications to what the owner is handed. */

type Items = readonly ProgramWorkClassification[];
type Cards = ReadonlyMap<string, RoomResult>;
type DigestKind = AggregateProposal['kind'];

/**
 * Used as a digest's title when no proposal supplies one and the trust line flag is off.
 */
const DIGEST_TITLES = { briefing: 'Worth knowing', clearance: 'Cleared for you' };

/** The valid cards that the items name, in one query. */
export function resultsById(workspaceId: string, items: Items): Map<string, RoomRecord> {
  // An item without a card adds nothing here, because flatMap flattens the empty array away.
  const ids = items.flatMap(({ workItemId }) => workItemId ?? []);
  if (ids.length === 0) return new Map();
  const rows = getDb()
    .select()
    .from(feedItems)
    // The plus keeps SQLite on the ids.
    .where(
      and(inArray(feedItems.id, ids), sql`+workspace_id = ${workspaceId} AND +record_type = ${ROOM_RESULT}`),
    )
    .all();
  // A row that recordOf turns down is left out, so a card id named by an item may be absent from
  // this map and callers have to allow for that.
  return new Map(rows.flatMap((row) => recordOf(row) ?? []).map((record) => [record.row.id, record]));
}

const cardsOf = (workspaceId: string, { classifications }: ProgramWorkSession): Cards =>
  new Map([...resultsById(workspaceId, classifications)].map(([id, { result }]) => [id, result]));

/** Everything that follows from the classifications and the present state of their cards. */
export function projectSession(
  workspaceId: string,
  session: ProgramWorkSession,
  provisional: boolean,
  aggregates?: readonly AggregateProposalInput[],
): ProgramWorkSession {
  // One read serves coverage, ranking and deliverables, so all three describe the same state of
  // the cards.
  const cards = cardsOf(workspaceId, session);
  // Several items can point to one card, and the Set keeps its id once: items with c1, null, c1
  // and c2 give the itemIds c1 and c2, in the order of first appearance.
  const counted = {
    ...session,
    coverage: coverageFor(session.classifications, cards),
    itemIds: [...new Set(session.classifications.flatMap(({ workItemId }) => workItemId ?? []))],
  };
  return buildProgramWorkDeliverables(
    workspaceId,
    applyRanking(counted, cards, provisional),
    aggregates,
    cards,
  );
}

/**
 * Whatever is not active counts as handled, whichever closed status it has: statuses active,
 * active and completed give total 3, handled 1 and remaining 2.
 */
export function deliverableProgress(deliverables: readonly ProgramWorkDeliverable[]): DeliverableProgress {
  const remaining = deliverables.filter(({ status }) => status === 'active').length;
  return { total: deliverables.length, handled: deliverables.length - remaining, remaining };
}

/**
 * The cut keeps the front of the list, so the oldest notes stay and new ones are dropped once
 * MAX_SYNTHESIS_REPAIRS is reached.
 */
export const withRepairs = (session: ProgramWorkSession, notes: readonly string[]): ProgramWorkSession => ({
  ...session,
  synthesisRepairs: [...session.synthesisRepairs, ...notes].slice(0, MAX_SYNTHESIS_REPAIRS),
});

/** The actions in their ranked order, then the briefing, then the clearance. */
export function buildProgramWorkDeliverables(
  workspaceId: string,
  stored: ProgramWorkSession,
  aggregates: readonly AggregateProposalInput[] = [],
  cards: Cards = cardsOf(workspaceId, stored),
): ProgramWorkSession {
  // Proposals have to be merged in first, since the digests below take titles, summaries and
  // sections from session.aggregateProposals.
  const session = withProposals(stored, aggregates);
  const contract = localProgramDefinition(workspaceId, session.programId)?.workContract;
  const trustLine = getProgramFlag(workspaceId, 'programs.clearanceTrustLine');
  // With the flag on, both digest kinds fold into the briefing. Items and proposals go through
  // this same mapping, so a clearance proposal still finds the items it was written for.
  const shownAs = (kind: DigestKind): DigestKind => (trustLine ? 'briefing' : kind);
  const projections = new Map(contract?.dispositions.map(({ key, projection }) => [key, projection]));
  // The contract's projection for the reason key decides first, but only when it names a digest. A
  // projection of 'action' or none at all falls through to the disposition: an item projected as
  // 'action' yet already 'cleared' lands in the clearance, not among the actions.
  const members = Map.groupBy(session.classifications, ({ reasonKey, disposition }) => {
    const projection = projections.get(reasonKey);
    if (projection && projection !== 'action') return shownAs(projection);
    return disposition === 'needs_user' ? 'action' : shownAs('clearance');
  });

  // This fixed order puts the briefing before the clearance. A kind without items yields no
  // digest, which is also how the clearance disappears when the flag folds it into the briefing.
  const digests = (['briefing', 'clearance'] as const).flatMap((kind) => {
    const items = members.get(kind);
    const proposals = session.aggregateProposals.filter((proposal) => shownAs(proposal.kind) === kind);
    return items ? digest(session, kind, items, { proposals, contract, trustLine }) : [];
  });
  const deliverables = [...actions(workspaceId, session, members.get('action') ?? [], cards), ...digests];
  return { ...session, deliverables, deliverableCoverage: deliverableProgress(deliverables) };
}

function withProposals(
  session: ProgramWorkSession,
  offers: readonly AggregateProposalInput[],
): ProgramWorkSession {
  // Without new offers the stored proposals stay, so a rebuild after a correction or a move keeps
  // the digest's wording.
  if (offers.length === 0) return session;
  const repaired = offers.map((offer) => repairProposal(offer, session.classifications));
  // New offers replace the whole stored list. An offer that repairProposal cannot turn into a
  // proposal is dropped here, while its notes are still recorded below.
  const aggregateProposals = repaired.flatMap(({ proposal }) => proposal ?? []);
  return withRepairs(
    { ...session, aggregateProposals },
    repaired.flatMap(({ notes }) => notes),
  );
}

function sourceRefs({
  corrections,
}: ProgramWorkSession): (item: ProgramWorkClassification) => ProgramWorkSourceRef {
  // One keep_unread correction is enough, and a later correction of another kind does not lift it.
  // The treatment set from this makes applyWorkProviderAction pass over the item when it marks
  // mail as read.
  const kept = new Set(
    corrections.flatMap(({ kind, sourceItemId }) => (kind === 'keep_unread' ? sourceItemId : [])),
  );
  return (item) => ({
    sourceItemId: item.sourceItemId,
    sourceMessageId: item.sourceMessageId,
    title: item.sourceTitle,
    actor: item.sourceActor,
    occurredAt: item.sourceOccurredAt,
    reasonKey: item.reasonKey,
    confidence: item.confidence,
    treatment: kept.has(item.sourceItemId) ? 'keep_unread' : 'default',
    evidence: { class: evidenceClass(item), facts: evidenceFacts(item.facts) },
    gist: item.gist,
  });
}

/** A card keeps its deliverable from review to review. The earlier ones are read only when they are needed. */
function previousDeliverables(workspaceId: string, session: ProgramWorkSession) {
  const byId = (all: readonly ProgramWorkDeliverable[]) =>
    new Map(all.map((deliverable) => [deliverable.id, deliverable]));
  const own = byId(session.deliverables);
  let earlier: typeof own | undefined;
  // A Map keeps the last value for a repeated id. Reversing the sessions therefore lets the one
  // that recentSessions yields first win when several hold the same deliverable.
  const readEarlier = () =>
    byId(
      [...recentSessions(workspaceId, session.programId)]
        .toReversed()
        .flatMap((other) => other.session.deliverables),
    );
  // The session's own deliverable takes precedence. The first id it lacks triggers the read of the
  // other sessions, and ??= keeps that result for later lookups.
  return (id: string) => own.get(id) ?? (earlier ??= readEarlier()).get(id);
}

function actions(
  workspaceId: string,
  session: ProgramWorkSession,
  items: Items,
  cards: Cards,
): ProgramWorkDeliverable[] {
  // Items that share a card become one action with several members.
  const byCard = Map.groupBy(items, ({ workItemId }) => workItemId);
  const previousDeliverable = previousDeliverables(workspaceId, session);
  const sourceRef = sourceRefs(session);
  const now = timestamp();
  // The ranking sets the order of the result. A ranked card is skipped when it was not loaded or
  // when none of its items fell into the action group.
  return rankedActions(session, cards, session.rankingProvisional).flatMap(({ id: cardId, ranking }) => {
    const card = cards.get(cardId);
    const members = byCard.get(cardId);
    if (!card || !members) return [];
    // The id depends on the card alone, not on the review, which is what lets previousDeliverable
    // find the same action in another session.
    const id = `action:${cardId}`;
    const previous = previousDeliverable(id);
    const isHandled = cardIsClosed(card.status);
    // A closed card passes on its own status and keeps its first completion time, while a reopened
    // one goes back to active with completedAt null. The update time moves only with the card:
    // previous revision 3 and card revision 3 keep the old time, card revision 4 takes the present
    // one. The parse throws if the result does not fit the schema.
    return programWorkDeliverableSchema.parse({
      id,
      kind: 'action',
      status: isHandled ? card.status : 'active',
      revision: card.revision,
      title: card.title,
      summary: card.finding,
      memberSourceItemIds: sortedIds(members),
      actionWorkItemId: cardId,
      priority: ranking,
      presentation: planProgramWorkAction(card),
      availableActions: card.availableActions,
      sourceRefs: members.map(sourceRef),
      openedAt: previous?.openedAt,
      completedAt: isHandled ? (previous?.completedAt ?? now) : null,
      updatedAt: previous?.revision === card.revision ? previous.updatedAt : now,
    });
  });
}

/** What an action on a digest would reach. Only a change of that makes the window's revision stale. */
const reachOf = (refs: readonly ProgramWorkSourceRef[]) =>
  JSON.stringify(
    refs.map((ref) => [ref.sourceItemId, ref.sourceMessageId, isFactBacked(ref.evidence.class)]),
  );

function digest(
  session: ProgramWorkSession,
  kind: DigestKind,
  items: Items,
  {
    proposals,
    contract,
    trustLine,
  }: { proposals: AggregateProposal[]; contract: ProgramWorkContract | undefined; trustLine: boolean },
): ProgramWorkDeliverable {
  // The start time ties a digest to one review, unlike an action's id, so its predecessor is
  // looked for in this session only.
  const id = `${kind}:${session.programId}:${session.startedAt}`;
  const previous = session.deliverables.find((deliverable) => deliverable.id === id);
  const refs = items.map(sourceRefs(session));
  // The comparison is sensitive to order, so the same members in another sequence count as a
  // change. A new gist or treatment does not, since reachOf leaves those out.
  const isSame = previous !== undefined && reachOf(previous.sourceRefs) === reachOf(refs);
  const ids = new Set(sortedIds(items));
  // A proposal fits when at least one of its sections names a member of this digest; it need not
  // cover them all.
  const fitting = proposals.filter(({ sections }) =>
    sections.some((section) => section.memberSourceItemIds.some((member) => ids.has(member))),
  );
  // A proposal of the digest's own kind leads. In a merged briefing a fitting clearance proposal
  // leads only if no fitting briefing proposal exists.
  const lead = fitting.find((proposal) => proposal.kind === kind) ?? fitting[0];
  const labels = new Map(contract?.dispositions.map(({ key, label }) => [key, label]));
  // Summaries come from all the proposals passed in, not just the fitting ones, and the last one
  // wins when an actor appears twice.
  const summaries = new Map(
    proposals.flatMap(({ senderSummaries }) => senderSummaries).map(({ actor, summary }) => [actor, summary]),
  );
  const cleared = items.filter(({ disposition }) => disposition === 'cleared');
  // The mail actions are offered only if at least one cleared item has a message id. A digest
  // whose items were merely briefed gets an empty action list, and requireDigest then refuses it.
  const isMail = cleared.some(({ sourceMessageId }) => sourceMessageId !== null);
  const unit = contract?.unit ?? DEFAULT_WORK_UNIT;
  // The first build gives revision 0 + 1 = 1, a rebuild with the same reach keeps 1, and a changed
  // reach gives 2. Status, opening time and completion time carry over in either case, so a
  // rebuild does not reopen a digest the owner has completed.
  return {
    id,
    kind,
    status: previous?.status ?? 'active',
    revision: (previous?.revision ?? 0) + (isSame ? 0 : 1),
    title: lead?.title ?? (trustLine ? `Reviewed ${unit.plural}` : DIGEST_TITLES[kind]),
    summary: lead?.summary ?? fallbackLine(items, isMail ? 'email' : 'item'),
    memberSourceItemIds: [...ids],
    actionWorkItemId: null,
    priority: null,
    presentation: null,
    availableActions: isMail ? ['promote_member', ...providerActionSchema.options] : [],
    sourceRefs: refs,
    sections: digestSections(
      labels,
      items,
      fitting.flatMap(({ sections }) => sections),
    ),
    senderGroups: buildSenderGroups(items, summaries),
    clearanceRows: trustLine ? rankClearanceRows(items) : [],
    factBackedSourceItemIds: trustLine
      ? refs.flatMap((ref) => (isFactBacked(ref.evidence.class) ? ref.sourceItemId : []))
      : [],
    openedAt: previous?.openedAt ?? null,
    completedAt: previous?.completedAt ?? null,
    updatedAt: isSame ? previous.updatedAt : timestamp(),
  };
}
