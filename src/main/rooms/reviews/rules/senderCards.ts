/*
 * Builds the room's list of senders, in which a card gathers one sender's e-mails and a line
 * offers the next step for one of them. The leading review gives all its unclaimed mail, and the
 * others add what is tied to a card still open. The chosen items are ranked together, turned into
 * lines with the help of their review's receipts, corrections and digests, and then grouped by
 * sender. One numeric key per line orders the lines within a card and, through the best line, the
 * cards themselves. Open cards that ended up on no line are listed separately.
 */
import {
  cardIsClosed,
  isFactBacked,
  markReadLabel,
  OTHER_SENDERS_LABEL,
  planProgramWorkAction,
  programWorkProviderState,
  visibleLineCount,
  type EvidenceClass,
  type OwnerRank,
  type PlannedCard,
  type ProgramWorkClassification,
  type ProgramWorkLineAction,
  type RoomResult,
  type SenderCard,
  type SenderCardView,
  type SenderLine,
  type SenderLineStage,
  type SenderMarkRead,
  type StoredWorkSession,
} from '#shared/rooms/index.ts';
import { evidenceClass } from './evidence.ts';
import { bandIndex, candidateOf, instantOf, rankProgramWorkCandidates } from './ranking.ts';
import {
  displayNameForAddress,
  groupBySender,
  hasDisplayName,
  ownerSenderPreferences,
  senderAddressFor,
  senderKeyFor,
  senderNameFor,
  type SenderIdentity,
} from './senders.ts';
import { compareText } from './texts.ts';

const UNSUBSCRIBE_TOOL = 'gmail_unsubscribe';
/**
 * withOneUnsubscribe recognises a finished unsubscribe by its label, so that label must stay
 * different from the other status texts.
 */
const DONE_LABELS = new Map([
  [UNSUBSCRIBE_TOOL, 'Unsubscribed'],
  ['gmail_archive', 'Archived'],
  ['gmail_mark_read', 'Read'],
]);
const MARK_READ: SenderLineStage = { kind: 'mark_read', label: 'Mark read' };
const NO_ACTION: SenderLineStage = { kind: 'no_action' };
/** The key of the card that gathers the e-mails without a sender. */
const NO_SENDER = '(no sender)';

/**
 * The last two flags are worked out by lineBuilder, where canMarkRead holds only if canPromote
 * does and the mail is neither read nor kept unread.
 */
export interface StageInput {
  disposition: ProgramWorkClassification['disposition'];
  card: PlannedCard | null;
  proposal: ProgramWorkLineAction | null;
  keptUnread: boolean;
  read: boolean;
  evidence: EvidenceClass;
  canPromote: boolean;
  canMarkRead: boolean;
}

const status = (label: string): SenderLineStage => ({ kind: 'status', label });

/**
 * The first matching rule wins, so the order of the checks is the rule. Mail that needs the user
 * depends on its card alone; a proposal, the read state and the evidence matter only for the rest.
 */
export function stageEmailLine(input: StageInput): SenderLineStage {
  const { card, proposal } = input;
  if (input.disposition === 'needs_user') {
    if (!card) return { kind: 'none' };
    if (card.status === 'completed') return status('Handled');
    if (card.status === 'deferred') return status('Deferred');
    const { key, label } = planProgramWorkAction(card).primary;
    return { kind: 'card_action', actionKey: key, label };
  }
  const tool = proposal?.fastPath?.tool ?? null;
  // The owner's wish to keep a mail unread comes before anything a proposal has done or still
  // offers.
  if (input.keptUnread) return status('Kept unread');
  if (proposal?.status === 'executed') return status(DONE_LABELS.get(tool ?? '') ?? 'Done');
  if (proposal?.status === 'unconfirmed')
    return { kind: 'status', label: 'Check Gmail', error: proposal.error };
  if (proposal?.status === 'executing') return status('Working…');
  // Being read comes after the states of a running or finished proposal, so an executed archive
  // shows "Archived" and not "Read".
  if (input.read) return status('Read');
  // This stands before the proposal, so an e-mail whose facts contradict its clearance is offered
  // for work first. If it can't be promoted, it falls through to the proposal or to marking as
  // read.
  if (input.evidence === 'conflict' && input.canPromote)
    return { kind: 'move_to_work', label: 'Move to Work' };
  if (proposal)
    return {
      kind: 'proposed',
      label: proposal.label,
      tool,
      input: proposal.fastPath?.input,
      objective: proposal.objective,
      error: proposal.error,
    };
  return input.canMarkRead ? MARK_READ : NO_ACTION;
}

