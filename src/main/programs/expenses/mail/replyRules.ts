/** Whether a reply counts. Each rule answers its refusal for the writer, or null. */
import { hash, timingSafeEqual } from 'node:crypto';
import {
  activeChannelSender,
  type ChannelMail,
  type EmailChannel,
  type ReplyCommand,
} from '#main/email/index.ts';
import type { ExpenseStage } from '#shared/expenses/index.ts';
import { MAX_CARD_ANSWER, type CardQuestion } from '#shared/rooms/index.ts';
import type { ExpenseCard } from '../posting/expenseCard.ts';

/**
 * The rules that decide whether a reply may do what it asks, and how its text is split into
 * answers. They read the channel, the answered mail and the card, and change nothing themselves.
 * The caller asks for authority first, then for the stage, and for an approval the comparison of
 * mail and card comes instead of the stage. The first rule that fails gives the text for the
 * writer, so the order of the checks decides which reason they get.
 */
const FOR_APPROVERS: ReadonlySet<ReplyCommand['kind']> = new Set(['approve', 'not_duplicate', 'retry']);
const NOT_THE_ENTRY = 'Reply "post" to the email that shows the entry you want to log.';
/**
 * The end of a sentence: both uses put the cause and a comma before it.
 */
const NO_LONGER_COUNTS = 'so that approval no longer counts. Check my latest email for the current entry.';

/**
 * The owner may do everything, and so may a listed approver. Anyone else on the list may only
 * answer, correct, skip or check what they forwarded themselves.
 */
export function replyAuthorityProblem(
  channel: EmailChannel,
  writer: string,
  forwarder: string,
  command: ReplyCommand,
): string | null {
  if (writer === channel.account) return null;
  const listed = activeChannelSender(channel.id, writer);
  if (!listed) return "Only people on this room's list can reply.";
  if (listed.role === 'approver') return null;
  if (FOR_APPROVERS.has(command.kind))
    return `Only ${channel.account} or someone they allow to approve can do that. I've kept this one as it is.`;
  return writer === forwarder
    ? null
    : 'Only the person who sent this receipt, or someone who can approve, can reply to it.';
}

/**
 * Answers the text for each question key. With two open questions, "1) Travel" and "2. Acme" on
 * lines of their own give Travel to the first and Acme to the second. Without usable numbers, the
 * whole text goes to every open question.
 */
export function answersFor(open: readonly Pick<CardQuestion, 'key'>[], text: string): Record<string, string> {
  const lines = new Map<number, string>();
  for (const line of text.split('\n')) {
    // "12.50" is an amount, not the answer "50" to question 12.
    const [, number, answer] = /^(\d{1,2})(?:\)|\.(?!\d\d?$))[ \t]*(\S.*)/.exec(line.trim()) ?? [];
    // If a number comes twice, the later line wins.
    if (answer) lines.set(Number(number), answer);
  }
  // Numbers count only if one of them belongs to an open question. With two questions, "7. Main
  // Street" is ordinary text and is kept whole.
  const isNumbered = open.some((_, index) => lines.has(index + 1));
  return Object.fromEntries(
    open.flatMap(({ key }, index) => {
      const answer = isNumbered ? lines.get(index + 1) : text.trim();
      // A question without an answer is left out rather than stored as empty.
      return answer ? [[key, answer.slice(0, MAX_CARD_ANSWER)]] : [];
    }),
  );
}

function codeProblem({ approvalCodeHash, codeConsumedAt }: ChannelMail['context'], code: string | null) {
  // Only mails that were sent with a code carry a hash; for the others no code is asked.
  if (typeof approvalCodeHash !== 'string') return null;
  if (!code) return 'This one needs the six-digit code from my email: reply "post" followed by the code.';
  if (codeConsumedAt) return 'That code was already used.';
  // Only the hash is stored, so the given code is hashed the same way. The lengths are compared
  // first because `timingSafeEqual` throws if they differ.
  const [given, stored] = [Buffer.from(hash('sha256', code)), Buffer.from(approvalCodeHash)];
  return given.length === stored.length && timingSafeEqual(given, stored)
    ? null
    : "That code doesn't match the one in my email.";
}

/** An approval is of the entry that its writer was shown, by somebody who could approve then and still can. */
export function approvalProblem(
  channel: EmailChannel,
  parent: ChannelMail | undefined,
  card: ExpenseCard,
  resultId: string,
  code: string | null,
  writer = channel.account,
): string | null {
  if (parent?.kind !== 'confirmation' || parent.context.resultId !== resultId) return NOT_THE_ENTRY;
  const { context } = parent;
  // The owner is spared these checks. Anyone else must be the one the mail was addressed to, and
  // hold the same grant as then: being taken off the list and added again is not enough if the
  // version has moved on.
  if (writer !== channel.account) {
    if (parent.envelope.to !== writer) return NOT_THE_ENTRY;
    const listed = activeChannelSender(channel.id, writer);
    if (listed?.role !== 'approver' || listed.grantVersion !== context.recipientGrantVersion)
      return `Your access changed since that email, ${NO_LONGER_COUNTS}`;
  }
  const { action } = card.expenseCandidate;
  if (action?.state === 'confirmed') return 'This one is already logged in QuickBooks.';
  if (action?.state === 'submitting') return 'This one is already on its way to QuickBooks.';
  if (action?.state !== 'pending_approval') return "There's no entry ready to post right now.";
  if (parent.grantVersion !== channel.grantVersion)
    return `Email intake was paused since that email, ${NO_LONGER_COUNTS}`;
  // Either may move alone: the card can change around the same payload, and both have to be what
  // the mail showed.
  if (card.revision !== context.resultRevision || action.payloadRevision !== context.payloadRevision)
    return 'The entry changed since that email. Check my latest email for the current one and reply to that.';
  // Comes last, so a code is judged only for an entry that could be posted otherwise.
  return codeProblem(context, code);
}

/**
 * Without a full stop, as `stageRefusal` adds the ending. A stage that is not listed gives
 * undefined, meaning nothing was sent.
 */
const IN_QUICKBOOKS: Partial<Record<ExpenseStage, string>> = {
  posted: 'This one is already in QuickBooks',
  posting: 'This one is already on its way to QuickBooks',
  unknown: 'This one may already be in QuickBooks',
};

export function stageRefusal(stage: ExpenseStage, verb: ReplyCommand['kind']): string | null {
  const sent = IN_QUICKBOOKS[stage];
  // Decided before the checks below, so an expense can be skipped while it is still being worked
  // on, or once more after it was skipped.
  if (verb === 'skip') return sent ? `${sent}, so I can't skip it.` : null;
  if (sent) {
    return verb === 'retry'
      ? `${sent}, so there's nothing to retry.`
      : `${sent}. If it's a different expense, forward it again.`;
  }
  if (stage === 'skipped') return 'This one was skipped. Forward it again if you want it logged.';
  return stage === 'working' || stage === 'reading' || stage === 'ready'
    ? "I'm still working on this one. I'll email you as soon as it's ready; reply to that email if anything needs changing."
    : null;
}
