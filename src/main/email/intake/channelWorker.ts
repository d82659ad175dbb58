/** Runs every room's channel: on a poll, and sooner when something happens to a card that came from its mail. */
import { and, eq } from 'drizzle-orm';
import { emailChannelMessages, emailChannels, getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { eventBus, getProgramFlag, type DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { undeliverableChannelMail } from '../channel/channelMail.ts';
import { flushChannelOutbox, reconcileChannelOutbox } from '../channel/channelOutbox.ts';
import {
  getEmailChannel,
  isStillOn,
  requireEmailChannel,
  updateEmailChannel,
  type EmailChannel,
} from '../channel/channels.ts';
import { channelPurpose } from '../channel/purposes.ts';
import { isLiveConnection } from '../channel/status.ts';
import { gmailTransport, type GmailTransport } from '../gmail/transports.ts';
import { syncInbound } from './othersMail.ts';
import { syncOwnMail } from './ownMail.ts';

const log = createLogger('email-channel');

const EMAIL_CHANNEL_POLL_MS = 60_000;
const WAKE_DELAY_MS = 1000;
const CONNECTING_RETRY_MS = 5000;
const CONNECTING_MAX_TRIES = 12;
const CONNECTING = 'Connecting to Gmail. Email is read as soon as the connection is up.';

let poll: NodeJS.Timeout | undefined;
/** One pass at a time for each channel, so a call that hangs holds up no other room. */
const running = new Set<string>();
const connectingTries = new Map<string, number>();
const wakes = new Map<string, NodeJS.Timeout>();

/** Answers what stops it. */
export function startEmailChannelWorker(): () => void {
  if (!poll) {
    poll = setInterval(() => void runEmailChannelCycle(), EMAIL_CHANNEL_POLL_MS).unref();
    eventBus.on('program.room.work_changed', onRoomWorkChanged);
    eventBus.on('run.completed', onRunEnded);
    eventBus.on('run.failed', onRunEnded);
    void runEmailChannelCycle();
  }
  return stopEmailChannelWorker;
}

/** A pass that is under way ends by itself. */
function stopEmailChannelWorker(): void {
  clearInterval(poll);
  poll = undefined;
  eventBus.off('program.room.work_changed', onRoomWorkChanged);
  eventBus.off('run.completed', onRunEnded);
  eventBus.off('run.failed', onRunEnded);
  for (const timer of wakes.values()) clearTimeout(timer);
  wakes.clear();
  connectingTries.clear();
}

const enabledChannels = () =>
  getDb().select().from(emailChannels).where(eq(emailChannels.enabled, true)).all();
const isBackingOff = ({ retryAfter }: EmailChannel) => retryAfter !== null && retryAfter > timestamp();

/** One pass of every channel that is due, or of one channel whatever its back-off. Never fails. */
export async function runEmailChannelCycle(channelId?: string, transport = gmailTransport): Promise<void> {
  const warn = (err: unknown) => log.warn({ err }, 'The email channels could not be run');
  try {
    const due = enabledChannels()
      .filter((channel) => (channelId ? channel.id === channelId : !isBackingOff(channel)))
      .filter(
        ({ id, workspaceId }) =>
          !running.has(id) && getProgramFlag(workspaceId, 'programs.expenseEmailIntake'),
      );
    await Promise.all(due.map((channel) => runChannel(channel, transport).catch(warn)));
  } catch (err) {
    warn(err);
  }
}

async function runChannel(channel: EmailChannel, transport: GmailTransport): Promise<void> {
  const startedUnder = poll;
  running.add(channel.id);
  try {
    if (!(await waitingForConnection(channel, transport))) await runPass(channel, transport);
  } catch (err) {
    log.warn({ err, channelId: channel.id }, 'An email channel failed');
    // Shutting down is no failure, and whoever switched the channel has said why.
    if (poll !== startedUnder || !isStillOn(channel)) return;
    const minutes = Math.min(5 * 2 ** channel.failures, 60);
    updateEmailChannel(channel.id, {
      failures: channel.failures + 1,
      error: (err instanceof Error && err.message) || 'Email intake needs attention',
      retryAfter: timestamp(Date.now() + minutes * 60_000),
    });
  } finally {
    running.delete(channel.id);
  }
}

/** In this order a reply finds the mail that it answers, and is itself answered in the same pass. */
async function runPass(channel: EmailChannel, transport: GmailTransport): Promise<void> {
  const { id } = channel;
  await reconcileChannelOutbox(id, transport);
  await syncEmailChannel(channel, transport);
  if (!isStillOn(channel)) return;
  // Whatever stands there afterwards is the handler's, and stays until its next pass.
  if (channel.error !== null) updateEmailChannel(id, { error: null });
  await channelPurpose(channel.purpose)?.handle(id);
  await flushChannelOutbox(id, transport);
  if (!isStillOn(channel)) return;

  const stuck = undeliverableChannelMail(id);
  const count = stuck === 1 ? 'An email' : `${stuck} emails`;
  const troubles = [
    requireEmailChannel(id).error,
    stuck > 0 && `${count} could not be sent after several tries. Check the Gmail connection.`,
  ];
  updateEmailChannel(id, {
    failures: 0,
    retryAfter: null,
    error: troubles.filter(Boolean).join(' ') || null,
  });
}

async function syncEmailChannel(channel: EmailChannel, transport: GmailTransport): Promise<void> {
  if (isStillOn(channel)) await syncOwnMail(channel, transport);
  if (isStillOn(channel) && getProgramFlag(channel.workspaceId, 'programs.expenseEmailSenders')) {
    await syncInbound(channel, transport);
  }
}

/** After a start a connection counts as connected some time before its tools answer. */
async function waitingForConnection({ id, connectionId }: EmailChannel, transport: GmailTransport) {
  if (await transport.ready(connectionId)) {
    connectingTries.delete(id);
    return false;
  }
  const tries = (connectingTries.get(id) ?? 0) + 1;
  if (!isLiveConnection(connectionId) || tries > CONNECTING_MAX_TRIES) return false;
  connectingTries.set(id, tries);
  updateEmailChannel(id, { error: CONNECTING });
  wakeEmailChannel(id, CONNECTING_RETRY_MS, transport);
  return true;
}

/** Runs the channel soon. A pass that is under way may have missed the cause, so another follows it. */
export function wakeEmailChannel(
  channelId: string,
  delayMs = WAKE_DELAY_MS,
  transport = gmailTransport,
): void {
  if (!poll || wakes.has(channelId)) return;
  const timer = setTimeout(() => {
    wakes.delete(channelId);
    if (running.has(channelId)) wakeEmailChannel(channelId, delayMs, transport);
    else void runEmailChannelCycle(channelId, transport);
  }, delayMs);
  wakes.set(channelId, timer.unref());
}

const channelCard = (channelId: string, cardId: string): boolean =>
  getDb()
    .select({ id: emailChannelMessages.id })
    .from(emailChannelMessages)
    .where(and(eq(emailChannelMessages.channelId, channelId), eq(emailChannelMessages.resultId, cardId)))
    .get() !== undefined;

function wakeForCard(channel: EmailChannel | undefined, cardId: string): void {
  if (channel?.enabled && !isBackingOff(channel) && channelCard(channel.id, cardId))
    wakeEmailChannel(channel.id);
}

function onRoomWorkChanged({
  workspaceId,
  programId,
  itemId,
}: DomainEvent<'program.room.work_changed'>): void {
  wakeForCard(getEmailChannel(workspaceId, programId), itemId);
}

function onRunEnded({ runId }: { runId: string }): void {
  const run = getDb()
    .select({ workspaceId: workflowRuns.workspaceId, roomItemId: workflowRuns.roomItemId })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  if (!run?.roomItemId) return;
  for (const channel of enabledChannels()) {
    if (channel.workspaceId === run.workspaceId) wakeForCard(channel, run.roomItemId);
  }
}