/** A line while its card is being built. */
interface Member extends SenderIdentity {
  line: SenderLine;
  /**
   * Null when the date gives no instant. Such a line still shows on its card but has no part in
   * the first, last and newest times.
   */
  time: number | null;
  /** The card's mark-all button takes it. */
  markable: boolean;
  /** What kind of line it is, what the owner thinks of the sender, band, score. The lowest comes first. */
  lineKey: number[];
}

/**
 * The first position that differs decides: [0, 1, 5] comes before [0, 2, 1] because 1 is less than
 * 2. A position missing from b counts as 0.
 */
const compareKeys = (a: readonly number[], b: readonly number[]): number =>
  a.reduce((order, value, index) => order || value - (b[index] ?? 0), 0);

export interface SenderCardsInput {
  /**
   * With null here, or a session without classifications, the first of the others that has some
   * takes the lead.
   */
  session: StoredWorkSession | null;
  /** The newest comes first. */
  otherSessions: readonly StoredWorkSession[];
  cards: readonly { id: string; createdAt: string; result: RoomResult }[];
}

type Cards = ReadonlyMap<string, RoomResult>;

/** Nothing that waits for the owner is left out: an open card stands on a line or among `otherCardIds`. */
export function buildSenderCards({ session, otherSessions, cards }: SenderCardsInput): SenderCardView {
  // Order matters from here on: shownItems lets an earlier review claim an e-mail or card before a
  // later one.
  const sessions = session ? [session, ...otherSessions] : otherSessions;
  const byId = new Map(cards.map(({ id, result }) => [id, result]));
  // Preferences are read from all sessions, even those that show no lines, because the owner may
  // have spoken in any of them.
  const preferences = new Map(
    ownerSenderPreferences(sessions.map((stored) => stored.session)).map((entry) => [
      entry.senderKey,
      entry.preference,
    ]),
  );
  const shown = shownItems(sessions, byId);
  const members = membersOf(shown, byId, preferences);
  // A summary speaks of one review's mail, so only the leading review's are shown.
  const summaries = new Map(
    shown[0]?.stored.session.senderSummaries.map(({ senderKey, summary }) => [senderKey, summary]),
  );
  // Taken from the lines actually built, so a card whose item was filtered out still turns up in
  // otherCardIds.
  const onLines = new Set(members.map(({ line }) => line.cardId));
  // Two cards without any dated line have a newest of -Infinity each. Their difference is NaN,
  // which is falsy, so the sender key decides between them. The remaining open cards come with
  // high priority first and then by latest creation.
  return {
    workSessionId: session?.id ?? null,
    cards: groupBySender(members)
      .map((group) => senderCard(group, summaries, preferences))
      .toSorted(
        (a, b) =>
          compareKeys(a.best, b.best) ||
          b.newest - a.newest ||
          compareText(a.card.senderKey, b.card.senderKey),
      )
      .map(({ card }) => card),
    otherCardIds: cards
      .filter(({ id, result }) => !cardIsClosed(result.status) && !onLines.has(id))
      .toSorted(
        (a, b) =>
          Number(b.result.priority === 'high') - Number(a.result.priority === 'high') ||
          compareText(b.createdAt, a.createdAt),
      )
      .map(({ id }) => id),
  };
}

interface ShownReview {
  stored: StoredWorkSession;
  items: ProgramWorkClassification[];
}

/**
 * All of the leading review, and of the others what still has an open card. A review that has found nothing
 * does not lead: every quiet check would empty the room's list.
 */
function shownItems(sessions: readonly StoredWorkSession[], cards: Cards): ShownReview[] {
  // These sets grow as the reviews are gone through, so a mail or card shown by an earlier review
  // is not repeated by a later one.
  const seen = new Set<string>();
  const seenCards = new Set<string | null>();
  const isStillOpen = ({ workItemId }: ProgramWorkClassification) => {
    const card = workItemId === null ? undefined : cards.get(workItemId);
    return card !== undefined && !cardIsClosed(card.status) && !seenCards.has(workItemId);
  };
  // Reviews without classifications are removed before the index is read, so index 0 is the first
  // review that found something.
  return sessions
    .filter(({ session }) => session.classifications.length > 0)
    .map((stored, index) => {
      const items = stored.session.classifications.filter(
        (item) => (index === 0 || isStillOpen(item)) && !item.claimed && !seen.has(item.sourceItemId),
      );
      // Cards are recorded only after the whole review is filtered, so two e-mails of one review
      // may share a card and both stay.
      for (const { sourceItemId, workItemId } of items) {
        seen.add(sourceItemId);
        seenCards.add(workItemId);
      }
      // The leading review is kept even if no item is left in it, because buildSenderCards takes
      // the summaries from the first entry.
      return { stored, items };
    })
    .filter(({ items }, index) => index === 0 || items.length > 0);
}

