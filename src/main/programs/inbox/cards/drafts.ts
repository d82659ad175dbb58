/** Writes a reply, or the questions that it waits for, onto the reply cards. It sends nothing. */
import { desc, inArray, isNotNull, lt, sql } from 'drizzle-orm';
import { inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { resolveModelForTask } from '#main/models/index.ts';
import { cardOwnerWorkNow, changeCard, roomDraftHashOf } from '#main/rooms/cards/index.ts';
import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import {
  INBOX_BACKGROUND_DRAFTS,
  INBOX_DRAFT_PARALLEL,
  INBOX_MANUAL_DRAFTS,
  INBOX_MAX_ATTEMPTS,
  inboxBackoffMs,
} from '#shared/inbox/index.ts';
import { cardIsClosed, resultStatus, type CardQuestion, type RoomResult } from '#shared/rooms/index.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { recordDraft } from '../ledger/placement.ts';
import {
  inTransaction,
  isDue,
  later,
  ofMailbox,
  rowById,
  rowsByMessageIds,
  selectRows,
  shownAs,
  type InboxMailbox,
  type InboxRow,
} from '../ledger/rows.ts';
import { failureText, gmailInboxTransport, type InboxTransport } from '../sync/transport.ts';
import { inboxGatewayCall, ModelPass, type InboxModelCall, type PassStop } from '../triage/modelCalls.ts';
import type { InboxRunMode } from '../triage/runInboxTriage.ts';
import { readDraftAnswer, readDraftSearch } from './draftPrompt.ts';
import { draftQuestion, ownerMaterial, type OwnerMaterial } from './draftQuestion.ts';
import { findEarlierMail, knownOfMail, mailWords } from './knownOfMail.ts';
import { cardAddress, inboxCard } from './roomCards.ts';
import { writeInboxCard } from './writeCard.ts';

const log = createLogger('inbox');

/**
 * The last character may not be punctuation or a closing bracket, so a full stop after a link is
 * not taken for part of it. With the g flag, `match` returns the whole links.
 */
const LINK = /(?:https?:\/\/|www\.)[^\s<>"]*[^\s<>".,;:!?)]/gi;
const FOREIGN_LINK =
  'This draft holds a link that is not from your rules or knowledge. Check it before you send.';

export interface InboxDraftsOutcome {
  drafted: number;
  failed: number;
  /** Cards that were left alone, because the owner is working on them. */
  kept: number;
  /**
   * Null does not mean that every waiting mail was handled: a pass that used up its calls or lost
   * its lease also ends with null.
   */
  stoppedBy: PassStop | 'account' | null;
}

interface DraftOptions {
  mode: InboxRunMode;
  capUsd: number;
  call?: InboxModelCall;
  transport?: InboxTransport;
  renewLease?: () => boolean;
  /** In place of the mail that was sorted as needing a reply. */
  onlyRowIds?: readonly string[];
}

/**
 * One object for all workers of a pass. They change `outcome`, `callsLeft` and `pass` in place, so
 * a limit reached by one holds for the others.
 */
interface Run {
  mailbox: InboxMailbox;
  transport: InboxTransport | undefined;
  pass: ModelPass;
  owner: OwnerMaterial;
  outcome: InboxDraftsOutcome;
  /**
   * Counts replies begun, not requests: a reply with a search asks the model twice and takes one.
   */
  callsLeft: number;
}

/**
 * `IS NOT` also compares NULL, so a row that was never drafted is selected; with `<>` it would
 * drop out. Recording the row's own message as drafted ends its candidacy. The due time and the
 * limit on tries hold for `onlyRowIds` too. The newest mail comes first and so gets the calls when
 * they are short.
 */
const draftCandidates = (mailboxId: string, at: string, onlyRowIds?: readonly string[]): InboxRow[] =>
  selectRows(
    ofMailbox(mailboxId),
    shownAs('card'),
    isNotNull(messages.resultId),
    onlyRowIds
      ? inArray(messages.id, [...onlyRowIds])
      : sql`${messages.triageJson} ->> '$.category' = 'reply_needed'`,
    sql`${messages.draftMessageId} IS NOT ${messages.messageId}`,
    isDue(at),
    lt(messages.fetchAttempts, INBOX_MAX_ATTEMPTS),
  )
    .orderBy(desc(messages.receivedAt))
    .all();

/**
 * The wait is set whether or not the try counts. It is reckoned for the try that has just failed:
 * with no earlier tries, inboxBackoffMs gets 1.
 */
