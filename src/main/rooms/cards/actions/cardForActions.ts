/*
 * Turns a room result into the two views that button generation works from: a structured card for
 * the prompt, and one flat text that proposed buttons are checked against. Helpers render the
 * source, the expense fields, the labels of present buttons and the links; the builder gathers
 * them and reads the titles of other open cards from the store. Links are taken from the rendered,
 * already shortened source, so a link that stands beyond the cut is not offered. They join the
 * room's catalog under `open_link`, the list against which a proposed link is later compared.
 */
import { and, ne, notInArray } from 'drizzle-orm';
import { feedItems } from '#main/db/index.ts';
import type { ExpenseCandidate } from '#shared/expenses/index.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { programModule } from '../../definitions/programModules.ts';
import { cardField, listRoomRecords } from '../store/records.ts';
import { linksIn } from './buttonWords.ts';
import { CARD_ACTIONS_SKIPPED_STATUSES, type ActionCatalog, type CatalogOption } from './generatedAction.ts';
import type { RoomActionContext } from './roomActionContext.ts';

/**
 * Counts the characters of a mail body or an excerpt alone. The head lines that `renderCardSource`
 * puts before them come on top, so a rendered source can be longer than this.
 */
export const SOURCE_LIMIT = 6000;
const MAX_OTHER_CARDS = 10;
const MAX_LINKS = 5;