function membersOf(
  shown: readonly ShownReview[],
  cards: Cards,
  preferences: ReadonlyMap<string, OwnerRank>,
): Member[] {
  // Items of all shown reviews are ranked in one call, since lines from different reviews can meet
  // on one card and their scores have to be comparable.
  const candidates = shown
    .flatMap(({ items }) => items)
    .map((item) => ({ ...candidateOf(item), priority: cards.get(item.workItemId ?? '')?.priority }));
  const rankings = new Map(
    rankProgramWorkCandidates(candidates, false).map(({ id, ranking }) => [id, ranking]),
  );

  return shown.flatMap(({ stored, items }) => {
    const lineOf = lineBuilder(stored, cards);
    return items.map((item) => {
      const { line, markable, place } = lineOf(item);
      const key = senderKeyFor(item) || NO_SENDER;
      const preference = preferences.get(key);
      const ranking = rankings.get(item.sourceItemId);
      // Place comes before the owner's preference in the key: a raised sender's routine line [3,
      // -1, …] stays below a lowered sender's line that needs the user, [0, 1, …]. The score is
      // negated because low keys come first while high scores should.
      return {
        key,
        name: key === NO_SENDER ? OTHER_SENDERS_LABEL : senderNameFor(item),
        address: senderAddressFor(item),
        line,
        markable,
        time: instantOf(item.sourceOccurredAt),
        lineKey: [
          place,
          preference === 'raise' ? -1 : Number(preference === 'lower'),
          ...(ranking ? [bandIndex(ranking), -ranking.score] : []),
        ],
      };
    });
  });
}

/**
 * The lookup tables are built once per review and shared by all its lines. Receipts and
 * corrections therefore count only within the review that holds them.
 */
function lineBuilder({ id: workSessionId, session }: StoredWorkSession, cards: Cards) {
  const readState = programWorkProviderState(session.providerActionReceipts);
  const keptIds = new Set(
    session.corrections.flatMap(({ kind, sourceItemId }) => (kind === 'keep_unread' ? sourceItemId : [])),
  );
  // Action deliverables are left out. If an item belongs to several of the others, the last one
  // wins, and its id and revision go on the line.
  const digests = new Map(
    session.deliverables.flatMap((deliverable) =>
      deliverable.kind === 'action'
        ? []
        : deliverable.memberSourceItemIds.map((id) => [id, deliverable] as const),
    ),
  );

  return (item: ProgramWorkClassification) => {
    const { sourceItemId, sourceMessageId, disposition, proposedAction: proposal } = item;
    const card = cards.get(item.workItemId ?? '') ?? null;
    const digest = digests.get(sourceItemId);
    const evidence = evidenceClass(item);
    const keptUnread = keptIds.has(sourceItemId);
    const read = readState.get(sourceMessageId ?? '') === 'read';
    // Moving to work needs a cleared item, a digest that holds it and a message id. Marking as
    // read builds on the same three.
    const canPromote = disposition === 'cleared' && digest !== undefined && sourceMessageId !== null;
    const canMarkRead = canPromote && !read && !keptUnread;
    const stage = stageEmailLine({
      disposition,
      card,
      proposal,
      keptUnread,
      read,
      evidence,
      canPromote,
      canMarkRead,
    });
    // Without a card the mail still counts as needing the user, though its stage then offers no
    // button. A closed card ends the need.
    const needsYou = disposition === 'needs_user' && !(card && cardIsClosed(card.status));
    // The card id is set only if the card was really found. The menu leaves out the action that is
    // already the line's button: with "mark_read" as the stage, "move_to_work" and "keep_unread"
    // remain.
    const line: SenderLine = {
      sourceItemId,
      workSessionId,
      title: item.sourceTitle || card?.title || '(no subject)',
      summary: card?.finding || item.gist,
      occurredAt: item.sourceOccurredAt,
      sourceMessageId,
      needsYou,
      cardId: card ? item.workItemId : null,
      deliverableId: digest?.id ?? null,
      deliverableRevision: digest?.revision ?? null,
      stage,
      menu: [canMarkRead && 'mark_read', canPromote && 'move_to_work', canMarkRead && 'keep_unread'].filter(
        (action): action is string => action !== false && action !== stage.kind,
      ),
    };
    // An e-mail in doubt is not swept away with the rest of its sender's.
    const inDoubt = stage.kind === 'move_to_work';
    // 0 waits for the user, 1 is in doubt, 2 rests on judgment and 3 is backed by facts, so the
    // lines that can wait sink to the bottom.
    const place = needsYou ? 0 : inDoubt ? 1 : isFactBacked(evidence) ? 3 : 2;
    return { line, place, markable: canMarkRead && !inDoubt };
  };
}

