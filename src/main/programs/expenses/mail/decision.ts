/** Which mail a card calls for in its present stage. */
import type { EmailChannel } from '#main/email/index.ts';
import { expenseFacts } from '#main/rooms/cards/index.ts';
import {
  cents,
  docNumberOf,
  entryLines,
  expenseStage,
  needsReconnect,
  questionLine,
  renderConfirmation,
  renderFailed,
  renderLogged,
  renderNeedsConnection,
  renderOutcomeUnknown,
  renderQuestions,
  type ExpenseAction,
  type ExpenseStage,
} from '#shared/expenses/index.ts';
import { unansweredQuestions, type CardQuestion } from '#shared/rooms/index.ts';
import { expenseChoicesFor } from '../books/questionChoices.ts';
import { quickBooksEnvironment } from '../posting/binding.ts';
import type { CardAddress, ExpenseCard } from '../posting/expenseCard.ts';
import { newVendorOf } from '../posting/payload.ts';

/**
 * Describes a mail without sending it. The text is a function because the code is supplied only
 * when the mail is written; of the mails made here, only the confirmation uses it.
 */
export interface ExpenseMail {
  /** The mail goes once for each key. */
  key: string;
  kind: 'questions' | 'confirmation' | 'logged' | 'notice';
  audience: 'owner' | 'approver' | 'forwarder';
  requiresCode?: boolean;
  text(code: string | null): string;
  context?: Record<string, unknown>;
}

export const notice = (key: string, audience: ExpenseMail['audience'], text: string): ExpenseMail => ({
  key,
  kind: 'notice',
  audience,
  text: () => text,
});

/** By mail nothing is asked of a card that is being read, and one that the owner has put aside is left alone. */
export function mailStage({ workspaceId, programId, id }: CardAddress, card: ExpenseCard) {
  const facts = expenseFacts(workspaceId, programId, id);
  const stage = expenseStage(card, facts);
  const asks = stage === 'needs_answer' || stage === 'duplicate';
  // Being put aside outranks every other stage. A card at 'needs_answer' with an attempt still
  // open is seen as 'working', for which expenseEmailDecision sends nothing.
  const seen: ExpenseStage =
    card.status === 'deferred' ? 'skipped' : asks && facts.attemptOpen ? 'working' : stage;
  return { ...facts, stage: seen };
}

/** They come with their choices, in the order in which a mail numbers them. */
export const openQuestions = ({ workspaceId, programId }: CardAddress, card: ExpenseCard): CardQuestion[] =>
  unansweredQuestions({ ...card, missing: expenseChoicesFor(workspaceId, programId, card) });

function importMail(channel: EmailChannel, card: ExpenseCard, action: ExpenseAction, fromPhoto: boolean) {
  const { expenseCandidate: entry, revision } = card;
  // The cap is in cents and is compared after conversion: with a cap of 50000, USD 500.00 needs no
  // code and USD 500.01 does. Any other currency needs one whatever the amount, and a missing
  // amount counts as 0.
  const { approvalCapCents: cap, grantVersion } = channel;
  // Typed by the action's state, so a new state does not compile until its mail, or null, is
  // decided here. The entries are functions, and only the one for the present state is run.
  const mails: Record<ExpenseAction['state'], () => ExpenseMail | null> = {
    pending_approval: () => ({
      // Whatever voids the approval of an earlier mail brings a new one.
      key: `confirmation:r${revision}:v${grantVersion}`,
      kind: 'confirmation',
      audience: 'approver',
      requiresCode: entry.currency !== 'USD' || cents(entry.amount ?? 0) > cap,
      text: (code) =>
        renderConfirmation(entry, docNumberOf(action), code, cap, fromPhoto, newVendorOf(action.payload)),
      context: { resultRevision: revision, payloadRevision: action.payloadRevision },
    }),
    // The outcome is not known yet; the states that follow have their own mails.
    submitting: () => null,
    confirmed: () => ({
      key: `logged:${action.id}`,
      kind: 'logged',
      audience: 'forwarder',
      text: () => renderLogged(entry, action, quickBooksEnvironment(action.destinationConnectionId)),
    }),
    outcome_unknown: () => notice(`unknown:${action.id}`, 'approver', renderOutcomeUnknown(action)),
    // Only the owner is asked to reconnect; other failures go to the approver.
    failed_before_submission: () =>
      notice(
        `not-posted:${action.id}`,
        needsReconnect(action.error) ? 'owner' : 'approver',
        renderFailed(action.error),
      ),
  };
  return mails[action.state]();
}

