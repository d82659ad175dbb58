/**
 * Sends stored mail once. A row is claimed before it leaves and counts as sent only with Gmail's receipt. Without
 * one it is in doubt, and it leaves again only when Sent, searched long after, holds no copy of it.
 */
import {
  agentActor,
  auditTrail,
  getDb,
  isFromSafetyCopy,
  resolveActor,
  type AuditEvent,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EmailEnvelope } from '#shared/email/emailEnvelope.ts';
import { recordSourceClaim, type SourceClaim } from '../claims/sourceClaims.ts';
import type { GmailReceipt } from '../gmail/records.ts';
import type { GmailTransport } from '../gmail/transports.ts';

const log = createLogger('outbox');

/** Gmail's search lags behind its mailbox, and a send that was given up may still arrive. */
export const OUTBOX_RESEND_AFTER_MS = 15 * 60_000;
export const OUTBOX_MAX_SEND_ATTEMPTS = 3;
/** This computer's clock and Gmail's may differ. */
const SEARCH_MARGIN_MS = 10 * 60_000;

export const outboxMessageId = (rowId: string): string => `<${rowId}@outbox.tavrin.invalid>`;
export const rowIdOfMessageId = (messageId: string): string | undefined =>
  /^<(.+)@outbox\.tavrin\.invalid>$/.exec(messageId)?.[1];

export interface OutboxMail {
  id: string;
  state: string;
  /** With the row's id as `outboxId`, by which it is found in Sent. */
  envelope: EmailEnvelope;
  createdAt: string;
  attempts: number;
  uncertainSince: string | null;
}

/** Who sends, and through what. */
export interface OutboxAccount {
  workspaceId: string;
  connectionId: string;
  account: string;
  agent: { id: string; name: string };
}

/** One table of outgoing mail, with the rules of its owner. */
export interface Outbox<Mail extends OutboxMail> {
  /** Of the channel or the pilot. */
  id: string;
  origin: SourceClaim['origin'];
  /** Fails when the connection no longer reaches the mailbox that it was set up with. */
  checkAccount(): Promise<OutboxAccount>;
  /** The oldest comes first. */
  idsIn(states: ('pending' | 'sending' | 'unconfirmed')[]): string[];
  read(id: string): Mail | undefined;
  /** Makes a pending row `sending`, or cancels it when it may no longer go. True for the first. */
  claim(mail: Mail): boolean;
  markSent(mail: Mail, receipt: GmailReceipt): void;
  markUnconfirmed(mail: Mail): void;
  queueAgain(mail: Mail): void;
  /** Whether two copies in Sent count as sent. They never lead to a third. */
  acceptsSeveralCopies: boolean;
}

type Transport = Pick<GmailTransport, 'send' | 'sent' | 'sentByHeader'>;

const busy = new Set<string>();

/** So that no mail is searched for while it may be on its way. */
async function alone(outboxId: string, work: () => Promise<void>): Promise<void> {
  if (busy.has(outboxId)) return;
  busy.add(outboxId);
  try {
    await work();
  } finally {
    busy.delete(outboxId);
  }
}

/** Sends what is pending. A send that fails leaves its row in doubt and stops nothing. */
export const flushOutbox = <Mail extends OutboxMail>(outbox: Outbox<Mail>, transport: Transport) =>
  alone(outbox.id, async () => {
    for (const id of outbox.idsIn(['pending'])) {
      const sender = await outbox.checkAccount();
      const mail = outbox.read(id);
      if (mail?.state !== 'pending') continue;
      // It may have left since the copy was made: Sent is searched first.
      if (mail.attempts === 0 && isFromSafetyCopy(mail.createdAt)) {
        if (outbox.claim(mail)) outbox.markUnconfirmed(mail);
        continue;
      }
      const event = sendEvent(outbox, sender, mail);
      const isClaimed = getDb().transaction(() => {
        if (!outbox.claim(mail)) return false;
        // What cannot be recorded does not leave.
        auditTrail.auditStrict(sender.workspaceId, event);
        return true;
      });
      if (!isClaimed) continue;
      try {
        storeReceipt(outbox, sender, mail, await transport.send(sender.connectionId, mail.envelope));
      } catch (err) {
        log.warn({ err, outboxId: id }, 'No Gmail receipt');
        outbox.markUnconfirmed(mail);
        const reason = 'It was never confirmed';
        auditTrail.auditLenient(sender.workspaceId, { ...event, outcome: 'failure', reason });
      }
    }
  });

