/** What other people send to the intake address, listed from a mark in time. */
import { timestamp } from '#main/db/index.ts';
import { sentChannelMessageIds } from '../channel/channelMail.ts';
import { channelRule, isStillOn, updateEmailChannel, type EmailChannel } from '../channel/channels.ts';
import { confirmChannelSender, inboundSenders } from '../channel/senders.ts';
import type { GmailHit } from '../gmail/records.ts';
import type { GmailTransport } from '../gmail/transports.ts';
import { classifyInboundMessage } from '../inbound/classify.ts';
import { ownersAdmission } from './ownMail.ts';
import { ingestChannelMessage, recordInboundRow, storedMessage, takeMessage } from './ingest.ts';

const INBOUND_PAGES = 10;
/** Gmail's search may find a message minutes later than a newer one. */
const OVERLAP_MS = 15 * 60_000;

/** The mark moves only after a complete listing, which may take several passes. */
export async function syncInbound(channel: EmailChannel, transport: GmailTransport): Promise<void> {
  const mark = channel.lastInboundAt ?? channel.createdAt;
  const afterEpochSeconds = Math.max(0, Math.floor((Date.parse(mark) - OVERLAP_MS) / 1000));
  let pageToken = channel.inboundPageToken ?? undefined;
  let newest = Date.parse((pageToken && channel.inboundNewestAt) || mark);
  // Used once: a token that Gmail no longer takes would fail every later pass.
  if (pageToken) updateEmailChannel(channel.id, { inboundPageToken: null, inboundNewestAt: null });

  const hits: GmailHit[] = [];
  for (let pages = 0; pages < INBOUND_PAGES; pages++) {
    const page = await transport.inbound(
      channel.connectionId,
      channel.intakeAddress,
      afterEpochSeconds,
      pageToken,
    );
    hits.push(...page.messages);
    pageToken = page.nextPageToken;
    if (!pageToken) break;
  }
  const listedAt = Date.now();
  // Oldest first: whoever confirms and then sends a receipt is let in.
  for (const { id, internalDate } of hits.toReversed()) {
    if (!isStillOn(channel)) return;
    // A mark in the future would hide all mail until then.
    newest = Math.max(newest, Math.min(Number(internalDate) || 0, listedAt));
    if (!storedMessage(channel.id, id)) await admitListed(channel, id, transport);
  }
  if (!isStillOn(channel)) return;
  updateEmailChannel(
    channel.id,
    pageToken
      ? { inboundPageToken: pageToken, inboundNewestAt: timestamp(newest) }
      : { lastInboundAt: timestamp(newest) },
  );
}

async function admitListed(channel: EmailChannel, id: string, transport: GmailTransport): Promise<void> {
  const head = (await transport.message(channel.connectionId, id, 'headers'))?.message;
  if (!head) return;
  const sentIds = sentChannelMessageIds(channel.id, head);
  const rule = channelRule(channel);
  const verdict = classifyInboundMessage(head, rule, inboundSenders(channel.id), sentIds);
  if (verdict.kind === 'account') return;
  const { sender } = verdict;
  if (verdict.kind === 'skip') return recordInboundRow(channel, head, sender, 'skipped', verdict.reason);

  const full = await transport.message(channel.connectionId, id, 'full');
  if (!full) return;
  const { message, attachments } = full;
  if (verdict.kind !== 'confirm') {
    const isOwners = rule.otherAddresses.includes(sender);
    const admission = isOwners ? await ownersAdmission(channel, full, verdict, transport) : verdict;
    const writer = isOwners ? channel.account : sender;
    await ingestChannelMessage(channel, message, attachments, admission, transport, writer);
    return;
  }
  takeMessage(channel, message, () => {
    const error =
      confirmChannelSender(channel, sender, message) === 'activated' ? null : 'Not a confirmation';
    recordInboundRow(channel, message, sender, 'processed', error, message.body);
  });
}
