/** From which account the pilot may send, to whom, and what survives a change of its authority. */
import { and, eq } from 'drizzle-orm';
import { agents, getDb, projects } from '#main/db/index.ts';
import { gmailPilotTransport, type GmailPilotTransport, type GmailProfile } from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { colleagueAt, findConversation, findTask, updatePilot, type Pilot } from '../pilotRows.ts';
import type { ListedMail } from './mailRows.ts';

/**
 * The outbox stores one of these texts as the error of the mail that it cancels.
 */
export const CANCELLED = {
  paused: 'Cancelled because the pilot was paused.',
  settings: 'Cancelled because the pilot settings changed.',
  authorization: 'Cancelled because the pilot authorization changed.',
  address: 'Cancelled because the recipient or sender address changed while the pilot was paused.',
  conversation: 'Cancelled because its conversation no longer exists.',
  replaced: 'Cancelled because a newer request replaced this work.',
  removed: 'Cancelled because this person was removed from the pilot.',
} as const;

/**
 * The join also asks for the project, so an agent whose project row has gone does not count.
 */
export const isAgentOfProject = ({ workspaceId, agentId }: Pick<Pilot, 'workspaceId' | 'agentId'>): boolean =>
  getDb()
    .select({ id: agents.id })
    .from(agents)
    .innerJoin(projects, eq(projects.id, agents.workspaceId))
    .where(and(eq(agents.id, agentId), eq(agents.workspaceId, workspaceId)))
    .get() !== undefined;

/**
 * The account's own address needs no question to Gmail. Any other must match an entry of the
 * send-as list exactly.
 */
export const maySendAs = async (
  { connectionId, account }: Pick<Pilot, 'connectionId' | 'account'>,
  sender: string,
  transport: GmailPilotTransport,
): Promise<boolean> => sender === account || (await transport.sendAs(connectionId)).includes(sender);

/** Fails when what the pilot was set up with has gone, and leaves the finding on the pilot. */
export async function assertPilotAccount(
  pilot: Pilot,
  transport = gmailPilotTransport,
): Promise<GmailProfile> {
  // This check needs only the database, so it comes before any call to Gmail.
  if (!isAgentOfProject(pilot)) {
    const error = 'The pilot project or agent was removed. Configure a new pilot before sending.';
    updatePilot(pilot.id, { enabled: false, error });
    throw refusal('The pilot project or agent was removed');
  }
  const profile = await transport.profile(pilot.connectionId);
  // Only Gmail's side is put in lower case, so the pilot's account must be stored that way or it
  // never matches.
  if (profile.account.toLowerCase() !== pilot.account) {
    const error = 'Connected Gmail account changed. Save settings and verify again.';
    // Without `verified`, `mayReceive` lets through nothing but a verification mail to the pilot's
    // recipient.
    updatePilot(pilot.id, { enabled: false, verified: false, cursor: null, error });
    throw refusal('Connected Gmail account changed');
  }
  const { sender } = pilot.config;
  if (!(await maySendAs(pilot, sender, transport))) {
    const error = `${sender} is no longer a Send mail as address of ${pilot.account}. Add it back in Gmail (Settings ▸ Accounts), or change the sender here.`;
    // Unlike the two findings above, this one leaves the pilot enabled and verified, so a later
    // pass checks again and can send once the address is back.
    updatePilot(pilot.id, { error });
    throw refusal(error);
  }
  return profile;
}

type Challenged = Pick<Pilot, 'challengeHash' | 'challengeExpires'>;

/** The challenge is the pilot's or a colleague's. */
export const hasOpenChallenge = ({ challengeHash, challengeExpires }: Challenged): boolean =>
  challengeHash !== null && Date.parse(challengeExpires ?? '') > Date.now();

/**
 * Verification mail hangs on an open challenge and not on `enabled`, so it can leave while the
 * pilot is off. All other mail needs the pilot enabled and verified, and a colleague must also be
 * active. A colleague is sent nothing, not even a verification, before the pilot is verified.
 */
export function mayReceive(pilot: Pilot, address: string, kind: ListedMail['kind']): boolean {
  if (address === pilot.config.recipient) {
    return kind === 'verification' ? hasOpenChallenge(pilot) : pilot.enabled && pilot.verified;
  }
  const colleague = colleagueAt(pilot.id, address);
  if (!colleague || !pilot.verified) return false;
  return kind === 'verification'
    ? colleague.state === 'invited' && hasOpenChallenge(colleague)
    : colleague.state === 'active' && pilot.enabled;
}

/** Whether it belongs to a task that its conversation no longer waits for. */
export function isOfReplacedWork({ taskId, conversationId }: ListedMail): boolean {
  // Mail without a task can't be replaced, but mail whose task has gone counts as replaced.
  if (!taskId) return false;
  const task = findTask(taskId);
  if (!task || task.state === 'superseded') return true;
  // For a task of conversation A with a follower in B, mail in A or B may leave and mail in C may
  // not.
  return ![task, ...(task.followers ?? [])].some((waiting) => waiting.conversationId === conversationId);
}

/** Why a paused or unconfirmed mail may not take the pilot's present grant; null when it may. */
export function rebindRefusal(pilot: Pilot, mail: ListedMail): string | null {
  if (mail.kind === 'verification') return CANCELLED.paused;
  const { recipient, conversationId } = mail;
  // The pilot's recipient is let through here without the checks of `mayReceive`; the claim makes
  // them before the mail leaves. A colleague has to pass them already now.
  if (recipient !== pilot.config.recipient && !mayReceive(pilot, recipient, mail.kind))
    return CANCELLED.address;
  if (conversationId && !findConversation(pilot.id, conversationId)) return CANCELLED.conversation;
  return isOfReplacedWork(mail) ? CANCELLED.replaced : null;
}