function recordFailedDraft({ outcome }: Run, row: InboxRow, error: string, counts: boolean): void {
  outcome.failed++;
  log.warn({ rowId: row.id, error }, 'Inbox reply could not be drafted');
  recordDraft(row.id, { retryAt: later(timestamp(), inboxBackoffMs(row.fetchAttempts + 1)), error, counts });
}

/** The row's reply card, showing the row's mail, if the owner has no work on it. */
async function cardToDraft(run: Run, row: InboxRow, cardId: string): Promise<RoomResult | undefined> {
  const { mailbox, transport } = run;
  const { workspaceId } = mailbox;
  // Reads the card afresh at each call. A missing or closed card, or one for other work, is passed
  // over silently; only the owner's work on it counts as kept.
  const read = () => {
    const card = inboxCard(workspaceId, cardId);
    if (card?.workType !== 'draft' || cardIsClosed(card.status)) return undefined;
    if (!cardOwnerWorkNow(workspaceId, cardId, card)) return card;
    run.outcome.kept++;
    return undefined;
  };
  const card = read();
  // Undefined when the card has no mail or its mail has no row. The card is then used as it
  // stands.
  const shown = card?.gmail && rowsByMessageIds(mailbox.id, [card.gmail.messageId]).get(card.gmail.messageId);
  // Only a card that shows older mail is rewritten. If it shows Monday's mail and the row is
  // Tuesday's, the steps below put Tuesday's on it; the other way round it is returned as it is.
  if (!shown || shown.receivedAt >= row.receivedAt) return card;
  // The row joined while the owner had work on the card, which they have taken back since.
  const request = { workspaceId, mailbox, row, transport, redraft: { workType: 'draft' } } as const;
  // After a successful write the card is read again, because draftRow later compares the revision
  // of the card returned here.
  const { kind } = await writeInboxCard({ ...request, reason: 'placed', from: ['on_work'] });
  if (kind === 'card') return read();
  recordFailedDraft(run, row, 'The conversation could not be read again.', true);
  return undefined;
}

/** What a new draft changes on its card. */
export function draftedCard(
  { cautions, gmail }: RoomResult,
  answer: { draft: string; missing: CardQuestion[] },
  owner: OwnerMaterial,
): Partial<RoomResult> {
  // Compares the link's exact text. One that comes from the email, the records or found mail is
  // foreign too, as only rules and knowledge are looked at.
  const isForeign = (link: string) => !owner.rules.includes(link) && !owner.knowledge.includes(link);
  const hasForeignLink = answer.draft.match(LINK)?.some(isForeign);
  // Earlier cautions stay, and the Set keeps the one about links from appearing twice on a card
  // that already has it. `draftFor` ties the draft to the mail that the card shows.
  return {
    ...answer,
    roomDraftHash: roomDraftHashOf(answer.draft),
    draftFor: gmail?.messageId,
    cautions: [...new Set([...cautions, ...(hasForeignLink ? [FOREIGN_LINK] : [])])],
  };
}

/** With one search before the answer, where the model wants it. */
async function askForReply({ mailbox, transport, pass, owner }: Run, row: InboxRow, gmail: GmailSnapshot) {
  const { workspaceId, connectionId } = mailbox;
  const given = Object.values(owner);
  const known = await knownOfMail(workspaceId, [mailWords(gmail)], given);
  // The only question that offers a search. Without a reply or without search words it is returned
  // as it is, so draftRow sees its error.
  const asked = await pass.ask(draftQuestion(mailbox, gmail, owner, { row, known, canSearch: true }));
  const words = asked.reply && readDraftSearch(asked.reply.text);
  if (!words) return asked;
  known.push(...(await knownOfMail(workspaceId, words, [...given, ...known])));
  const search = findEarlierMail(transport ?? gmailInboxTransport, connectionId, gmail, words);
  // A failed search does not cost the reply: null reaches toldOfSearch, and the model is told of
  // the failure.
  const earlierMail = await search.catch((error: unknown) => {
    log.warn({ rowId: row.id, error: failureText(error) }, 'Earlier mail could not be searched for a draft');
    return null;
  });
  // `canSearch` is left out, which ends the exchange here. If the model still answers with a
  // search, readDraftAnswer finds neither reply nor question and the try fails.
  return pass.ask(draftQuestion(mailbox, gmail, owner, { row, known, earlierMail }));
}

