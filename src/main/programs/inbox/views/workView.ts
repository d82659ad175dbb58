/** Work as the owner sees it: one card for each sender, placed by that sender's best mail. Nothing of it is stored. */
import { getProgramFlag } from '#main/lib/index.ts';
import { displayNameForAddress, groupBySender, hasDisplayName } from '#main/rooms/reviews/index.ts';
import { INBOX_UNREADABLE_SENDER_KEY, inboxMarkAllLabel, type InboxWorkCounts } from '#shared/inbox/index.ts';
import { visibleLineCount, type SenderCard, type SenderCardView } from '#shared/rooms/index.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { isPlaceholder } from '../ledger/rows.ts';
import { DAY_MS } from '../triage/days.ts';
import { inboxSendTargets } from '../triage/handoffRooms.ts';
import { inboxPreferences } from '../triage/ownerRanking.ts';
import { inboxConnection } from './connection.ts';
import { lineFor, type LineInput } from './lineFor.ts';
import { addressOf, rankInboxWork, type InboxWorkEntry } from './rankWork.ts';
import { shortDate } from './words.ts';
import { readWorkRows, unsubscribedSenders, type InboxWorkRow, type LinkedCard } from './workRows.ts';

const INBOX_NOTES_TO_SELF_NAME = 'Notes to self';
/** Senders are allowed a few days to stop. */
const INBOX_STILL_EMAILING_DAYS = 3;

const inboxStillEmailingNote = (unsubscribedAt: string): string =>
  `Still emailing, though you unsubscribed on ${shortDate(unsubscribedAt)}.`;

/**
 * One object serves both rankInboxWork and lineFor, so ranking and lines work from the same rows,
 * rules and clock.
 */
interface BuildInput extends LineInput {
  rows: readonly InboxWorkRow[];
  cards: ReadonlyMap<string, LinkedCard>;
  unsubscribedSenders: ReadonlyMap<string, string>;
}

/**
 * The position is the index in the ranked order, so a lower number is better and 0 is the best
 * mail.
 */
type Member = ReturnType<typeof senderOf> & { entry: InboxWorkEntry; position: number };

/**
 * Gives the key that mail is grouped by. Placeholders are tested first and share one key, so they
 * end up on one card.
 */
function senderOf(row: InboxWorkRow, account: string) {
  if (isPlaceholder(row)) {
    return { key: INBOX_UNREADABLE_SENDER_KEY, name: 'Emails Tavrin couldn’t read', address: null };
  }
  const address = addressOf(row);
  // A website's contact form writes in the owner's name too, and is no note of theirs.
  const isNote = address === account && row.factsJson?.noteToSelf !== false;
  const name = isNote ? INBOX_NOTES_TO_SELF_NAME : (row.senderName?.trim() ?? '');
  // Mail without an address is keyed by its thread, so unknown senders of different threads are
  // not merged into one.
  return { key: address ?? `thread:${row.threadId}`, name, address };
}

/**
 * Tries a member with a real display name, then any name that is not empty, then a name made from
 * the address.
 */
function nameOf(group: readonly Member[], address: string | null): string {
  const named = group.find(hasDisplayName) ?? group.find(({ name }) => name);
  return named?.name ?? (address ? displayNameForAddress(address) : 'Unknown sender');
}

