/** Carries out what people write back about an expense. */
import { and, eq, isNull, sql } from 'drizzle-orm';
import {
  emailChannelMessages as messages,
  emailChannelOutbox as outbox,
  getDb,
  timestamp,
} from '#main/db/index.ts';
import {
  isStillOn,
  readReply,
  sentChannelMailById,
  type ChannelMail,
  type EmailChannel,
  type MoreThanCommand,
  type ReplyCommand,
} from '#main/email/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findRoomRecord, submitRoomResultAnswers } from '#main/rooms/cards/index.ts';
import { stableId } from '#main/rooms/requests/index.ts';
import { expenseResultImportable, type ExpenseStage } from '#shared/expenses/index.ts';
import { submitExpenseResolution } from '../cases/admission.ts';
import { forgetOtherCompany, OTHER_COMPANY } from '../posting/company.ts';
import { UNCERTAIN_OUTCOME } from '../cases/ownerActions.ts';
import { approveExpenseAction } from '../posting/approve.ts';
import { closeUnposted } from '../posting/closeUnposted.ts';
import { isExpenseCard, type CardAddress, type ExpenseCard } from '../posting/expenseCard.ts';
import { clearExpenseDuplicateFlag, prepareExpenseAction } from '../posting/prepare.ts';
import { checkExpenseStatus } from '../posting/settle.ts';
import { closeInterruptedCardRuns } from '../posting/stoppedCommits.ts';
import { mailStage, openQuestions } from './decision.ts';
import {
  changeMessage,
  messagesIn,
  notify,
  readMessages,
  reasonOf,
  writerOf,
  type Message,
} from './messages.ts';
import { answersFor, approvalProblem, replyAuthorityProblem, stageRefusal } from './replyRules.ts';

/**
 * Works through the replies stored for a channel. Held ones, which matched no forward, get a
 * question back; pending ones are read into a command and applied to the expense card of their
 * intake. The writer's authority is checked before the card is looked up, and most commands then
 * have to pass a check of the card's stage. The handlers share one Reply and answer an Outcome: a
 * string is mailed to the writer, null sends nothing by itself. Either way the result is written
 * on the message row, which takes it out of the pending ones.
 */
const log = createLogger('expense-mail');

/**
 * Given to both reads of a pass, so held and pending replies don't use up each other's share.
 */
const REPLIES_A_CYCLE = 25;
/**
 * Shortens only the quotation in the question. The whole rest is stored with the command, as a
 * signature has to be compared in full.
 */
const MAX_REST = 300;
const WHICH_EXPENSE =
  "I couldn't tell which expense that reply was about. Please reply directly to the email that shows it, or forward the receipt again.";
const SUPERSEDED = 'A reply by email took the place of this attempt.';

/** A reply whose writer may do what it asks. */
interface Reply {
  channel: EmailChannel;
  at: CardAddress;
  card: ExpenseCard;
  /**
   * Worked out once, before the command runs. A handler that changes the card still sees the stage
   * from before.
   */
  stage: ExpenseStage;
  writer: string;
  /**
   * The mail that was answered, found by the reply's `inReplyTo`. An approval is refused without
   * it; answers and corrections can do without.
   */
  parent: ChannelMail | undefined;
  /**
   * Derived from the id of the message, so the same reply gives the same request id if it is
   * handled twice.
   */
  clientRequestId: string;
  /**
   * For handlers that have something to say although the command took effect: a null outcome sends
   * no mail.
   */
  tell(text: string): void;
}

/** A refusal; null when the command took effect. */
type Outcome = string | null;

async function approve({ channel, at, card, parent, writer }: Reply, code: string | null): Promise<Outcome> {
  const problem = approvalProblem(channel, parent, card, at.id, code, writer);
  // A missing parent is already refused by `approvalProblem`, so `!parent` is here for the type
  // and never turns into a silent success.
  if (problem || !parent) return problem;
  // If this throws, the code below is not marked as used, and `processReply` tells the writer why.
  await approveExpenseAction(at.workspaceId, at.programId, at.id, card.revision);
  // Only now: an approval that QuickBooks could not take brings no new mail, and has to be given again.
  if (parent.context.approvalCodeHash) {
    // Sets the one key and keeps the rest of the context. With a time in it, `codeProblem` refuses
    // the same code from then on.
    const context = sql`json_set(${outbox.context}, '$.codeConsumedAt', ${timestamp()})`;
    getDb().update(outbox).set({ context }).where(eq(outbox.id, parent.id)).run();
  }
  return null;
}

function skip({ at, card, stage, writer, tell }: Reply): Outcome {
  // A second "skip" changes nothing on the card, but is confirmed like the first.
  if (stage !== 'skipped') {
    closeUnposted(at, card, `Skipped by email from ${writer}. `);
    closeInterruptedCardRuns(at.workspaceId, at.id, SUPERSEDED);
  }
  tell("Skipped. I won't log this one.");
  return null;
}

