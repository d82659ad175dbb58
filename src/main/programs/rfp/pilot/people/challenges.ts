/** How somebody is asked whether an address is theirs, and what counts as their answer. */
import { randomBytes } from 'node:crypto';
import { timestamp } from '#main/db/index.ts';
import {
  isAutomatedMail,
  senderAuthenticated,
  replyWords,
  type GmailPilotTransport,
  GmailThreadMissing,
  type PilotMessage,
} from '#main/email/index.ts';
import { hashJson, refusal } from '#main/lib/index.ts';
import { isOwnMail } from '../inbound/ingest.ts';
import { pilotPersona, type Pilot } from '../pilotRows.ts';
import { mailByKey, type ListedMail } from '../sending/mailRows.ts';

const HOUR_MS = 3_600_000;
export const VERIFICATION_REPLY_MS = 72 * HOUR_MS;
const VERIFICATION_CODE_MS = 24 * HOUR_MS;
const BETWEEN_REQUESTS_MS = 60_000;

/** At the start, or after a greeting: "I never said yes" is none. */
const AFFIRMATIVE =
  /^(?:(?:hi|hello|hey|dear)\b[^\n,.!]{0,40}[\n,.!]\s*)?[*_"“]{0,3}(?:yes|yep|yeah|confirmed|i confirm)(?![\p{L}\d?])/iu;

export const NO_CHALLENGE = { challengeHash: null, challengeExpires: null };
export const REPLY_YES = 'Just reply **Yes** to this email. Any time in the next three days is fine.';
export const IF_UNEXPECTED = "If you weren't expecting this, ignore it and nothing more will be sent.";

export const verificationSubject = (pilot: Pilot): string =>
  `Please confirm ${pilotPersona(pilot).name} may email you`;

export function newChallenge() {
  const token = randomBytes(12).toString('hex');
  const challengeExpires = timestamp(Date.now() + VERIFICATION_REPLY_MS);
  return { token, challenge: { challengeHash: hashJson(token), challengeExpires } };
}

/** NaN without a challenge, for which no comparison holds. */
const issuedAt = ({ challengeExpires }: Pick<Pilot, 'challengeExpires'>): number =>
  Date.parse(challengeExpires ?? '') - VERIFICATION_REPLY_MS;

export const codeValidUntil = (pilot: Pilot): number => issuedAt(pilot) + VERIFICATION_CODE_MS;

export const wasJustAsked = (asked: Pick<Pilot, 'challengeExpires'>): boolean =>
  Date.now() - issuedAt(asked) < BETWEEN_REQUESTS_MS;

/** A flush does not fail for a mail that stayed, and the owner would wait for its answer. */
export function assertVerificationLeft(pilotId: string, key: string): void {
  const mail = mailByKey(pilotId, key);
  if (!mail || mail.state === 'sent') return;
  throw refusal(
    mail.state === 'cancelled'
      ? `The verification email to ${mail.recipient} was not sent. Verify the main recipient first, then send it again.`
      : `Gmail has not confirmed the verification email to ${mail.recipient}. Tavrin will try again. If it does not arrive, check the Google Workspace connection.`,
  );
}

export function repliedYes(thread: readonly PilotMessage[], ownId: string | null, address: string): boolean {
  const askedAt = Number(thread.find(({ id }) => id === ownId)?.internalDate ?? 0);
  return thread.some(
    (message) =>
      Number(message.internalDate) > askedAt &&
      !isOwnMail(message) &&
      !isAutomatedMail(message) &&
      senderAuthenticated(message, address) &&
      AFFIRMATIVE.test(replyWords(message.body, { address })),
  );
}

/** Whether the recipient of a verification mail has answered it with a yes. */
export async function isAnsweredYes(
  pilot: Pilot,
  mail: ListedMail,
  transport: GmailPilotTransport,
): Promise<boolean> {
  if (mail.state !== 'sent' || !mail.threadId) return false;
  try {
    return repliedYes(
      await transport.thread(pilot.connectionId, mail.threadId),
      mail.providerId,
      mail.recipient,
    );
  } catch (err) {
    // One deleted thread must not hide the answers in the others.
    if (err instanceof GmailThreadMissing) return false;
    throw err;
  }
}
