/** The people of the main recipient's domain who get the pilot's mail too, once they have said yes. */
import { and, eq, inArray } from 'drizzle-orm';
import type { z } from 'zod';
import {
  getDb,
  rfpEmailColleagues as colleagues,
  rfpEmailConversations as conversations,
  rfpEmailOutbox as outbox,
  rfpEmailTasks as tasks,
  timestamp,
} from '#main/db/index.ts';
import { gmailPilotTransport, type GmailPilotTransport } from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { isEmailAddress } from '#shared/emailAddresses.ts';
import { generateId } from '#shared/ids.ts';
import { colleagueInput, MAX_COLLEAGUES } from '#shared/rfp/index.ts';
import {
  colleagueAt,
  colleaguesOf,
  pilotPersona,
  requireOwnPilot,
  requirePilot,
  type Colleague,
  type Pilot,
} from '../pilotRows.ts';
import { enqueueEmail, markdownText } from '../sending/enqueueEmail.ts';
import { cancelMail, inState, isVerification, listMail } from '../sending/mailRows.ts';
import { flushPilotOutbox } from '../sending/pilotOutbox.ts';
import { CANCELLED, hasOpenChallenge } from '../sending/rules.ts';
import { tellFollowersOfFailure } from '../tasks/taskMail.ts';
import { ACTIVE_STATES } from '../tasks/taskRows.ts';
import {
  assertVerificationLeft,
  IF_UNEXPECTED,
  isAnsweredYes,
  newChallenge,
  NO_CHALLENGE,
  REPLY_YES,
  VERIFICATION_REPLY_MS,
  verificationSubject,
  wasJustAsked,
} from './challenges.ts';

/**
 * Takes what follows the first @, so callers check the form of the address beforehand.
 */
const domainOf = (address: string): string => address.slice(address.indexOf('@') + 1);
/**
 * A removed colleague keeps their row, so whoever lists or counts the present ones has to leave it
 * out.
 */
const presentColleagues = (pilotId: string) =>
  colleaguesOf(pilotId).filter(({ state }) => state !== 'removed');
const isAwaited = (colleague: Colleague) => colleague.state === 'invited' && hasOpenChallenge(colleague);

/** Whether the row was still as it was read, and was therefore changed. */
const change = ({ id, state }: Colleague, fields: Partial<Colleague>): boolean =>
  getDb()
    .update(colleagues)
    .set({ ...fields, updatedAt: timestamp() })
    .where(and(eq(colleagues.id, id), eq(colleagues.state, state)))
    .run().changes === 1;

/**
 * Null means that the address fits; otherwise the text is shown as the refusal. Domains are
 * compared whole: with a recipient at firm.example, an address at evil.firm.example is refused. It
 * serves both for inviting and for sorting out colleagues after new settings.
 */
function whyNoColleague({ config: { recipient, sender } }: Pilot, address: string): string | null {
  if (address === recipient || address === sender) return `${address} already has this pilot`;
  const domain = domainOf(recipient);
  return domainOf(address) === domain ? null : `Colleagues need an @${domain} address, like ${recipient}`;
}

/**
 * The row is written before the mail is sent. If sending ends in a refusal, the invitation
 * therefore remains, and resendColleagueVerification can take it up again.
 */
