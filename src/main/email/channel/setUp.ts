/** What the owner does to a channel. */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { emailChannels, getDb, timestamp } from '#main/db/index.ts';
import { getProgramFlag, refusal } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { gmailTransport } from '../gmail/transports.ts';
import { cancelPendingMail } from './channelMail.ts';
import {
  channelAgent,
  getEmailChannel,
  requireEmailChannel,
  updateEmailChannel,
  type EmailChannel,
} from './channels.ts';
import { CHANNEL_PURPOSES } from './purposes.ts';
import { emailChannelLink, isLiveConnection } from './status.ts';

/**
 * Checks and stores the owner's choices for a room's email channel, switches it on or off, and
 * moves it to another Google connection. Changes that alter who the channel is, and each switch,
 * raise its grantVersion and cancel waiting mail, so that work begun under the old settings can be
 * told apart. Relinking does neither, because the mailbox stays the same. Configuring and
 * relinking ask Gmail for the account's profile before they write anything.
 */
export const emailChannelConfigSchema = z.object({
  workspaceId: z.string().min(1),
  programId: z.string().min(1),
  agentId: z.string().min(1),
  connectionId: z.string().min(1),
  purpose: z.enum(CHANNEL_PURPOSES).default('expense_intake'),
  intakeTag: z
    .string()
    .trim()
    .regex(/^[a-z\d]{1,30}$/i, 'Use up to 30 letters and digits for the tag.')
    .toLowerCase()
    .default('receipts'),
  approvalCapCents: z.int().min(0).default(50_000),
});

/** What Gmail can be asked about as it stands. */
const TAGGABLE_ACCOUNT = /^[a-z\d._%-]+@[a-z\d.-]+\.[a-z]{2,}$/;
/**
 * A change to one of these makes it a different channel: it goes off, starts at a new cursor and
 * gets a new grant. Purpose and approval cap are absent, so changing them leaves a running channel
 * on.
 */
const IDENTITY = ['connectionId', 'account', 'intakeAddress', 'agentId'] as const;
const HEALTHY = { error: null, failures: 0, retryAfter: null };

/** A new channel is off, and so is one whose identity changes; neither takes mail that came before. */
export async function configureEmailChannel(
  config: z.input<typeof emailChannelConfigSchema>,
  transport = gmailTransport,
): Promise<EmailChannel> {
  const { workspaceId, programId, intakeTag, ...chosen } = emailChannelConfigSchema.parse(config);
  if (!programDirectory.hasProgram(workspaceId, programId)) {
    throw refusal('Open this room before setting up email intake');
  }
  if (!channelAgent({ workspaceId, agentId: chosen.agentId }))
    throw refusal('Select an agent in this project');
  if (!isLiveConnection(chosen.connectionId)) throw refusal('Connect Google Workspace first');

  // Asked before the transaction, whose callback is synchronous and cannot wait for the network.
  const profile = await transport.profile(chosen.connectionId);
  const account = profile.account.toLowerCase();
  if (!TAGGABLE_ACCOUNT.test(account)) {
    throw refusal(`Tavrin cannot make an intake address from ${account}. Connect another Gmail account.`);
  }
  // Puts the tag before the @ sign: with the default tag, "name@" becomes "name+receipts@". The
  // account pattern above admits no plus sign, so the result has exactly one.
  const settings = { ...chosen, account, intakeAddress: account.replace('@', `+${intakeTag}@`) };
  const now = timestamp();
  // Begins at the mailbox's present history id. The createdAt is also renewed on an identity
  // change, since channelRule hands it on as the time from which mail is admitted.
  const start = { enabled: false, historyCursor: profile.historyId, createdAt: now };

  return getDb().transaction((db) => {
    const known = getEmailChannel(workspaceId, programId);
    const holder = db
      .select()
      .from(emailChannels)
      .where(eq(emailChannels.intakeAddress, settings.intakeAddress))
      .get();
    // A room may keep its own address when it saves again. For a room without a channel, known is
    // undefined, so any holder is a conflict.
    if (holder && holder.id !== known?.id) {
      throw refusal('Another room already takes forwards at that address. Choose a different tag.');
    }
    if (!known) {
      const row = { id: generateId(), principalId: generateId(), workspaceId, programId, updatedAt: now };
      return db
        .insert(emailChannels)
        .values({ ...row, ...settings, ...start })
        .returning()
        .get();
    }
    updateEmailChannel(known.id, settings);
    // Compares with the row as read before the update above; reading it again here would hide
    // every difference.
    if (IDENTITY.some((field) => known[field] !== settings[field])) {
      updateEmailChannel(known.id, {
        ...start,
        grantVersion: known.grantVersion + 1,
        historyPageToken: null,
        lastSyncAt: null,
        lastInboundAt: null,
        inboundPageToken: null,
        inboundNewestAt: null,
        error: null,
      });
      // Waiting mail was written for the former account or agent. It is cancelled in the same
      // transaction that raises the grant.
      cancelPendingMail(known.id);
    }
    return requireEmailChannel(known.id);
  });
}