/** Settles what is in doubt, and what a stop of the application left claimed. Answers how many were found. */
export async function reconcileOutbox<Mail extends OutboxMail>(
  outbox: Outbox<Mail>,
  transport: Transport,
): Promise<number> {
  let found = 0;
  await alone(outbox.id, async () => {
    const sender = await outbox.checkAccount();
    for (const id of outbox.idsIn(['sending', 'unconfirmed'])) {
      const sought = outbox.read(id);
      if (!sought) continue;
      // Decided before the search: a "none" that is older than the wait proves nothing.
      const mayGoAgain = isDueAgain(sought);
      const copies = await copiesInSent(sender, sought, transport);
      const mail = outbox.read(id);
      if (mail?.state !== sought.state) continue;
      if (copies?.[0] && (copies.length === 1 || outbox.acceptsSeveralCopies)) {
        storeReceipt(outbox, sender, mail, copies[0]);
        found++;
      } else if (copies?.length === 0 && mayGoAgain) outbox.queueAgain(mail);
      else outbox.markUnconfirmed(mail);
    }
  });
  return found;
}

const isDueAgain = ({ attempts, uncertainSince }: OutboxMail): boolean =>
  uncertainSince !== null &&
  Date.now() - Date.parse(uncertainSince) >= OUTBOX_RESEND_AFTER_MS &&
  attempts < OUTBOX_MAX_SEND_ATTEMPTS;

/** Null when Sent could not be searched, which keeps this mail in doubt and holds up no other. */
async function copiesInSent(
  { connectionId }: OutboxAccount,
  { id, envelope: { to, outboxId, messageId }, createdAt, uncertainSince }: OutboxMail,
  transport: Transport,
): Promise<GmailReceipt[] | null> {
  const since = Math.min(Date.parse(createdAt), uncertainSince ? Date.parse(uncertainSince) : Date.now());
  const afterEpochSeconds = Math.max(0, Math.floor((since - SEARCH_MARGIN_MS) / 1000));
  try {
    // Gmail may have replaced the Message-ID; it leaves our own header alone.
    const marked = outboxId
      ? await transport.sentByHeader(connectionId, { to, afterEpochSeconds, outboxId })
      : [];
    return marked.length > 0 ? marked : await transport.sent(connectionId, messageId);
  } catch (err) {
    log.warn({ err, outboxId: id }, 'Sent mail could not be searched');
    return null;
  }
}

function storeReceipt<Mail extends OutboxMail>(
  outbox: Outbox<Mail>,
  { workspaceId, account }: OutboxAccount,
  mail: Mail,
  receipt: GmailReceipt,
): void {
  getDb().transaction(() => {
    outbox.markSent(mail, receipt);
    recordSourceClaim({
      workspaceId,
      account,
      messageId: receipt.id,
      threadId: receipt.threadId,
      owner: { kind: 'tavrin_outbound' },
      origin: outbox.origin,
    });
  });
}

/** That a mail left and for whom, never its recipient or its words. */
const sendEvent = (
  { origin }: Pick<Outbox<OutboxMail>, 'origin'>,
  { agent, connectionId, account }: OutboxAccount,
  { id }: OutboxMail,
): AuditEvent => ({
  ...agentActor(agent.id, agent.name, resolveActor()),
  action: 'external.send',
  outcome: 'success',
  objectType: 'connection',
  objectId: connectionId,
  objectName: account,
  trigger: 'agent',
  details: { tool: 'gmail_send_attachment', sideEffect: 'external_send', origin, outboxId: id },
});