async function check({ at, stage, tell }: Reply): Promise<Outcome> {
  // In the other stages nothing has been sent, so QuickBooks is not asked.
  if (stage !== 'unknown' && stage !== 'posting' && stage !== 'posted')
    return "This one hasn't been logged in QuickBooks, so there's nothing to check.";
  const { outcome, message } = await checkExpenseStatus(at.workspaceId, at.programId, at.id);
  // An import that the check has settled brings its own mail.
  if (stage === 'posted' || outcome === 'not_found' || outcome === 'problem') tell(message);
  return null;
}

function notDuplicate({ at: { workspaceId, programId, id }, card, stage }: Reply): Outcome {
  if (stage !== 'duplicate') return "This one isn't marked as a duplicate.";
  // If this answers true, the duplicate flag stays as it is and the writer gets this refusal
  // instead.
  if (forgetOtherCompany({ workspaceId, programId, id })) return OTHER_COMPANY;
  // One transaction: if preparing throws, the flag is not cleared either, and the reply can be
  // given again.
  getDb().transaction(() => {
    const cleared = clearExpenseDuplicateFlag(workspaceId, programId, id, card.revision);
    // Clearing the flag writes the card, so preparing goes by the revision that came back, not by
    // `card.revision`.
    if (expenseResultImportable(cleared)) prepareExpenseAction(workspaceId, programId, id, cleared.revision);
  });
  return null;
}

/**
 * Without `said` this is a plain new reading; with it, the writer's words go along as a
 * correction.
 */
function readAgain({ at, card, clientRequestId }: Reply, said?: { correction: string; by: string }): Outcome {
  // As long as a write to QuickBooks is unconfirmed, no new reading is started: it could lead to a
  // second entry for the same expense.
  if (card.resolutionBlocker?.kind === 'unconfirmed_external_write') return UNCERTAIN_OUTCOME;
  closeInterruptedCardRuns(at.workspaceId, at.id, SUPERSEDED);
  submitExpenseResolution(at, card.revision, clientRequestId, said);
  return null;
}

/** Never posts: the entry comes again, for an approval of its own. */
function retry(reply: Reply): Outcome {
  const { at, card, stage } = reply;
  if (stage === 'awaiting_approval')
    return 'This one is ready. Reply "post" to the email that shows the entry to log it.';
  if (stage === 'duplicate') return 'This one may be a duplicate. Reply "not a duplicate" or "skip".';
  // Only an entry that failed to post is prepared again from what the card holds. The stages left
  // over need a new reading.
  if (stage !== 'not_posted') return readAgain(reply);
  prepareExpenseAction(at.workspaceId, at.programId, at.id, card.revision);
  return null;
}

/**
 * The open questions of the card decide what the text is: an answer if there are some, otherwise a
 * correction that starts a new reading.
 */
function answerOrCorrect(reply: Reply, text: string): Outcome {
  const { channel, at, card, parent, writer, clientRequestId } = reply;
  if (!text)
    return "I found no words in that reply, and I don't read attachments of replies. Please type your answer above the quoted text.";
  const by = writer === channel.account ? 'the owner' : writer;
  const open = openQuestions(at, card);
  if (open.length === 0) return readAgain(reply, { correction: text, by });
  // The numbers of an older mail would answer other questions.
  const asked = parent?.context.questionKeys;
  // Keys are compared in their order, since the writer's numbers go by position. If the mail asked
  // a and b, and only b is still open, "1" meant a but would now be stored for b. A mail without
  // keys is not compared.
  if (Array.isArray(asked) && asked.join() !== open.map(({ key }) => key).join())
    return 'My questions changed since that email. Check my latest email and reply to that.';
  closeInterruptedCardRuns(at.workspaceId, at.id, SUPERSEDED);
  const values = answersFor(open, text);
  submitRoomResultAnswers({ ...at, revision: card.revision, values, clientRequestId, answeredBy: by });
  return null;
}

function carryOut(reply: Reply, command: ReplyCommand): Outcome | Promise<Outcome> {
  const { stage } = reply;
  // Approving and checking come before `stageRefusal`: it refuses what is already in QuickBooks,
  // which is just what a check is about, and an approval has its own, stricter rules.
  if (command.kind === 'approve') return approve(reply, command.code);
  if (command.kind === 'check') return check(reply);
  const refusal = stageRefusal(stage, command.kind);
  if (refusal) return refusal;
  if (command.kind === 'skip') return skip(reply);
  if (command.kind === 'retry') return retry(reply);
  // Skip and retry are dealt with above, so a command that carries no text here is the one about
  // duplicates.
  if (!('text' in command)) return notDuplicate(reply);
  // "Yes" may well answer a question. It never approves, and is no correction.
  if (command.kind === 'other' || openQuestions(reply.at, reply.card).length > 0)
    return answerOrCorrect(reply, command.text);
  return 'I haven\'t changed anything. To log an entry, reply "post" to the email that shows it, or tell me what to change.';
}