/** Each switch, also a repeated one, voids the mail that waits. */
export function setEmailChannelEnabled(
  workspaceId: string,
  programId: string,
  enabled: boolean,
): EmailChannel {
  // Switching on needs a live connection and an existing agent. Switching off needs neither, so a
  // channel with a broken link can still be stopped.
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel) throw refusal('Set up email intake first');
  if (enabled && !isLiveConnection(channel.connectionId)) {
    throw refusal('Reconnect Google Workspace before enabling email intake');
  }
  if (enabled && !channelAgent(channel)) throw refusal('Select an agent in this project');
  // Keeps the time of the first switch on. Later switches do not move it, and a channel that was
  // never on keeps null when switched off.
  const enabledAt = channel.enabledAt ?? (enabled ? timestamp() : null);
  getDb().transaction(() => {
    // The grant goes up even if enabled stays the same. A pass that began at grant 5 sees 6 in
    // isStillOn and stops, although the channel is on again.
    updateEmailChannel(channel.id, {
      enabled,
      enabledAt,
      grantVersion: channel.grantVersion + 1,
      ...HEALTHY,
    });
    cancelPendingMail(channel.id);
  });
  return requireEmailChannel(channel.id);
}

/** Moves a broken link to another connection of the same account. The cursor belongs to the mailbox, and stays. */
export async function relinkEmailChannel(
  workspaceId: string,
  programId: string,
  transport = gmailTransport,
): Promise<EmailChannel> {
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel) throw refusal('Set up email intake first.');
  const link = emailChannelLink(channel);
  if (link.state === 'ok') throw refusal('This room’s Gmail link works.');
  // Only a link that can be repaired with another existing connection goes on from here, and
  // link.fix then names that connection.
  if (link.fix.kind !== 'relink') throw refusal('Connect Google Workspace in Settings ▸ Connections first.');

  const { connectionId } = link.fix;
  const account = (await transport.profile(connectionId)).account.toLowerCase();
  // The cursor is kept, and it means nothing in another mailbox, so the accounts must be the same.
  // The stored account is lowercase, hence the conversion above.
  if (account !== channel.account) {
    throw refusal(
      `That Google connection reads ${account}, not ${channel.account}. Connect ${channel.account} in Settings ▸ Connections, or set up email intake again in the room’s settings.`,
    );
  }
  // Also clears the error, the failure count and the retry time left by the broken link. The grant
  // stays as it is, so mail that was waiting can still be sent.
  updateEmailChannel(channel.id, { connectionId, ...HEALTHY });
  return requireEmailChannel(channel.id);
}

/** The guard of every change to the list of senders. */
export function sendersChannel(workspaceId: string, programId: string): EmailChannel {
  // The outbox checks the same flag when it claims mail, so turning it off also stops mail already
  // queued for people on the list.
  if (!getProgramFlag(workspaceId, 'programs.expenseEmailSenders')) {
    throw refusal('Approved senders are not enabled in this workspace.');
  }
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel) throw refusal('Set up email intake first.');
  return channel;
}
