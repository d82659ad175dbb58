/** The pilot's table and rules, as the outbox needs them. */
import { eq, gte, type SQL } from 'drizzle-orm';
import { getDb, rfpEmailOutbox as outbox, timestamp } from '#main/db/index.ts';
import {
  emailHeader,
  flushOutbox,
  gmailPilotTransport,
  OUTBOX_MAX_SEND_ATTEMPTS,
  reconcileOutbox,
  rowIdOfMessageId,
  type GmailPilotTransport,
  type Outbox,
  type OutboxMail,
} from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { endBackOff, getPilot, pilotPersona, requirePilot, updatePilot, type Pilot } from '../pilotRows.ts';
import { cancelMail, inState, listMail, moveMail, type PilotMail } from './mailRows.ts';
import { assertPilotAccount, CANCELLED, isOfReplacedWork, mayReceive, rebindRefusal } from './rules.ts';

const log = createLogger('rfp-email-outbox');

/** A copy that could not be read for so long was deleted. */
const READ_SENT_COPY_FOR_MS = 7 * 86_400_000;

const UNCERTAIN = 'Gmail has not confirmed this email. Tavrin looks for it in Sent before it sends it again.';
const UNDELIVERABLE = `Gmail confirmed none of ${OUTBOX_MAX_SEND_ATTEMPTS} attempts. Look in Sent, and send it again if it is not there.`;
const NO_DOUBT = { error: null, uncertainSince: null };

const lastPass = new Map<string, Promise<unknown>>();

/** The core drops a pass while another runs, but whoever asked for a verification mail waits to hear of it. */
function inTurn<Result>(pilotId: string, pass: () => Promise<Result>): Promise<Result> {
  const turn = (lastPass.get(pilotId) ?? Promise.resolve()).then(pass, pass);
  lastPass.set(pilotId, turn);
  return turn;
}

/** Sends what is pending; with `only`, no other mail is touched. */
export const flushPilotOutbox = (
  pilotId: string,
  transport = gmailPilotTransport,
  only?: SQL,
): Promise<void> =>
  inTurn(pilotId, async () => {
    await flushOutbox(outboxOf(pilotId, transport, only), transport);
    await readDeliveredIds(pilotId, transport);
  });

export async function reconcilePilotOutbox(
  pilotId: string,
  transport = gmailPilotTransport,
  only?: SQL,
): Promise<void> {
  await inTurn(pilotId, () => reconcileOutbox(outboxOf(pilotId, transport, only), transport));
}

/** Gmail gives each mail a Message-ID of its own, which answers must name. What can't be read now is read later. */
async function readDeliveredIds(pilotId: string, transport: GmailPilotTransport): Promise<void> {
  const isRecent = gte(outbox.createdAt, timestamp(Date.now() - READ_SENT_COPY_FOR_MS));
  for (const mail of listMail(pilotId, inState('sent'), isRecent)) {
    if (!mail.providerId || !rowIdOfMessageId(mail.messageId)) continue;
    try {
      const copy = await transport.message(requirePilot(pilotId).connectionId, mail.providerId, 'headers');
      const messageId = copy && emailHeader(copy, 'Message-ID');
      if (messageId) moveMail(mail, { messageId });
    } catch (err) {
      log.warn({ err, outboxId: mail.id }, 'The sent copy of an email could not be read');
    }
  }
}

/** The owner's choice: an earlier attempt may have been delivered. */
export function resendPilotDelivery(workspaceId: string, mailId: string): void {
  const pilot = getPilot(workspaceId);
  const [mail] = pilot?.enabled ? listMail(pilot.id, eq(outbox.id, mailId), inState('unconfirmed')) : [];
  if (!pilot || !mail) throw refusal('No unconfirmed email to send again in this enabled pilot');
  moveMail(mail, { state: 'pending', sendAttempts: 0, grantVersion: pilot.grantVersion, ...NO_DOUBT });
  endBackOff(pilot.id);
}

/** What a flush read as pending, it has claimed since. */
const asClaimed = (mail: PilotMail): PilotMail =>
  mail.state === 'pending' ? { ...mail, state: 'sending', sendAttempts: mail.sendAttempts + 1 } : mail;

const outboxOf = (
  pilotId: string,
  transport: GmailPilotTransport,
  only?: SQL,
): Outbox<PilotMail & OutboxMail> => ({
  id: pilotId,
  origin: 'rfp_email_pilot',
  acceptsSeveralCopies: true,

  async checkAccount() {
    const pilot = requirePilot(pilotId);
    await assertPilotAccount(pilot, transport);
    return { ...pilot, agent: { id: pilot.agentId, name: pilotPersona(pilot).name } };
  },

  idsIn: (states) => listMail(pilotId, inState(...states), only).map(({ id }) => id),

  read(id) {
    const mail = getDb().select().from(outbox).where(eq(outbox.id, id)).get();
    return mail && { ...mail, attempts: mail.sendAttempts };
  },

  claim(mail) {
    if (!isAuthorized(requirePilot(pilotId), mail)) cancelMail(mail, CANCELLED.authorization);
    else if (isOfReplacedWork(mail)) cancelMail(mail, CANCELLED.replaced);
    else return moveMail(mail, { state: 'sending', sendAttempts: mail.sendAttempts + 1 });
    return false;
  },

  markSent(mail, { id, threadId }) {
    moveMail(asClaimed(mail), { state: 'sent', providerId: id, threadId, ...NO_DOUBT });
    // It was found late: answers to it may lie before the cursor.
    if (mail.state !== 'pending') updatePilot(pilotId, { lastSync: null });
  },

  markUnconfirmed(mail) {
    const claimed = asClaimed(mail);
    moveMail(claimed, {
      state: 'unconfirmed',
      uncertainSince: mail.uncertainSince ?? timestamp(),
      error: claimed.sendAttempts >= OUTBOX_MAX_SEND_ATTEMPTS ? UNDELIVERABLE : UNCERTAIN,
    });
  },

  queueAgain(mail) {
    const pilot = requirePilot(pilotId);
    if (mail.kind === 'verification' || mail.grantVersion === pilot.grantVersion) {
      moveMail(mail, { state: 'pending', ...NO_DOUBT });
      return;
    }
    const reason = rebindRefusal(pilot, mail);
    if (reason) cancelMail(mail, reason);
    else moveMail(mail, { state: 'pending', grantVersion: pilot.grantVersion, ...NO_DOUBT });
  },
});

function isAuthorized(pilot: Pilot, { grantVersion, envelope, kind, logicalKey }: PilotMail): boolean {
  // Neither its code nor a "Yes" to it would count.
  const hasReplacedToken =
    kind === 'verification' &&
    envelope.to === pilot.config.recipient &&
    logicalKey !== `${pilot.id}:verify:${pilot.challengeHash}`;
  return (
    !hasReplacedToken &&
    grantVersion === pilot.grantVersion &&
    envelope.from === pilot.config.sender &&
    mayReceive(pilot, envelope.to, kind)
  );
}
