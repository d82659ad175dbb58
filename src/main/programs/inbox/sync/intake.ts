/** Reads the headers of messages and stores them, for history and listings alike. */
import { and, eq } from 'drizzle-orm';
import { emailChannels, getDb, timestamp } from '#main/db/index.ts';
import { getProgramDefinition } from '#main/rooms/definitions/index.ts';
import {
  INBOX_MAX_ATTEMPTS,
  INBOX_METADATA_PARALLEL,
  INBOX_UNREADABLE_RETRIES_PER_RUN,
  inboxTabOfLabels,
  type InboxArrivalReason,
} from '#shared/inbox/index.ts';
import {
  dueUnreadableRows,
  recoverUnreadableRow,
  rescheduleUnreadableRow,
  storeRow,
  storeUnreadableRow,
} from '../ledger/arrivals.ts';
import { addressesIn, rowWorthy, type MessageMetadata, type MessageRef } from '../ledger/messageRules.ts';
import { inChunks } from '../ledger/rows.ts';
import { write, type SyncContext } from './context.ts';
import { failureText, isSignInError } from './transport.ts';

/** So many are read for each transaction, so that a long listing is kept as it goes. */
export const MESSAGES_PER_WRITE = 25;

/** Not one of several messages could be read: the fault lies with Gmail, not with them. */
export class PageUnreadable extends Error {
  override readonly name = 'PageUnreadable';
}

/** The keys are message ids. */
export interface Readings {
  /** Null for a message that Gmail no longer has. */
  metas: Map<string, MessageMetadata | null>;
  /** The text of the last failure. */
  failed: Map<string, string>;
}

/** Adds one try for each of the messages to the readings. */
async function tryReading(
  sync: SyncContext,
  ids: readonly string[],
  { metas, failed }: Readings,
): Promise<void> {
  for (const chunk of inChunks(ids, INBOX_METADATA_PARALLEL)) {
    sync.counts.metadataReads += chunk.length;
    const readOne = async (id: string) => {
      try {
        metas.set(id, await sync.transport.metadata(sync.mailbox.connectionId, id));
        failed.delete(id);
      } catch (error) {
        failed.set(id, failureText(error));
      }
    };
    await Promise.all(chunk.map(readOne));
    const signInProblem = chunk.map((id) => failed.get(id)).find((text) => text && isSignInError(text));
    if (signInProblem) throw new Error(signInProblem);
  }
}

async function read(sync: SyncContext, ids: readonly string[], tries: number): Promise<Readings> {
  const readings: Readings = { metas: new Map(), failed: new Map() };
  await tryReading(sync, [...new Set(ids)], readings);
  for (let tried = 1; tried < tries; tried++) await tryReading(sync, [...readings.failed.keys()], readings);
  if (readings.failed.size > 0 && !(await sync.transport.ready(sync.mailbox.connectionId))) {
    throw new Error('The Gmail connection went away during sync.');
  }
  return readings;
}

export async function readMetadata(sync: SyncContext, messageIds: readonly string[]): Promise<Readings> {
  const readings = await read(sync, messageIds, INBOX_MAX_ATTEMPTS);
  const { metas, failed } = readings;
  if (metas.size === 0 && failed.size > 1) throw new PageUnreadable(failed.values().next().value);
  return readings;
}

type ClaimLabels = ReadonlyMap<string, string>;

/** For each address at which a room takes mail, the label of what is written to it. */
export function aliasLabels(workspaceId: string): ClaimLabels {
  const channels = getDb()
    .select()
    .from(emailChannels)
    .where(and(eq(emailChannels.workspaceId, workspaceId), eq(emailChannels.enabled, true)))
    .all();
  return new Map(
    channels.map(({ intakeAddress, programId }) => [
      intakeAddress.toLowerCase(),
      `Handled in ${getProgramDefinition(programId)?.name ?? 'another room'}`,
    ]),
  );
}

export const claimLabelFor = (meta: MessageMetadata, labels: ClaimLabels): string | null =>
  addressesIn(meta, ['to', 'cc', 'delivered-to'])
    .map((address) => labels.get(address))
    .find(Boolean) ?? null;

/** Within a `write`: a row for each message that deserves one, a placeholder for each failed read. Answers how many. */
export function storeReadings(
  { mailbox, tabs, counts }: SyncContext,
  refs: readonly MessageRef[],
  { metas, failed }: Readings,
  { reason, at, wasListed = false }: { reason: InboxArrivalReason; at: string; wasListed?: boolean },
): number {
  const labels = aliasLabels(mailbox.workspaceId);
  const before = counts.stored + counts.unreadable;
  for (const ref of refs) {
    const meta = metas.get(ref.id);
    const error = failed.get(ref.id);
    if (error !== undefined) {
      if (storeUnreadableRow({ mailbox, ref, error, attempts: INBOX_MAX_ATTEMPTS, at })) counts.unreadable++;
    } else if (meta && rowWorthy(meta, mailbox.account)) {
      // Listed although its labels name another tab: so Gmail shows it in Primary.
      const isInPrimary =
        wasListed && tabs.includes('primary') && !tabs.includes(inboxTabOfLabels(meta.labels));
      const gmailTab = isInPrimary ? 'primary' : undefined;
      const claimLabel = claimLabelFor(meta, labels);
      if (storeRow({ mailbox, meta, reason, claimLabel, at, tabs, gmailTab })) counts.stored++;
    }
  }
  return counts.stored + counts.unreadable - before;
}

/** Gives each placeholder that is due one more read. */
export async function retryUnreadable(sync: SyncContext): Promise<void> {
  const { mailbox, tabs, counts } = sync;
  const due = dueUnreadableRows(mailbox.id, timestamp(), INBOX_UNREADABLE_RETRIES_PER_RUN);
  for (const rows of inChunks(due, INBOX_METADATA_PARALLEL)) {
    const { metas, failed } = await read(
      sync,
      rows.map(({ messageId }) => messageId),
      1,
    );
    const labels = aliasLabels(mailbox.workspaceId);
    write(sync, (at) => {
      for (const row of rows) {
        const meta = metas.get(row.messageId);
        if (meta === undefined) {
          rescheduleUnreadableRow(row, failed.get(row.messageId) ?? '', at);
          continue;
        }
        const claimLabel = meta && claimLabelFor(meta, labels);
        const outcome = recoverUnreadableRow({ mailbox, row, meta, claimLabel, at, tabs });
        if (outcome === 'recovered') counts.recoveredRows++;
        if (outcome === 'closed') counts.closed++;
      }
    });
  }
}