async function applyExpenseReply(
  channel: EmailChannel,
  message: Message,
  intake: Message,
  command: ReplyCommand,
): Promise<Outcome> {
  const { workspaceId, programId } = channel;
  // The empty id is for the type only: `processReply` leaves before this if the intake has no
  // result.
  const at = { workspaceId, programId, id: intake.resultId ?? '' };
  const writer = writerOf(channel, message);
  // Comes before the card is read, so someone without the right to reply learns nothing about its
  // state.
  const problem = replyAuthorityProblem(channel, writer, writerOf(channel, intake), command);
  if (problem) return problem;
  const card = findRoomRecord(workspaceId, programId, at.id)?.result;
  // Thrown rather than returned, so the reply ends as `failed` and not as `processed` with a
  // refusal.
  if (!card || !isExpenseCard(card))
    throw new Error('The room no longer has this expense. Forward it again.');
  return carryOut(
    {
      channel,
      at,
      card,
      writer,
      stage: mailStage(at, card).stage,
      parent: sentChannelMailById(channel.id, message.inReplyTo ?? ''),
      clientRequestId: stableId(`expense-reply:${message.id}`),
      tell: (text) => notify(channel, message, at.id, text),
    },
    command,
  );
}

const askBack = ({ begins, rest }: MoreThanCommand): string =>
  `Your reply says "${begins}" and then: "${rest.slice(0, MAX_REST)}". I can't tell whether that changes anything, so I haven't done anything. If it is only your signature, answer my earlier email with "${begins}" once more, and I'll know it from then on. If not, tell me just what to change.`;

/** What stood under this person's earlier commands. Whoever writes it again after being asked means it as a signature. */
const signaturesOf = (channel: EmailChannel, { sender }: Message): string[] =>
  readMessages(
    and(
      messagesIn(channel, 'reply', 'processed'),
      sender === null ? isNull(messages.sender) : eq(messages.sender, sender),
      eq(sql`${messages.commandJson} ->> '$.kind'`, 'more'),
    ),
  ).flatMap(({ commandJson }) => (typeof commandJson?.rest === 'string' ? commandJson.rest : []));

/**
 * Answers whether the reply counts as processed. A refusal counts too, with its text kept in
 * `error`; an exception does not.
 */
async function processReply(channel: EmailChannel, reply: Message): Promise<boolean> {
  const [intake] = readMessages(eq(messages.id, reply.intakeId ?? ''));
  if (!intake)
    changeMessage(reply, { state: 'failed', error: 'This reply belongs to a forward Tavrin no longer has.' });
  // An intake without a result has no card yet. The reply is left untouched, stays pending and is
  // read again in a later pass.
  if (!intake?.resultId) return false;
  const { resultId } = intake;
  // Text that this writer was asked about before is passed in as a signature, so that repeating
  // the command gets through.
  const command = readReply(reply.body, {
    address: writerOf(channel, reply),
    signatures: signaturesOf(channel, reply),
  });
  // Stored on failure as well. For a command of kind `more`, this is the record that
  // `signaturesOf` finds the next time.
  const handled = { commandJson: { ...command }, resultId };
  try {
    const error =
      command.kind === 'more' ? askBack(command) : await applyExpenseReply(channel, reply, intake, command);
    if (error) notify(channel, reply, resultId, error);
    return changeMessage(reply, { ...handled, state: 'processed', error });
  } catch (err) {
    const error = reasonOf(err, 'Could not apply the reply');
    changeMessage(reply, { ...handled, state: 'failed', error });
    notify(channel, reply, resultId, `I couldn't apply that reply: ${error}`);
    log.warn({ replyId: reply.id, command: command.kind, reason: error }, 'Expense email reply failed');
    return false;
  }
}

export async function processExpenseEmailReplies(channel: EmailChannel): Promise<number> {
  // Held replies are closed here for good, so each writer is asked once. They don't count as
  // processed.
  for (const held of readMessages(messagesIn(channel, 'reply', 'held'), REPLIES_A_CYCLE)) {
    notify(channel, held, null, WHICH_EXPENSE);
    changeMessage(held, { state: 'failed', error: held.error ?? 'This reply matched no forward.' });
  }
  let processed = 0;
  for (const reply of readMessages(messagesIn(channel, 'reply', 'pending'), REPLIES_A_CYCLE)) {
    // The owner may have switched the channel off while QuickBooks was asked about the reply before.
    if (isStillOn(channel) && (await processReply(channel, reply))) processed++;
  }
  return processed;
}
