/** Reads what is on Work: the open rows, and their cards and to-dos. Each query serves all rows. */
import { and, eq, inArray, max, type SQL } from 'drizzle-orm';
import {
  feedItems,
  getDb,
  inboxFeedback as feedback,
  inboxMessages as messages,
  todos,
} from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import {
  buttonsOfCard,
  cardLiveRun,
  cardOwnerWork,
  cardsWithLiveRun,
  currentCardActionSets,
} from '#main/rooms/cards/index.ts';
import {
  inboxTodoId,
  isLiveGmailState,
  latestDoneUnsubscribe,
  parseReceipts,
  readTriageAnswer,
  type InboxActionReceipt,
} from '#shared/inbox/index.ts';
import {
  cardIsClosed,
  roomResultSchema,
  type CardButton,
  type RoomResult,
  type SenderLineMenuItem,
} from '#shared/rooms/index.ts';
import { inChunks, isOpen, ofMailbox, storedGmail, type InboxMailbox } from '../ledger/rows.ts';

/**
 * When inFlight is set, ownerWork is 'in_flight'. When there is nothing to suggest, suggested is
 * absent and not an empty list.
 */
export interface LinkedCard {
  id: string;
  createdAt: string;
  result: RoomResult;
  ownerWork: 'in_flight' | 'edited' | null;
  inFlight: { kind: 'sending' } | { kind: 'run'; queuedAt: string | null; answers: boolean } | null;
  suggested?: SenderLineMenuItem[];
}

export type InboxWorkRow = ReturnType<typeof workRowOf>;

/**
 * An undefined condition is ignored by and(), so leaving out which reads all open rows of the
 * mailbox.
 */
function openRows(mailboxId: string, which?: SQL) {
  const { id: rowId, messageId, threadId, rfcMessageId, senderAddress, senderName, subject } = messages;
  const { receivedAt, state, display, stateReason, stateChangedAt, triagedAt } = messages;
  const { claimLabel, resultId, remindAt, replyAddressOk } = messages;
  const { gmailUnread, gmailInInbox, gmailGone, triageJson, factsJson, actionReceiptsJson } = messages;
  const mail = { rowId, messageId, threadId, rfcMessageId, senderAddress, senderName, subject, receivedAt };
  const moved = { state, display, stateReason, stateChangedAt, triagedAt };
  const standing = { ...moved, claimLabel, resultId, remindAt, replyAddressOk };
  const gmail = { gmailUnread, gmailInInbox, gmailGone };
  return getDb()
    .select({ ...mail, ...standing, ...gmail, triageJson, factsJson, actionReceiptsJson })
    .from(messages)
    .where(and(ofMailbox(mailboxId), isOpen, which))
    .all();
}

function pendingWrite(receipts: readonly InboxActionReceipt[]) {
  // The last receipt of a line decides, whatever came before it: an executing receipt followed by
  // a settled one gives null, so the row no longer counts as waiting on a write.
  const state = receipts.findLast(({ origin }) => origin === 'line')?.state;
  return state === 'executing' || state === 'unconfirmed' ? state : null;
}

function workRowOf(
  { triageJson, actionReceiptsJson, ...row }: ReturnType<typeof openRows>[number],
  account: string,
  todoIds: ReadonlySet<string>,
) {
  // Parsed once and used for both the pending write and the unsubscribe. The raw receipts and
  // triage text are taken out of the row above, so what later code sees is the parsed form.
  const receipts = parseReceipts(actionReceiptsJson);
  return {
    ...row,
    triage: triageJson && readTriageAnswer(triageJson),
    pendingWrite: pendingWrite(receipts),
    noteToSelf: row.senderAddress === account || row.factsJson?.noteToSelf === true,
    todoAdded: todoIds.has(inboxTodoId(row.rowId)),
    unsubscribed: latestDoneUnsubscribe(receipts) !== undefined,
  };
}

/** A button with a fast path is left to the card, which shows the call before it is made. */
function suggestionItems(actions: readonly CardButton[]): SenderLineMenuItem[] {
  return actions.flatMap(({ status, fastPath, catalog, key, label }) => {
    // Returning an empty list drops the button from the menu, as flatMap flattens it away.
    if (status !== 'available' || fastPath || catalog?.entry === 'grant_web_access') return [];
    if (catalog?.entry === 'open_link') {
      return { action: 'open_link', label, href: catalog.target };
    }
    // These two entries keep their own names as actions. Other buttons get their key behind a
    // prefix, so a key "reply" becomes "suggested:reply" and cannot be mistaken for one of the
    // fixed actions.
    const isOfApp = catalog?.entry === 'reconnect_source' || catalog?.entry === 'set_schedule';
    return { action: isOfApp ? catalog.entry : `suggested:${key}`, label };
  });
}

/**
 * Loads the cards by id and returns those that can be used. An id may be missing from the result,
 * so callers must allow for a row whose card is not found.
 */
