/** The record of a room's channel. */
import { and, eq } from 'drizzle-orm';
import {
  agents,
  emailChannelMessages,
  emailChannelOutbox,
  emailChannels,
  emailChannelSenders,
  getDb,
  projects,
  timestamp,
} from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { ownAddresses } from '#main/plans/index.ts';
import type { GmailProfile } from '../gmail/records.ts';
import { gmailTransport } from '../gmail/transports.ts';
import { emailIdentityFor } from '../render/colleagueEmail.ts';
import { cancelPendingMail } from './channelMail.ts';

export type EmailChannel = typeof emailChannels.$inferSelect;

const ofRoom = (workspaceId: string, programId: string) =>
  and(eq(emailChannels.workspaceId, workspaceId), eq(emailChannels.programId, programId));

export const getEmailChannel = (workspaceId: string, programId: string): EmailChannel | undefined =>
  getDb().select().from(emailChannels).where(ofRoom(workspaceId, programId)).get();

export const findEmailChannel = (channelId: string): EmailChannel | undefined =>
  getDb().select().from(emailChannels).where(eq(emailChannels.id, channelId)).get();

export function requireEmailChannel(channelId: string): EmailChannel {
  const channel = findEmailChannel(channelId);
  if (!channel) throw refusal('Set up email intake first');
  return channel;
}

export function updateEmailChannel(channelId: string, fields: Partial<Omit<EmailChannel, 'id'>>): void {
  getDb()
    .update(emailChannels)
    .set({ ...fields, updatedAt: timestamp() })
    .where(eq(emailChannels.id, channelId))
    .run();
}

/** False once the channel was switched, set up anew or removed since it was read: work begun on it must stop. */
export function isStillOn({ id, grantVersion }: EmailChannel): boolean {
  const current = findEmailChannel(id);
  return current?.enabled === true && current.grantVersion === grantVersion;
}

export const channelAgent = ({ workspaceId, agentId }: Pick<EmailChannel, 'workspaceId' | 'agentId'>) =>
  getDb()
    .select({ name: agents.name, role: agents.role })
    .from(agents)
    .where(and(eq(agents.id, agentId), eq(agents.workspaceId, workspaceId)))
    .get();

/** The name and title that sign the channel's mail. */
export const emailChannelIdentity = (channel: EmailChannel) => emailIdentityFor(channelAgent(channel));

/** What the owner writes from there counts as theirs. Of an address on the room's list, the list decides. */
function otherAddresses({ id, workspaceId, account }: EmailChannel): string[] {
  const listed = getDb()
    .select({ address: emailChannelSenders.address })
    .from(emailChannelSenders)
    .where(eq(emailChannelSenders.channelId, id))
    .all();
  const others = new Set(ownAddresses(workspaceId).map((address) => address.toLowerCase()));
  for (const address of [account, ...listed.map((sender) => sender.address)]) others.delete(address);
  return [...others];
}

/** What a message's headers are judged by. */
export const channelRule = (channel: EmailChannel) => ({
  account: channel.account,
  otherAddresses: otherAddresses(channel),
  intakeAddress: channel.intakeAddress,
  admitFrom: channel.createdAt,
});

/** Switches the channel off and fails when what it was set up with has gone. */
export async function assertChannelAccount(
  channel: EmailChannel,
  transport = gmailTransport,
): Promise<GmailProfile> {
  const project = getDb().select().from(projects).where(eq(projects.id, channel.workspaceId)).get();
  if (!project || !channelAgent(channel)) {
    const error = 'The room’s project or agent was removed. Set up email intake again.';
    updateEmailChannel(channel.id, { enabled: false, error });
    throw refusal('The email intake project or agent was removed');
  }
  const profile = await transport.profile(channel.connectionId);
  if (profile.account.toLowerCase() === channel.account) return profile;
  getDb().transaction(() => {
    updateEmailChannel(channel.id, {
      enabled: false,
      historyCursor: null,
      historyPageToken: null,
      lastSyncAt: null,
      error: 'Connected Gmail account changed. Save settings and enable email intake again.',
    });
    cancelPendingMail(channel.id);
  });
  throw refusal('Connected Gmail account changed');
}

/** Forgets what a room sent and received. Its channel and its senders stay. */
export function clearEmailChannelHistory(workspaceId: string, programId: string): void {
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel) return;
  getDb().transaction((db) => {
    db.delete(emailChannelOutbox).where(eq(emailChannelOutbox.channelId, channel.id)).run();
    db.delete(emailChannelMessages).where(eq(emailChannelMessages.channelId, channel.id)).run();
  });
}

/** Its mail and its senders go along. */
export function deleteEmailChannel(workspaceId: string, programId: string): void {
  getDb().delete(emailChannels).where(ofRoom(workspaceId, programId)).run();
}