function senderCardOf(group: readonly Member[], input: BuildInput): { card: SenderCard; place: number } {
  // Sorted by rank first, because the first address, the order of the lines and the placing below
  // all depend on it.
  const members = group.toSorted((a, b) => a.position - b.position);
  const addresses = [...new Set(members.flatMap(({ address }) => address ?? []))];
  const [address = null] = addresses;
  const name = nameOf(group, address);
  // The times are sorted as text, which needs one common format in which text order is time order.
  const times = members.map(({ entry }) => entry.row.receivedAt).toSorted();
  const lastAt = times.at(-1) ?? null;

  // One card can cover several addresses. The latest unsubscribe among them is used, and compared
  // with the latest mail.
  const unsubscribes = addresses.flatMap((key) => input.unsubscribedSenders.get(key) ?? []);
  const unsubscribedAt = unsubscribes.toSorted().at(-1) ?? null;
  // Mail exactly three days after the unsubscribe already counts: unsubscribed on May 1 at 09:00,
  // a mail of May 4 at 09:00 brings the note, and one of May 3 does not.
  const stillEmails =
    unsubscribedAt &&
    lastAt &&
    Date.parse(lastAt) - Date.parse(unsubscribedAt) >= INBOX_STILL_EMAILING_DAYS * DAY_MS;

  // The same object is passed to lineFor for every line of this card, best mail first.
  const sender = { unsubscribedAt, offersUnsubscribe: false };
  const built = members.map(({ entry }) => lineFor(entry, input, sender));
  const lines = built.map(({ line }) => line);
  const rowIds = built.flatMap(({ line, markable }) => (markable && line.rowId) || []);
  const label = inboxMarkAllLabel(rowIds.length, lines.length, address && name);

  // The owner's own address cannot be ranked, so a card of notes to self alone gets no rank
  // target. Sorting makes the rule picked below independent of which mail ranks best today.
  const keys = addresses.filter((key) => key !== input.account).toSorted();
  const [rule] = keys.flatMap((key) => input.ranking.senders.get(key) ?? []);
  // One member without a claim label is enough to make the sender rankable.
  const isRankable = keys.length > 0 && members.some(({ entry }) => !entry.row.claimLabel);
  const rankTarget = isRankable
    ? { keys, rank: rule?.rank ?? null, learned: rule?.source === 'unsubscribed' }
    : null;

  // The smallest key is taken as the card's key, so a change in ranking among the same members
  // does not change it. Marking all as read is offered from two markable rows up. The card counts
  // as ranked lower when none of its mail is on a card and the owner's rank lowers all of it.
  const card: SenderCard = {
    senderKey: members.map(({ key }) => key).reduce((a, b) => (a < b ? a : b)),
    name,
    address,
    count: lines.length,
    firstAt: times[0] ?? null,
    lastAt,
    summary: null,
    summaryFrom: null,
    note: stillEmails ? inboxStillEmailingNote(unsubscribedAt) : null,
    lines,
    visibleLines: visibleLineCount(lines),
    markRead: rowIds.length > 1 ? { count: rowIds.length, label, targets: [], rowIds } : null,
    preference: rankTarget?.rank ?? null,
    preferenceTarget: null,
    rankTarget,
    rankedLower: members.every(({ entry }) => entry.kind !== 'card' && entry.ownerRank === 'lower'),
  };
  // Mail that is not sorted yet does not lift its sender, or every arrival would reorder the list.
  const placing = members.find(({ entry }) => entry.kind !== 'unsorted') ?? members[0];
  // The place is the position of the best sorted mail. A sender with positions 0 (unsorted) and 4
  // is placed at 4; if all its mail is unsorted, the first position is used.
  return { card, place: placing?.position ?? 0 };
}

function buildSenderCardsFromLedger(input: BuildInput) {
  const order = rankInboxWork(input);
  const members = order.map((entry, position) => ({
    ...senderOf(entry.row, input.account),
    entry,
    position,
  }));
  const cards = groupBySender(members)
    .map((group) => senderCardOf(group, input))
    .toSorted((a, b) => a.place - b.place)
    .map(({ card }) => card);
  // Counts mails and not sender cards: of 5 entries with 2 of kind card, needYou is 2 and more is
  // 3. The senders are those with at least one line that does not need the owner, so a sender can
  // have mail in both numbers.
  const needYou = order.filter(({ kind }) => kind === 'card').length;
  const senders = cards.filter(({ lines }) => lines.some(({ needsYou }) => !needsYou)).length;
  const counts: InboxWorkCounts = { needYou, more: order.length - needYou, senders };
  const view: SenderCardView = { workSessionId: null, cards, otherCardIds: [] };
  return { view, counts, order };
}

export function listInboxWork(workspaceId: string) {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox) return null;
  // Kept apart so that the same rows, connection and rules go into the build and back to the
  // caller, who then need not read them again.
  const read = {
    ...readWorkRows(mailbox),
    connection: inboxConnection(mailbox),
    ranking: inboxPreferences(workspaceId),
  };
  const built = buildSenderCardsFromLedger({
    ...read,
    account: mailbox.account,
    askEnabled: getProgramFlag(workspaceId, 'programs.proposedActions'),
    unsubscribedSenders: unsubscribedSenders(mailbox),
    sendTargets: inboxSendTargets(mailbox),
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    now: new Date(),
  });
  return { mailbox, ...read, ...built };
}