export async function addColleague(
  workspaceId: string,
  input: z.input<typeof colleagueInput>,
  transport = gmailPilotTransport,
): Promise<Colleague> {
  const pilot = requireOwnPilot(workspaceId);
  const { address, name } = colleagueInput.parse(input);
  const problem = isEmailAddress(address) ? whyNoColleague(pilot, address) : 'Enter one email address';
  if (problem) throw refusal(problem);
  const present = presentColleagues(pilot.id);
  // Looked up before the limit is checked, so adding somebody twice is reported as such even when
  // the pilot is full.
  const known = present.find((colleague) => colleague.address === address);
  if (known) throw refusal(`${address} is already ${known.state === 'active' ? 'on the pilot' : 'invited'}`);
  if (present.length >= MAX_COLLEAGUES) {
    throw refusal(`The pilot has room for ${MAX_COLLEAGUES} colleagues. Remove one first.`);
  }

  const invitation = { name, state: 'invited', verifiedAt: null, updatedAt: timestamp() } as const;
  // Somebody who was removed gets their old row back with the same id. The update leaves removedAt
  // as it was, and openRequests depends on that to ignore a yes given before the removal.
  const colleague = getDb()
    .insert(colleagues)
    .values({ id: generateId(), pilotId: pilot.id, address, createdAt: timestamp(), ...invitation })
    .onConflictDoUpdate({ target: [colleagues.pilotId, colleagues.address], set: invitation })
    .returning()
    .get();
  await sendColleagueVerification(pilot, colleague, transport);
  // Read again because sending has stored the challenge since the insert, and the row in hand
  // lacks it.
  return colleagueAt(pilot.id, address) ?? colleague;
}

export async function resendColleagueVerification(
  workspaceId: string,
  colleagueId: string,
  transport = gmailPilotTransport,
): Promise<void> {
  const pilot = requireOwnPilot(workspaceId);
  const colleague = colleaguesOf(pilot.id).find(({ id }) => id === colleagueId);
  // An unknown id gives undefined here and is refused in the same way as an active or removed
  // colleague.
  if (colleague?.state !== 'invited') throw refusal('Only an invited colleague is sent a verification email');
  if (wasJustAsked(colleague)) throw refusal('Wait one minute before sending another verification email');
  await sendColleagueVerification(pilot, colleague, transport);
}

async function sendColleagueVerification(
  pilot: Pilot,
  colleague: Colleague,
  transport: GmailPilotTransport,
): Promise<void> {
  // The token itself is dropped, since a colleague confirms by reply and is given no code. Its
  // hash still marks which request is the current one.
  const { challenge } = newChallenge();
  const { recipient, recipientName } = pilot.config;
  const owner = recipientName ? `${recipientName} (${recipient})` : recipient;
  // The inner trim turns an empty name into "Hi" with no space before the comma. The whole request
  // passes through markdownText below, so names cannot act as formatting.
  const request = `${`Hi ${colleague.name}`.trim()}, I'm ${pilotPersona(pilot).name}, the RFP coordinator ${owner} set up for your team in Tavrin. Before I send you opportunity summaries, answers and proposal drafts, please confirm that ${colleague.address} is your email address.`;
  const key = `verify-colleague:${colleague.id}:${challenge.challengeHash}`;
  // The challenge and the mail whose key carries its hash are stored together or not at all, so
  // neither can exist without the other after a failure.
  getDb().transaction(() => {
    change(colleague, challenge);
    enqueueEmail(pilot, {
      key,
      kind: 'verification',
      to: colleague.address,
      subject: verificationSubject(pilot),
      markdown: [markdownText(request), REPLY_YES, IF_UNEXPECTED].join('\n\n'),
    });
  });
  // The filter limits this flush to verification mail. The check that follows is needed because a
  // flush returns normally even if this mail stayed behind.
  await flushPilotOutbox(pilot.id, transport, isVerification());
  assertVerificationLeft(pilot.id, key);
}

export const colleaguesAwaitingReply = (pilotId: string): boolean => colleaguesOf(pilotId).some(isAwaited);

