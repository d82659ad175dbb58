/** A pilot on the Gmail stand-in. Call `useGmail()` after whatever gives the test its database. */
import {
  agents,
  getDb,
  projects,
  rfpEmailConversations,
  rfpEmailMessages,
  rfpEmailTasks,
  timestamp,
} from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { PilotConfigInput } from '#shared/rfp/index.ts';
import { GMAIL_CONNECTION } from '#tests/support/standIns/gmail/connectGmail.ts';
import type { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { OWNER, type Mail, type NewMail } from '#tests/support/standIns/gmail/mailbox.ts';
import { configurePilot, setPilotEnabled } from './configure.ts';
import { syncPilot } from './inbound/syncPilot.ts';
import { addColleague, checkColleagueReplies } from './people/colleagues.ts';
import {
  colleagueAt,
  requirePilot,
  updatePilot,
  type Colleague,
  type Conversation,
  type Pilot,
  type ProposalTask,
} from './pilotRows.ts';
import { enqueueEmail, type PilotMailInput } from './sending/enqueueEmail.ts';
import { flushPilotOutbox } from './sending/pilotOutbox.ts';

export const WORKSPACE = 'default';
export const RECIPIENT = 'rita@firm.example';
export const COLLEAGUE = 'carl@firm.example';

export const PILOT_SETTINGS = {
  workspaceId: WORKSPACE,
  agentId: 'coordinator',
  connectionId: GMAIL_CONNECTION,
  sender: OWNER,
  recipient: RECIPIENT,
  recipientName: 'Rita',
  timezone: 'America/Chicago',
} satisfies PilotConfigInput;

/** Saved, with its project and agent, but unverified. */
export async function addPilot(settings: Partial<PilotConfigInput> = {}): Promise<Pilot> {
  const config = { ...PILOT_SETTINGS, ...settings };
  const now = timestamp();
  // Shared columns of the project and the agent. The project takes the workspace's id as its own
  // id, so the two always match here.
  const row = { workspaceId: config.workspaceId, createdAt: now, updatedAt: now, lastModified: now };
  // An insert that meets an existing row is skipped, so a test can add pilots again in one
  // workspace, or bring its own project or agent, without a key conflict.
  getDb()
    .insert(projects)
    .values({ ...row, id: config.workspaceId, name: 'Firm' })
    .onConflictDoNothing()
    .run();
  getDb()
    .insert(agents)
    .values({ ...row, id: config.agentId, name: 'Tamsin' })
    .onConflictDoNothing()
    .run();
  return requirePilot(await configurePilot(config));
}

/** Verified and switched on, with nothing in the mailbox. */
export async function addRunningPilot(settings: Partial<PilotConfigInput> = {}): Promise<Pilot> {
  // Verification is written straight to the row, so no verification mail has to be sent and
  // answered. The row is read again at the end because the one that addPilot returned predates
  // both changes.
  const { id, workspaceId } = await addPilot(settings);
  updatePilot(id, { verified: true });
  setPilotEnabled(workspaceId, true);
  return requirePilot(id);
}

type Writing = NewMail & { dmarc?: 'pass' | 'fail' | 'none' };

/** Mail to the pilot, from the main recipient unless another is named. */
export const writeToPilot = ({ mailbox }: GmailStandIn, mail: Writing): Mail =>
  mailbox.receive({ from: RECIPIENT, to: OWNER, ...mail });

/** The recipient of the pilot's newest mail answers it. */
export function answerPilot(gmail: GmailStandIn, text: string, more: Writing = {}): Mail {
  // Without a mail named in `more`, this answers the last one the pilot sent, so queued mail has
  // to be flushed before the call.
  const inReplyTo = more.inReplyTo ?? gmail.mailbox.sent.at(-1);
  if (!inReplyTo) throw new Error('The pilot has sent nothing');
  // At least one millisecond after the mail it answers, even if the mailbox clock has not moved
  // on. An answer to a mail sent at 1000 is dated 1001 or later.
  const at = Math.max(gmail.mailbox.now(), inReplyTo.at + 1);
  // The writer is whoever that mail went to, which replaces the main recipient that writeToPilot
  // would put in. `more` is spread last, so a test can still name another sender, text or time.
  return writeToPilot(gmail, { from: inReplyTo.to, inReplyTo, text, at, ...more });
}

/** Invited by mail, and has answered "Yes". */
export async function addActiveColleague(
  gmail: GmailStandIn,
  pilot: Pilot,
  address = COLLEAGUE,
): Promise<Colleague> {
  // The order matters: the invitation must be the newest sent mail when answerPilot picks what to
  // answer, and the "Yes" must be in the mailbox before the replies are checked. A colleague who
  // is not active afterwards throws here, before the test's own expectations can mislead.
  await addColleague(pilot.workspaceId, { address, name: 'Carl' });
  answerPilot(gmail, 'Yes');
  await checkColleagueReplies(pilot.id);
  const colleague = colleagueAt(pilot.id, address);
  if (colleague?.state !== 'active') throw new Error('The colleague was not confirmed');
  return colleague;
}

export function addConversation(pilot: Pilot, fields: Partial<Conversation> = {}): Conversation {
  // The fresh id is the digest key too, so several conversations of one pilot do not share a key.
  // With no recipient in `fields` the conversation belongs to the main recipient.
  const id = generateId();
  const texts = { subject: 'Your RFPs', coverage: '', companyMaterial: '', template: '' };
  return getDb()
    .insert(rfpEmailConversations)
    .values({
      id,
      pilotId: pilot.id,
      digestKey: id,
      snapshots: [],
      createdAt: timestamp(),
      ...texts,
      ...fields,
    })
    .returning()
    .get();
}

/**
 * A queued task unless `fields` says otherwise; they are spread last and so override any default,
 * the id and creation time included.
 */
export function addTask(
  { id: conversationId }: Conversation,
  fields: Partial<ProposalTask> = {},
): ProposalTask {
  const request = { opportunityRef: 'RFP-1', instruction: 'Draft it', state: 'queued' } as const;
  return getDb()
    .insert(rfpEmailTasks)
    .values({ id: generateId(), conversationId, createdAt: timestamp(), ...request, ...fields })
    .returning()
    .get();
}

/** Its subject is its key. */
export const queueMail = (pilot: Pilot, key: string, more: Partial<PilotMailInput> = {}): void =>
  enqueueEmail(pilot, { key, kind: 'notice', subject: key, text: 'Hi', ...more });

/**
 * Oldest first and not limited to one pilot, so the last entry is the newest mail received by any
 * of them.
 */
export const receivedMail = () =>
  getDb().select().from(rfpEmailMessages).orderBy(rfpEmailMessages.receivedAt).all();

/** A conversation in which the person has written after the pilot's mail. */
export async function askedBy(gmail: GmailStandIn, pilot: Pilot, recipient: string | null) {
  // The conversation's subject serves as the mail's key, and a key is queued once, so call this
  // once per pilot. A null recipient sends the mail to the main recipient.
  const { id: conversationId, subject } = addConversation(pilot, { recipient });
  queueMail(pilot, subject, { conversationId });
  // Each step feeds the next: the flush puts the mail among the sent ones, the answer goes to that
  // newest mail and so comes from the right person, and the sync stores the answer as a row whose
  // id can be read below.
  await flushPilotOutbox(pilot.id);
  const { threadId } = answerPilot(gmail, 'Search for signs');
  await syncPilot(pilot.id);
  const messageId = receivedMail().at(-1)?.id ?? '';
  return { threadId, origin: { conversationId, messageId, focus: 'signs' } };
}