/** Pictures, counters and the small print of a mailing. */
const NOT_A_DESTINATION =
  /unsubscribe|opt-?out|email[-_]?preferences|privacy[-_]?policy|\/(?:pixel|beacon|track\/open|wf\/open)\b|\.(?:png|jpe?g|gif|svg|webp|ico|css|woff2?)(?:[?#]|$)|\/\/(?:www\.)?(?:w3|schema)\.org\//i;

/** A card as the proposer of its buttons sees it. */
export interface CardForActions extends Pick<
  RoomResult,
  'workType' | 'status' | 'title' | 'finding' | 'cautions' | 'draft'
> {
  openQuestions: string[];
  /**
   * Only questions that are still listed as missing but already have a value that is not blank;
   * the same questions also stand in `openQuestions`.
   */
  ownerAnswers: { question: string; answer: string }[];
  source: string;
  /**
   * Empty when the result has no expense candidate.
   */
  expense: string;
  existingButtons: string[];
  otherOpenCards: string[];
  /**
   * The room's catalog plus this card's own links, so it can differ between two cards of one room.
   */
  catalog: ActionCatalog;
}

/**
 * Drops empty strings along with false, null and undefined, which lets callers write `condition &&
 * text`: `present('a', '', false)` gives `['a']`.
 */
const present = (...texts: (string | false | null | undefined)[]): string[] =>
  texts.flatMap((text) => text || []);

/** `cardText` is all that a button may be grounded in. */
export function buildCardForActions(
  workspaceId: string,
  programId: string,
  cardId: string,
  result: RoomResult,
  room: Pick<RoomActionContext, 'catalog'>,
): { card: CardForActions; cardText: string } {
  const { workType, status, title, finding, cautions, draft, missing, values } = result;
  const source = renderCardSource(result);
  const links = sourceLinks(source);
  // A program without a module, or a module without buttons of its own, adds nothing.
  const ofModule = programModule(workspaceId, programId)?.cardButtons?.(workspaceId, cardId) ?? [];
  const card: CardForActions = {
    workType,
    status,
    title,
    finding,
    cautions,
    draft,
    openQuestions: missing.map(({ label }) => label),
    ownerAnswers: missing.flatMap(({ key, label }) => {
      // The own-key test keeps a key such as "constructor" from finding an inherited member, and
      // trimming makes an answer of mere spaces count as none.
      const answer = Object.hasOwn(values, key) && values[key]?.trim();
      return answer ? [{ question: label, answer }] : [];
    }),
    source,
    expense: renderExpense(result),
    existingButtons: [
      ...currentCardButtons(result),
      ...[...ofModule, ...result.proposedActions].map(({ label }) => label),
    ],
    // Every change of a card comes here: to read all others for ten titles would hold up everything else.
    otherOpenCards: listRoomRecords(
      workspaceId,
      programId,
      and(ne(feedItems.id, cardId), notInArray(cardField('status'), [...CARD_ACTIONS_SKIPPED_STATUSES])),
      MAX_OTHER_CARDS,
    ).map((other) => other.result.title),
    catalog: { ...room.catalog, ...(links.length > 0 && { open_link: links }) },
  };
  const answers = card.ownerAnswers.flatMap(({ question, answer }) => [question, answer]);
  const texts = [
    title,
    finding,
    card.openQuestions,
    answers,
    cautions,
    draft,
    source,
    card.expense,
    card.otherOpenCards,
  ];
  // `flat` gives each question, caution and title its own line. Existing buttons and the catalog
  // are left out, so a word or address that stands only there neither grounds a button nor counts
  // as known.
  return { card, cardText: texts.flat().join('\n') };
}

/**
 * Mail comes first: once `gmail` is there, `source` is not looked at. Without mail only a source
 * of kind "provided" yields text, and any other kind gives an empty string.
 */
function renderCardSource({ gmail, source }: RoomResult): string {
  if (!gmail) {
    if (source.kind !== 'provided') return '';
    // An empty excerpt falls back to the reference, and the limit applies to whichever is used.
    const material = (source.excerpt || source.reference).slice(0, SOURCE_LIMIT);
    return present(source.label && `Label: ${source.label}`, material).join('\n');
  }
  const { listUnsubscribe, userRepliedAt, calendarInvite: invite } = gmail.facts;
  const files = gmail.attachments.map(({ filename }) => filename).join(', ');
  const head = present(
    `Email from/to: ${gmail.recipient}`,
    `Subject: ${gmail.subject}`,
    `Date: ${gmail.date}`,
    files && `Attachments: ${files}`,
    listUnsubscribe && 'Has an unsubscribe link (mailing list)',
    userRepliedAt && `Owner already replied at ${userRepliedAt}`,
    invite && `Calendar invite: ${invite.method}${invite.recurring ? ', recurring' : ''}`,
  );
  // Only the body is cut, so subject, date and attachments survive however long the mail is.
  return `${head.join('\n')}\n\n${gmail.body.slice(0, SOURCE_LIMIT)}`;
}

function renderExpense({ expenseCandidate: expense }: RoomResult): string {
  if (!expense) return '';
  // The order of these entries is the order of the lines, and entries without a value are dropped
  // below. The amount is compared with null because 0 is a real amount: 0 with currency EUR
  // becomes "0 EUR", which is kept.
  return Object.entries({
    Vendor: expense.vendor,
    Amount: expense.amount !== null && `${expense.amount} ${expense.currency}`.trim(),
    Date: expense.transactionDate,
    'Payment type': expense.paymentType,
    Category: expense.categoryAccountRef?.name ?? expense.category,
    'Paid from': expense.sourceAccountRef?.name ?? expense.destinationAccount,
    Status: expense.status,
    'Possible duplicate of': expense.possibleDuplicateOf,
    'Import state': expense.action?.state,
  })
    .flatMap(([name, value]) => (value ? `${name}: ${value}` : []))
    .join('\n');
}

/** A redirect would show Google's name for a page that is somebody else's. */
export function sourceLinks(text: string, limit = MAX_LINKS): CatalogOption[] {
  // The limit is applied after the filter, so a dropped tracking link does not use up one of the
  // five places. Only identical links are merged: two pages of one host both stay, under the same
  // label.
  return [...new Set(linksIn(text))]
    .flatMap((target) => {
      const host = URL.parse(target)?.hostname;
      if (!host || NOT_A_DESTINATION.test(target)) return [];
      return /(?:^|\.)google\.com$/.test(host) && target.includes('/url?') ? [] : [{ target, label: host }];
    })
    .slice(0, limit);
}

/**
 * The state of the import is asked before the status of the expense: a possible duplicate that
 * already waits for approval shows "Approve & import". Without an action or a matching state the
 * plain import label remains.
 */
function importButton(expense: ExpenseCandidate | undefined): string {
  const state = expense?.action?.state;
  if (state === 'pending_approval') return 'Approve & import';
  if (state === 'outcome_unknown' || state === 'submitting') return 'Check status';
  if (expense?.status === 'possible_duplicate') return 'Not a duplicate — allow import';
  return state === 'failed_before_submission' ? 'Import again' : 'Import to QuickBooks';
}

/**
 * Derives the labels from the result alone. A mail draft with nothing missing, no invitation and
 * `send_source_reply` available gives "Send email", "Mark read", "Add to To-Do", "Later" and the
 * teaching entry.
 */
function currentCardButtons(card: RoomResult): string[] {
  const { workType, gmail, source, missing, availableActions } = card;
  const isExpense = workType === 'expense_candidate';
  const isMail = source.kind === 'gmail' || gmail !== undefined;
  return present(
    ...(gmail?.facts.calendarInvite?.method === 'REQUEST' ? ['Accept', 'Decline'] : []),
    isExpense && importButton(card.expenseCandidate),
    missing.length > 0 && (workType === 'draft' ? 'Update reply' : 'Send answers'),
    workType === 'draft' && (availableActions.includes('send_source_reply') ? 'Send email' : 'Review reply'),
    workType === 'action' && isMail && 'Open email',
    isMail ? 'Mark read' : 'Mark handled',
    'Add to To-Do',
    'Later',
    isExpense && 'Not an expense — skip',
    'Teach Tavrin (This is important / This does not need me / Save to Knowledge)',
  );
}