export function expenseEmailDecision(
  channel: EmailChannel,
  at: CardAddress,
  card: ExpenseCard,
  fromPhoto: boolean,
): ExpenseMail | null {
  const { expenseCandidate: entry, resolutionBlocker: blocker, lastResolution } = card;
  // Comes before the look at the action, so a card put aside gets no mail about its import either.
  if (card.status === 'deferred') return null;
  // Once there is an import action, its state alone decides the mail, and the card's stage is not
  // consulted.
  if (entry.action) return importMail(channel, card, entry.action, fromPhoto);

  const { stage, failedAttempts, interruptedRunId } = mailStage(at, card);
  // Names the attempt that a notice is about. Looking at the card again after the same run gives
  // the same key and no second mail, while a later run that stops in the same stage gives a new
  // one. Without any run the revision stands in, as in "stalled:r3".
  const attempt = interruptedRunId ?? blocker?.runId ?? lastResolution?.runId ?? `r${card.revision}`;
  const stopped = (audience: ExpenseMail['audience'], text: string) =>
    notice(`${stage}:${attempt}`, audience, text);
  const RETRY =
    'Reply "retry" to try again, tell me what to change, or reply "skip" if this isn\'t an expense.';
  const inTavrin = `Open the room in Tavrin. ${blocker?.nextAction ?? ''}`.trim();
  switch (stage) {
    case 'needs_answer': {
      const questions = openQuestions(at, card);
      // The stage asks for an answer but no question is open, so a reply could not help, and the
      // owner is sent to the room instead.
      if (questions.length === 0) return stopped('owner', `I can't go on with this one. ${inTavrin}`);
      const questionKeys = questions.map(({ key }) => key);
      // Built from the run and the open questions in their order, such as
      // "questions:run7:vendor,category". Once the vendor is answered, the key ends in "category"
      // alone, and a mail with the remaining question can go out.
      return {
        key: `questions:${lastResolution?.runId ?? ''}:${questionKeys.join()}`,
        kind: 'questions',
        audience: 'forwarder',
        text: () => renderQuestions(questions.map(questionLine)),
        context: { questionKeys },
      };
    }
    case 'duplicate':
      return stopped(
        'approver',
        `This looks like a duplicate of ${entry.possibleDuplicateOf ?? 'another expense'}, so I haven't logged it:\n\n${entryLines(entry)}\n\nReply "not a duplicate" if it is a separate expense, or "skip" to drop it.`,
      );
    case 'needs_connection':
      return stopped('owner', renderNeedsConnection(failedAttempts));
    case 'paused':
      // The key is fixed, unlike those of the other notices, so pausing the room a second time
      // does not bring this mail again.
      return notice(
        'paused',
        'owner',
        'I have this receipt, but the room is not processing expenses by itself. Turn that on in the room in Tavrin, or reply "retry" and I\'ll read just this one.',
      );
    case 'stuck':
      return stopped('owner', `I've tried ${failedAttempts} times and couldn't read this one. ${inTavrin}`);
    case 'interrupted':
      return stopped('approver', `Tavrin closed while I was reading this one. ${RETRY}`);
    case 'failed_attempt':
    case 'stalled':
      return stopped('approver', `I couldn't finish reading this one, and nothing was posted. ${RETRY}`);
    // Cards put aside by the owner have already left at the top, so this is a card closed in
    // another way. The revisions match only if nothing has changed the card since its last
    // resolution was published.
    case 'skipped':
      // Whoever closes it by hand or with "skip" knows; that an answer has closed it must be said.
      return lastResolution?.publishedRevision === card.revision
        ? stopped('forwarder', "This one was private, so I've closed it. Nothing was posted.")
        : null;
    // Stages that ask nothing of anyone, such as 'working', bring no mail.
    default:
      return null;
  }
}
