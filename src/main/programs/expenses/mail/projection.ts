/** Keeps whoever forwarded a receipt informed as its card moves on. */
import { hash, randomInt } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, eq, inArray, isNull, or } from 'drizzle-orm';
import {
  emailChannelMessages as messages,
  emailChannelOutbox as outbox,
  feedItems,
  getDb,
} from '#main/db/index.ts';
import { requireEmailChannel, type EmailChannel } from '#main/email/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findRoomRecord } from '#main/rooms/cards/index.ts';
import { cardIsClosed } from '#shared/rooms/index.ts';
import { isExpenseCard, type CardAddress, type ExpenseCard } from '../posting/expenseCard.ts';
import { prepareResolvedPilotExpense } from '../posting/prepare.ts';
import { expenseEmailDecision, mailStage, notice, type ExpenseMail } from './decision.ts';
import {
  answerMessage,
  changeMessage,
  channelRecipient,
  mayApprove,
  messagesIn,
  readMessages,
  reasonOf,
  writerOf,
  type Message,
  type Recipient,
} from './messages.ts';

const log = createLogger('expense-mail');

/** In the column that only replies use otherwise: the card is closed, and all has been said. */
const SETTLED = { settled: true };

const addressed = ({ address, grantVersion }: Recipient) =>
  grantVersion === undefined ? '' : `:to:${address}:g${grantVersion}`;

/** Answers the id of the mail's row. */
function queueMail(channel: EmailChannel, intake: Message, mail: ExpenseMail): string {
  const { audience, kind } = mail;
  const { resultId } = intake;
  const key = `${intake.id}:${mail.key}`;
  const forwarder = channelRecipient(channel, writerOf(channel, intake));
  const isOwners =
    audience === 'owner' || (audience === 'approver' && !mayApprove(channel, forwarder.address));
  const to = isOwners ? { address: channel.account } : forwarder;
  if (audience === 'owner' && forwarder.address !== channel.account) {
    answerMessage(channel, intake, forwarder, {
      key: `${key}:note${addressed(forwarder)}`,
      kind: 'notice',
      body: `This one is waiting on ${channel.account} now. There is nothing you need to do; I'll write again when it moves on.`,
      context: { resultId },
    });
  }
  const code = mail.requiresCode ? String(randomInt(1_000_000)).padStart(6, '0') : null;
  return answerMessage(channel, intake, to, {
    key: key + addressed(to),
    kind,
    body: mail.text(code),
    context: {
      resultId,
      ...mail.context,
      ...(code && { approvalCodeHash: hash('sha256', code), codeConsumedAt: null }),
    },
  });
}

/** A reading prepares its entry itself, unless Tavrin closed just then or QuickBooks was not ready. */
function prepareWhatWasRead(at: CardAddress, card: ExpenseCard): ExpenseMail | null {
  const { lastResolution: reading, revision } = card;
  if (reading?.publishedRevision !== revision || mailStage(at, card).stage !== 'ready') return null;
  try {
    prepareResolvedPilotExpense(reading.runId);
    return null;
  } catch (err) {
    const reason = reasonOf(err, 'Open the room in Tavrin.');
    return notice(
      `unprepared:r${revision}`,
      'owner',
      `I've read this one, but can't get it ready to post. ${reason}`,
    );
  }
}

const hasLeft = (mailId: string): boolean =>
  getDb().select({ state: outbox.state }).from(outbox).where(eq(outbox.id, mailId)).get()?.state === 'sent';

function projectIntake(channel: EmailChannel, intake: Message): void {
  const { workspaceId, programId } = channel;
  const at = { workspaceId, programId, id: intake.resultId ?? '' };
  const card = findRoomRecord(workspaceId, programId, at.id)?.result;
  let mailId;
  if (card && isExpenseCard(card) && intake.origin !== 'owner_handoff') {
    const fromPhoto = intake.attachmentsJson?.some((file) => file.fromPhoto) ?? false;
    const mail = expenseEmailDecision(channel, at, card, fromPhoto) ?? prepareWhatWasRead(at, card);
    mailId = mail && queueMail(channel, intake, mail);
  }
  const isSettled = (!card || cardIsClosed(card.status)) && (!mailId || hasLeft(mailId));
  if (isSettled !== Boolean(intake.commandJson))
    changeMessage(intake, { commandJson: isSettled ? SETTLED : null });
}

/** Hundreds may be open, and every change of one brings a pass: each has a turn of its own. */
export async function projectExpenseIntakes(channel: EmailChannel): Promise<void> {
  // A closed card is archived, so this finds the settled ones that were opened again.
  const open = getDb()
    .select({ id: feedItems.id })
    .from(feedItems)
    .where(and(eq(feedItems.workspaceId, channel.workspaceId), eq(feedItems.state, 'active')));
  const isUnsettled = or(isNull(messages.commandJson), inArray(messages.resultId, open));
  for (const intake of readMessages(and(messagesIn(channel, 'intake', 'processed'), isUnsettled))) {
    // The owner may have switched it off since the last one.
    const current = requireEmailChannel(channel.id);
    if (!current.enabled) return;
    try {
      projectIntake(current, intake);
    } catch (err) {
      log.warn({ err, intakeId: intake.id }, 'Could not project an expense intake to email');
    }
    await nextTurn();
  }
}