function senderCard(
  group: readonly Member[],
  summaries: ReadonlyMap<string, string>,
  preferences: ReadonlyMap<string, OwnerRank>,
): { card: SenderCard; best: number[]; newest: number } {
  // A group can hold several keys, since groupBySender joins addresses. Sorting them gives the
  // card the same senderKey whatever order the lines arrive in.
  const keys = [...new Set(group.map(({ key }) => key))].toSorted(compareText);
  const senderKey = keys[0] ?? NO_SENDER;
  // The first key with a value answers for the whole group, so summary and preference both follow
  // the sorted key order.
  const ofSender = <Value>(table: ReadonlyMap<string, Value>) =>
    keys.map((key) => table.get(key)).find(Boolean) ?? null;
  const members = group.toSorted(
    (a, b) => compareKeys(a.lineKey, b.lineKey) || a.line.sourceItemId.localeCompare(b.line.sourceItemId),
  );
  const lines = withOneUnsubscribe(members);
  const timed = members.filter(({ time }) => time !== null).toSorted((a, b) => (a.time ?? 0) - (b.time ?? 0));
  const address = group.find((member) => member.address)?.address ?? null;
  const summary = ofSender(summaries);
  // On the key that is read first, or a preference could not be changed again.
  const rankedKey = keys.find((key) => preferences.has(key));
  // When a preference exists, the target must be a line with that same key. Otherwise the best
  // line with a known sender will do, and a card without any sender gets no target.
  const target = members.find(({ key }) => (rankedKey ? key === rankedKey : key !== NO_SENDER))?.line;
  return {
    card: {
      senderKey,
      name:
        group.find(hasDisplayName)?.name ?? displayNameForAddress(address ?? (group[0]?.name || senderKey)),
      address,
      count: lines.length,
      firstAt: timed[0]?.line.occurredAt ?? null,
      lastAt: timed.at(-1)?.line.occurredAt ?? null,
      summary,
      summaryFrom: summary ? 'agent' : null,
      lines,
      visibleLines: visibleLineCount(lines),
      markRead: markAll(members),
      preference: ofSender(preferences),
      preferenceTarget: target?.workSessionId
        ? { workSessionId: target.workSessionId, sourceItemIds: [target.sourceItemId] }
        : null,
    },
    best: members[0]?.lineKey ?? [],
    newest: timed.at(-1)?.time ?? -Infinity,
  };
}

/**
 * The members arrive sorted, so the offer that stays is on the highest line. Of three offers, two
 * turn into "Mark read" or no action, and if the sender is already unsubscribed all three do.
 */
function withOneUnsubscribe(members: readonly Member[]): SenderLine[] {
  const offers = members.filter(
    ({ line: { stage } }) => stage.kind === 'proposed' && stage.tool === UNSUBSCRIBE_TOOL,
  );
  const isDone = members.some(
    ({ line: { stage } }) => stage.kind === 'status' && stage.label === DONE_LABELS.get(UNSUBSCRIBE_TOOL),
  );
  const surplus = new Set(isDone ? offers : offers.slice(1));
  // "mark_read" leaves the menu because it has become the button. The member itself is not
  // changed, so markAll still counts it.
  return members.map((member) => {
    const { line, markable } = member;
    if (!surplus.has(member)) return line;
    return {
      ...line,
      stage: markable ? MARK_READ : NO_ACTION,
      menu: line.menu.filter((action) => action !== 'mark_read'),
    };
  });
}

/** A single e-mail has the button on its own line. */
function markAll(members: readonly Member[]): SenderMarkRead | null {
  const targets: SenderMarkRead['targets'] = [];
  let count = 0;
  // Lines are gathered by review and deliverable: three markable lines, two in one digest and one
  // in another, give a count of 3 and two targets. A line without a review, deliverable or
  // revision can't be addressed and is passed over.
  for (const { line, markable } of members) {
    const { workSessionId, deliverableId, deliverableRevision: revision, sourceItemId } = line;
    if (!markable || workSessionId === null || deliverableId === null || revision === null) continue;
    count += 1;
    const target = targets.find(
      (known) => known.workSessionId === workSessionId && known.deliverableId === deliverableId,
    );
    if (target) target.sourceItemIds.push(sourceItemId);
    else targets.push({ workSessionId, deliverableId, revision, sourceItemIds: [sourceItemId] });
  }
  return count > 1 ? { count, label: markReadLabel(count, members.length), targets } : null;
}