function linkedCards(workspaceId: string, cardIds: readonly string[]): Map<string, LinkedCard> {
  const stored = inChunks(cardIds).flatMap((ids) =>
    getDb()
      .select({
        id: feedItems.id,
        ofWorkspace: feedItems.workspaceId,
        createdAt: feedItems.createdAt,
        payload: feedItems.payload,
      })
      .from(feedItems)
      .where(inArray(feedItems.id, ids))
      .all(),
  );
  // Fetched once for the workspace, so cardLiveRun is asked only about cards that are in this set.
  const running = cardsWithLiveRun(workspaceId);
  const suggests = getProgramFlag(workspaceId, 'programs.proposedActions');
  // With the flag off this stays undefined, and no card gets suggestions.
  const sets = suggests ? currentCardActionSets(workspaceId, cardIds) : undefined;

  // Sending is tested first and wins over a run. A closed card is not in flight, even if a run for
  // it is still live.
  const cardInFlightNow = (id: string, { status }: RoomResult): LinkedCard['inFlight'] => {
    if (status === 'sending') return { kind: 'sending' };
    const run = running.has(id) && !cardIsClosed(status) ? cardLiveRun(workspaceId, id) : undefined;
    return run ? { kind: 'run', ...run } : null;
  };
  const cards = new Map<string, LinkedCard>();
  for (const { id, ofWorkspace, createdAt, payload } of stored) {
    const result = roomResultSchema.safeParse(payload).data;
    // The query selects by id alone, so this check is what keeps out cards of other workspaces. A
    // payload that does not fit the schema is skipped here too, instead of failing the whole read.
    if (!result || ofWorkspace !== workspaceId) continue;
    const inFlight = cardInFlightNow(id, result);
    const suggested = sets ? suggestionItems(buttonsOfCard(result, sets.get(id))) : [];
    // Work in flight comes before what the card itself says, such as an edit by the owner.
    const ownerWork = inFlight ? 'in_flight' : cardOwnerWork(result);
    cards.set(id, { id, createdAt, result, inFlight, ownerWork, ...(suggested.length > 0 && { suggested }) });
  }
  return cards;
}

/** A row that Gmail no longer holds stays only while the owner is working on its card. */
export function readWorkRows({ id, workspaceId, account }: InboxMailbox, which?: SQL) {
  const open = openRows(id, which);
  // Rows can share a card, so the ids are made unique, and rows without a card add none.
  const cards = linkedCards(workspaceId, [...new Set(open.flatMap(({ resultId }) => resultId ?? []))]);
  // To-do ids are derived from row ids, so one lookup by id tells which rows already have a to-do,
  // without a link stored on the row.
  const added = inChunks(open.map(({ rowId }) => inboxTodoId(rowId))).flatMap((ids) =>
    getDb().select({ id: todos.id }).from(todos).where(inArray(todos.id, ids)).all(),
  );
  const todoIds = new Set(added.map((todo) => todo.id));
  const rows = open
    .filter((row) => {
      // The cards must be loaded before this filter, as ownerWork comes from them. If the card was
      // skipped in linkedCards, nothing holds the row and its Gmail state alone decides.
      const isHeld = row.display === 'card' && row.resultId && cards.get(row.resultId)?.ownerWork;
      return isHeld || isLiveGmailState(storedGmail(row));
    })
    .map((row) => workRowOf(row, account, todoIds));
  return { rows, cards };
}

/** The card on which the mail waits for the owner. */
export function openCardOf(
  { display, resultId }: InboxWorkRow,
  cards: ReadonlyMap<string, LinkedCard>,
): LinkedCard | undefined {
  // The display is checked as well as the id, because a row may keep a resultId while it is shown
  // in another way.
  const card = display === 'card' && resultId ? cards.get(resultId) : undefined;
  return card && !cardIsClosed(card.result.status) ? card : undefined;
}

/** Without reading the rest of Work, which is most of it. */
export function countNeedYou(mailbox: InboxMailbox): number {
  // The condition narrows the query, but the checks on Gmail state and closed cards still run.
  // Rows are counted, not cards: two mails on one open card count as 2.
  const { rows, cards } = readWorkRows(mailbox, eq(messages.display, 'card'));
  return rows.filter((row) => openCardOf(row, cards)).length;
}

/** By address, when the owner last unsubscribed. Each unsubscribe is kept as feedback, so no mail is read for it. */
export function unsubscribedSenders({ workspaceId, programId, account }: InboxMailbox): Map<string, string> {
  const latest = getDb()
    .select({ address: feedback.senderKey, at: max(feedback.createdAt) })
    .from(feedback)
    .where(
      and(
        eq(feedback.workspaceId, workspaceId),
        eq(feedback.programId, programId),
        eq(feedback.account, account),
        eq(feedback.kind, 'unsubscribed'),
      ),
    )
    .groupBy(feedback.senderKey)
    .all();
  // Feedback without an address cannot be matched to a sender, so it is dropped.
  return new Map(latest.flatMap(({ address, at }) => (address && at ? [[address, at] as const] : [])));
}
