/** The main recipient confirms that the address is theirs: by a reply, or by a code. */
import { and, eq } from 'drizzle-orm';
import { getDb, rfpEmailPilots as pilots } from '#main/db/index.ts';
import { gmailPilotTransport } from '#main/email/index.ts';
import { hashJson, refusal } from '#main/lib/index.ts';
import { getPilot, pilotPersona, requirePilot, updatePilot } from '../pilotRows.ts';
import { enqueueEmail, markdownText } from '../sending/enqueueEmail.ts';
import { inState, isVerification, listMail, mailByKey } from '../sending/mailRows.ts';
import { flushPilotOutbox, reconcilePilotOutbox } from '../sending/pilotOutbox.ts';
import { hasOpenChallenge } from '../sending/rules.ts';
import {
  assertVerificationLeft,
  codeValidUntil,
  IF_UNEXPECTED,
  isAnsweredYes,
  newChallenge,
  NO_CHALLENGE,
  REPLY_YES,
  verificationSubject,
  wasJustAsked,
} from './challenges.ts';
import { checkColleagueReplies, colleaguesAwaitingReply } from './colleagues.ts';

/** Stops a pilot that runs. */
export async function requestPilotVerification(
  workspaceId: string,
  transport = gmailPilotTransport,
): Promise<void> {
  const pilot = getPilot(workspaceId);
  if (!pilot) throw refusal('Save pilot settings first');
  if (wasJustAsked(pilot)) throw refusal('Wait one minute before requesting another verification email');

  // The token goes into the text of the mail; the pilot's row and the mail's key hold its hash
  // instead.
  const { token, challenge } = newChallenge();
  const key = `verify:${challenge.challengeHash}`;
  const markdown = [
    `Hi, I'm ${markdownText(pilotPersona(pilot).name)}, the RFP coordinator set up for you in Tavrin. Before I send opportunity summaries, answers and proposal drafts to this address, please confirm it's yours.`,
    REPLY_YES,
    `If the person who set this up asks for a code instead, it's ${token} (it works for 24 hours).`,
    IF_UNEXPECTED,
  ].join('\n\n');
  // Stored in one step, so the pilot is never left switched off with a challenge for which no mail
  // was queued.
  getDb().transaction(() => {
    updatePilot(pilot.id, { enabled: false, verified: false, ...challenge });
    enqueueEmail(pilot, { key, kind: 'verification', subject: verificationSubject(pilot), markdown });
  });
  await flushPilotOutbox(pilot.id, transport);
  // A refusal here does not undo the request. The challenge stays open, and
  // followPilotVerifications goes on with a mail that is still on its way.
  assertVerificationLeft(pilot.id, key);
}

/** Only while this is still the token: a newer one wins over an answer to the older. */
const confirm = (pilotId: string, challengeHash: string): boolean =>
  getDb()
    .update(pilots)
    .set({ verified: true, ...NO_CHALLENGE })
    .where(and(eq(pilots.id, pilotId), eq(pilots.challengeHash, challengeHash)))
    .run().changes === 1;

/**
 * A missing pilot, a late code and a wrong one all end in the same refusal. Without a challenge
 * the limit is NaN, the comparison is false and the code is refused. A code works once, because
 * confirm clears the hash it is compared with.
 */
export function verifyPilot(workspaceId: string, code: string): void {
  const pilot = getPilot(workspaceId);
  const counts = pilot && codeValidUntil(pilot) > Date.now() && confirm(pilot.id, hashJson(code.trim()));
  if (!counts) throw refusal('Invalid or expired verification code');
}

export async function checkVerificationReply(
  pilotId: string,
  transport = gmailPilotTransport,
): Promise<boolean> {
  const pilot = requirePilot(pilotId);
  // Kept from before Gmail is read. If a new request replaces the hash in the meantime, confirm
  // finds no matching row and the answer to the older mail does not count.
  const { challengeHash } = pilot;
  if (pilot.verified || !challengeHash || !hasOpenChallenge(pilot)) return false;
  const mail = mailByKey(pilotId, `verify:${challengeHash}`);
  // The order matters: confirm writes, so it may run only after the yes has been found.
  return (
    mail !== undefined && (await isAnsweredYes(pilot, mail, transport)) && confirm(pilotId, challengeHash)
  );
}

/**
 * For each pass over each pilot, also one that is off: while an answer is awaited, sees the verification mail
 * through and looks for the answer.
 */
export async function followPilotVerifications(
  pilotId: string,
  transport = gmailPilotTransport,
): Promise<void> {
  const pilot = requirePilot(pilotId);
  // A verified pilot can only be waiting for colleagues, an unverified one only for its main
  // recipient. Colleagues' answers are therefore not looked at until the main recipient has
  // confirmed.
  const isAwaited = pilot.verified ? colleaguesAwaitingReply(pilotId) : hasOpenChallenge(pilot);
  if (!isAwaited || !(await transport.ready(pilot.connectionId))) return;
  if (listMail(pilotId, isVerification(), inState('pending', 'sending', 'unconfirmed')).length > 0) {
    // Reconciling comes first so that a mail whose fate is unknown is settled before the flush;
    // the other way round, one that had arrived could be sent again.
    await reconcilePilotOutbox(pilotId, transport, isVerification());
    await flushPilotOutbox(pilotId, transport, isVerification());
  }
  await (pilot.verified ? checkColleagueReplies : checkVerificationReply)(pilotId, transport);
}