/** Answers how many became active. */
export async function checkColleagueReplies(
  pilotId: string,
  transport = gmailPilotTransport,
): Promise<number> {
  const pilot = requirePilot(pilotId);
  let confirmed = 0;
  for (const colleague of colleaguesOf(pilotId).filter(isAwaited)) {
    // Each open request is tried, not just the newest: all of them went to the same address, so a
    // yes to an earlier one proves as much. The main recipient is treated more strictly, in
    // checkVerificationReply.
    for (const mail of openRequests(colleague)) {
      if (!(await isAnsweredYes(pilot, mail, transport))) continue;
      // Reading the thread takes time, in which the colleague may have been removed or sent a new
      // request. The hash is compared with a fresh row, and change also demands that the state is
      // still the one read; the count rises only if both hold.
      const isSameRequest =
        colleagueAt(pilotId, colleague.address)?.challengeHash === colleague.challengeHash;
      if (isSameRequest && change(colleague, { state: 'active', verifiedAt: timestamp(), ...NO_CHALLENGE }))
        confirmed++;
      // One yes settles it, so the remaining threads of this colleague are not fetched.
      break;
    }
  }
  return confirmed;
}

/** Those of the last three days, but none from before a removal. */
function openRequests({ id, pilotId, removedAt }: Colleague) {
  // The later of the two moments applies. If the removal was yesterday, requests from two days ago
  // are out although they are younger than 72 hours; without a removal, the 72 hours alone decide.
  const since = Math.max(Date.now() - VERIFICATION_REPLY_MS, removedAt ? Date.parse(removedAt) : 0);
  return listMail(pilotId, isVerification()).filter(
    ({ logicalKey, createdAt }) =>
      logicalKey.startsWith(`${pilotId}:verify-colleague:${id}:`) && Date.parse(createdAt) >= since,
  );
}

/** Their conversations stay. */
export function removeColleague(workspaceId: string, colleagueId: string): void {
  const pilot = requireOwnPilot(workspaceId);
  const colleague = presentColleagues(pilot.id).find(({ id }) => id === colleagueId);
  // An unknown or already removed colleague is passed over silently, so a second call does no
  // harm.
  if (!colleague) return;
  getDb().transaction((db) => {
    change(colleague, { state: 'removed', removedAt: timestamp(), ...NO_CHALLENGE });
    // This query is not run by itself; it becomes a subquery of the update below.
    const theirs = db
      .select({ id: conversations.id })
      .from(conversations)
      .where(and(eq(conversations.pilotId, pilot.id), eq(conversations.recipient, colleague.address)));
    // The next pass stops their runs.
    const givenUp = db
      .update(tasks)
      .set({ state: 'superseded', error: CANCELLED.removed })
      .where(and(inArray(tasks.conversationId, theirs), inArray(tasks.state, ACTIVE_STATES)))
      .returning()
      .all();
    // The note is for others who wait on the same draft. The cancelling below goes by the removed
    // address, so notes to other people stay queued.
    for (const task of givenUp) tellFollowersOfFailure(pilot.id, task);
    // Mail in 'sending' or 'unconfirmed' is left out, as it may already have reached Gmail.
    for (const mail of listMail(
      pilot.id,
      inState('pending', 'paused'),
      eq(outbox.recipient, colleague.address),
    )) {
      cancelMail(mail, CANCELLED.removed);
    }
  });
}

/** After new settings: whoever could not be added now does not stay. */
export function removeUnfitColleagues(pilot: Pilot): void {
  for (const { id, address } of presentColleagues(pilot.id)) {
    // Going through removeColleague means that their drafts and waiting mail are given up as well,
    // and not just their place on the pilot.
    if (whyNoColleague(pilot, address)) removeColleague(pilot.workspaceId, id);
  }
}

/**
 * An invited colleague's deadline is shown as replyUntil; for the others it is null. The main
 * recipient is listed apart and takes none of the places counted by max.
 */
export const pilotPeople = ({ id: pilotId, config, verified }: Pilot) => ({
  recipient: { address: config.recipient, name: config.recipientName, verified },
  colleagues: presentColleagues(pilotId).map(
    ({ id, address, name, state, challengeExpires, verifiedAt }) => ({
      id,
      address,
      name,
      state,
      replyUntil: state === 'invited' ? challengeExpires : null,
      verifiedAt,
    }),
  ),
  domain: domainOf(config.recipient),
  max: MAX_COLLEAGUES,
});