async function draftRow(run: Run, row: InboxRow, cardId: string): Promise<void> {
  const { mailbox, outcome, owner } = run;
  const { workspaceId } = mailbox;
  const card = await cardToDraft(run, row, cardId);
  const gmail = card?.gmail;
  if (!card || !gmail) return;
  // The room's agent has written it, or another pass.
  if (card.draft || card.missing.length > 0) {
    // Recording the message as drafted keeps the row from being selected again at the next pass.
    outcome.kept++;
    return recordDraft(row.id, { draftMessageId: row.messageId });
  }
  // Comes after the checks of the card, so a card that needs no draft uses up no call. With one
  // left and two workers, the first sees 1 and goes on, the second sees 0 and returns. Its row is
  // left unmarked and remains a candidate.
  if (run.callsLeft-- <= 0) return;

  const asked = await askForReply(run, row, gmail);
  if (!asked.reply) {
    const { error } = asked;
    if (!error) return;
    // An outage uses up no try.
    return recordFailedDraft(run, row, error, asked.isRefused);
  }
  // A truncated answer is not even parsed, and counts as one without content.
  const answer = asked.reply.truncated ? null : readDraftAnswer(asked.reply.text);
  if (!answer) return recordFailedDraft(run, row, 'The answer held neither a reply nor a question.', true);

  // Whatever happened to the card meanwhile holds: an edit, a run, a newer mail, another pass's draft.
  const now = inboxCard(workspaceId, cardId);
  // The model's answer takes time, so the card and the row are read again. A card that is gone has
  // no revision and fails the comparison too. Nothing is recorded on the row then, so a later pass
  // can take it up.
  const isOurs = now?.revision === card.revision && rowById(row.id)?.display === 'card';
  if (!isOurs || cardOwnerWorkNow(workspaceId, cardId, now)) {
    outcome.kept++;
    return;
  }

  const next = { ...card, ...draftedCard(card, answer, owner) };
  // The row's mark and the card's draft belong together: if the card cannot be changed, the row
  // must not count as drafted. The status is worked out from the merged card, since the new draft
  // or questions bear on it.
  inTransaction(() => {
    recordDraft(row.id, { draftMessageId: row.messageId });
    changeCard(cardAddress(workspaceId, cardId), card.revision, () => ({
      ...next,
      status: resultStatus(next),
    }));
  });
  outcome.drafted++;
}

/** The owner's Reply runs it without the mailbox's lease: the card's revision is what keeps two passes apart. */
export async function runInboxDrafts(
  workspaceId: string,
  options: DraftOptions,
): Promise<InboxDraftsOutcome> {
  const {
    mode,
    capUsd,
    transport,
    renewLease,
    call = inboxGatewayCall('inbox-draft', 'inbox_draft'),
  } = options;
  const outcome: InboxDraftsOutcome = { drafted: 0, failed: 0, kept: 0, stoppedBy: null };
  const mailbox = activeMailbox(workspaceId);
  const waiting = mailbox ? draftCandidates(mailbox.id, timestamp(), options.onlyRowIds) : [];
  // Checked before the model is resolved, so a missing model is reported only when there is mail
  // to draft.
  if (!mailbox || waiting.length === 0) return outcome;

  const model = resolveModelForTask('inbox_draft', { workspaceId });
  if (!model) return { ...outcome, stoppedBy: 'account' };
  const runId = `inbox-draft/${mailbox.id}/${Date.now()}/${mode}`;
  const pass = new ModelPass({ workspaceId, call, model, capUsd, runId });
  const callsLeft = mode === 'manual' ? INBOX_MANUAL_DRAFTS : INBOX_BACKGROUND_DRAFTS;
  const run: Run = { mailbox, transport, pass, outcome, callsLeft, owner: ownerMaterial(workspaceId) };
  // Each worker takes the next row with `shift`, which runs without a pause, so no two get the
  // same one. The lease is renewed before each row. Without `renewLease` the result is undefined
  // and work goes on; only false stops it.
  const work = async () => {
    while (!pass.stoppedBy && run.callsLeft > 0 && renewLease?.() !== false) {
      const row = waiting.shift();
      if (!row?.resultId) return;
      // Caught for each row, so that one failure neither rejects Promise.all nor ends its worker.
      // It counts as a try.
      await draftRow(run, row, row.resultId).catch((error: unknown) =>
        recordFailedDraft(run, row, failureText(error), true),
      );
    }
  };
  await Promise.all(Array.from({ length: INBOX_DRAFT_PARALLEL }, work));
  // An account problem takes precedence over the reason that the pass itself gives.
  return { ...outcome, stoppedBy: pass.hasAccountProblem ? 'account' : pass.stoppedBy };
}
