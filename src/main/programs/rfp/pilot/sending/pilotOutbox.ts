/** The pilot's table and rules, as the outbox needs them. */
import { eq, type SQL } from 'drizzle-orm';
import { getDb, rfpEmailOutbox as outbox, timestamp } from '#main/db/index.ts';
import {
  flushOutbox,
  gmailPilotTransport,
  OUTBOX_MAX_SEND_ATTEMPTS,
  reconcileOutbox,
  type GmailPilotTransport,
  type Outbox,
  type OutboxMail,
} from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { endBackOff, getPilot, pilotPersona, requirePilot, updatePilot, type Pilot } from '../pilotRows.ts';
import { cancelMail, inState, listMail, moveMail, type PilotMail } from './mailRows.ts';
import { assertPilotAccount, CANCELLED, isOfReplacedWork, mayReceive, rebindRefusal } from './rules.ts';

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
): Promise<void> => inTurn(pilotId, () => flushOutbox(outboxOf(pilotId, transport, only), transport));

export async function reconcilePilotOutbox(
  pilotId: string,
  transport = gmailPilotTransport,
  only?: SQL,
): Promise<void> {
  await inTurn(pilotId, () => reconcileOutbox(outboxOf(pilotId, transport, only), transport));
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
