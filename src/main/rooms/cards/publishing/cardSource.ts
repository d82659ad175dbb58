/*
 * Works out which item a publication is about and under which key its card is filed. A Gmail
 * message is read through the program's selected connection, while quoted text is taken as given
 * unless the run is already about a card with that reference, whose stored source then stands. The
 * resolved item can be compared with the card held so far, so that a partial quotation does not
 * replace a fuller one. The rest derives a card's actions from the connection's scopes and tools,
 * and tests whether a quotation appears in what the turn has seen.
 */
import { createHash } from 'node:crypto';
import { and, asc, eq, isNotNull } from 'drizzle-orm';
import { mcpBridge } from '#main/connections/index.ts';
import { emailChannelMessages, getDb } from '#main/db/index.ts';
import { getEmailChannel } from '#main/email/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import { gmailSnapshotSchema, type GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { holdsScope } from '#shared/integrationTemplate.ts';
import { isRecord } from '#shared/isRecord.ts';
import { oneLine } from '#shared/oneLine.ts';
import {
  MAX_CARD_SOURCE_LABEL,
  roomInputsOf,
  type CardSource,
  type ProgramWorkAction,
  type RoomResult,
  type RoomWorkType,
} from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { getProgramSourceBinding } from '../../setup/sources.ts';
import { canonicalRoomResultBinding } from '../answers/binding.ts';
import { callGmailJson, connectionRow, selectedGmailConnection } from '../replies/sourceConnection.ts';
import { findRoomRecord, type RoomRecord } from '../store/records.ts';
import type { Publication } from './publication.ts';

const READ_TOOL = 'gmail_read_thread';
const DEFAULT_CARD_SOURCE_KEY = 'primary-source';

/** The item that a publication is about, as the application knows it. */
export interface ResolvedSource {
  source: CardSource;
  sourceItemId: string;
  /**
   * For quoted text a hash of the excerpt after oneLine, for Gmail the content version or, without
   * one, the plain version.
   */
  sourceRevision: string | undefined;
  dedupKey: string;
  gmail?: GmailSnapshot;
  connectionId?: string;
  /** The card that the run is about, when the publication is for it: whatever key that has. */
  boundCardId?: string;
}

type Call = Pick<ToolExecutionContext, 'workspaceId' | 'task'>;

/** A sub-agent works for the run that started it. */
export const leadRunId = ({ task }: Call): string | undefined => task.parentRunId ?? task.runId;

/**
 * The binding recorded for the lead run wins over the card id in the run's inputs. Undefined when
 * neither names a card or the program has no such record.
 */
export function boundCard(context: Call, programId: string): RoomRecord | undefined {
  const { workspaceId, task } = context;
  const runId = leadRunId(context);
  const id =
    (runId && canonicalRoomResultBinding(workspaceId, runId)?.id) ??
    roomInputsOf({ inputs: task.runInputs ?? {} }).roomResultUpdate?.id;
  return id ? findRoomRecord(workspaceId, programId, id) : undefined;
}

/**
 * With an empty item id this gives the bare prefix, which is how an item id is cut back out of a
 * stored key.
 */
const providedKey = (programId: string, sourceItemId: string) =>
  `${programId}:provided:provided:${sourceItemId}`;

export function gmailCardDedupKey(
  workspaceId: string,
  programId: string,
  connectionId: string | undefined,
  sourceItemId: string,
): string {
  const sourceKey =
    localProgramDefinition(workspaceId, programId)?.workContract?.sourceKey ?? DEFAULT_CARD_SOURCE_KEY;
  // A source binding comes before the connection, so with one in place the key does not depend on
  // which connection read the mail.
  const owner = getProgramSourceBinding(workspaceId, programId, sourceKey)?.id ?? connectionId ?? 'gmail';
  return [programId, owner, 'gmail', sourceItemId].join(':');
}

/** A run about a card cannot make its source new by quoting it differently. */
export function boundProvidedSource(
  context: Call,
  programId: string,
  reference: string,
): ResolvedSource | undefined {
  const record = boundCard(context, programId);
  if (!record) return undefined;
  const { row, result } = record;
  const { source, sourceRevision } = result;
  if (source.kind !== 'provided' || source.reference !== reference) return undefined;
  const prefix = providedKey(programId, '');
  // Only the prefix is cut, so colons in the item id survive:
  // "bills:provided:provided:shipment:17" gives "shipment:17" for the program "bills". A card
  // filed under another kind of key falls back to its own item id, then to the reference.
  const sourceItemId = row.dedupKey?.startsWith(prefix)
    ? row.dedupKey.slice(prefix.length)
    : (result.sourceItemId ?? reference);
  // The card's existing key is kept whatever its form, so the publication stays with that card.
  const dedupKey = row.dedupKey ?? providedKey(programId, sourceItemId);
  return { source, sourceItemId, sourceRevision, dedupKey, boundCardId: row.id };
}

const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map(oneLine)
    .filter((line) => line !== '');

/** Who quotes only some lines of what the card holds has read nothing new, and must not shorten it. */
export function wholeSource(item: ResolvedSource, prior: RoomResult | undefined): ResolvedSource {
  const { source } = item;
  const held = prior?.source;
  if (source.kind !== 'provided' || held?.kind !== 'provided' || source.reference !== held.reference)
    return item;
  const quoted = linesOf(source.excerpt);
  // Order and repetition do not count. If the card holds lines A, B and C, quoting C and A is a
  // part, but A and D is not. The length check is needed because an empty set is a subset of every
  // set.
  const isPart = quoted.length > 0 && new Set(quoted).isSubsetOf(new Set(linesOf(held.excerpt)));
  // The revision must go back together with the source, or the shorter excerpt's hash would make
  // unchanged content look new.
  return isPart ? { ...item, source: held, sourceRevision: prior?.sourceRevision } : item;
}

export async function resolveSource(
  context: Call,
  programId: string,
  { source, ...publication }: Publication,
): Promise<ResolvedSource> {
  if (source.kind === 'gmail') return readGmailSource(context, programId, source.messageId);
  const { reference, excerpt, label = publication.title.slice(0, MAX_CARD_SOURCE_LABEL) } = source;
  const sourceItemId = publication.sourceItemId ?? reference;
  return (
    boundProvidedSource(context, programId, reference) ?? {
      source: { kind: 'provided', reference, label, excerpt },
      sourceItemId,
      sourceRevision: createHash('sha256').update(oneLine(excerpt)).digest('hex'),
      dedupKey: providedKey(programId, sourceItemId),
    }
  );
}

/** Who a reply goes to, and in which thread, is read from Gmail and never taken from the model. */
async function readGmailSource(context: Call, programId: string, messageId: string): Promise<ResolvedSource> {
  const { workspaceId } = context;
  const connectionId = selectedGmailConnection(workspaceId, programId, READ_TOOL);
  // The failure is reworded so that the model learns that nothing was saved and which id to give;
  // the original error stays as the cause.
  const answer = await callGmailJson(connectionId, READ_TOOL, { messageId }).catch((cause: unknown) => {
    throw new Error(
      `Not saved: Gmail could not read the message "${messageId}". Give the id of a message exactly as a Gmail tool returned it.`,
      { cause },
    );
  });
  const gmail = gmailSnapshotSchema.parse(answer);
  const bound = boundCard(context, programId);
  // A run about one card may publish another thread, so the bound card counts only when it is a
  // Gmail card of this same thread.
  const isForBoundCard =
    bound?.result.gmail?.threadId === gmail.threadId && bound.result.source.kind === 'gmail';
  return {
    source: { kind: 'gmail', messageId },
    // One card for a thread, or each of its messages could be answered by a card of its own.
    sourceItemId: gmail.threadId,
    sourceRevision: gmail.contentVersion ?? gmail.version,
    dedupKey: gmailCardDedupKey(workspaceId, programId, connectionId, gmail.threadId),
    gmail,
    connectionId,
    ...(isForBoundCard && { boundCardId: bound.row.id }),
  };
}

/** The card that the room's e-mail intake has made of a thread. */
export function emailIntakeCardForThread(
  workspaceId: string,
  programId: string,
  threadId: string,
): string | undefined {
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel) return undefined;
  // Of several intake messages in the thread that led to a card, the earliest received decides.
  const id = getDb()
    .select({ id: emailChannelMessages.resultId })
    .from(emailChannelMessages)
    .where(
      and(
        eq(emailChannelMessages.channelId, channel.id),
        eq(emailChannelMessages.threadId, threadId),
        eq(emailChannelMessages.kind, 'intake'),
        isNotNull(emailChannelMessages.resultId),
      ),
    )
    .orderBy(asc(emailChannelMessages.receivedAt))
    .get()?.id;
  // The stored id alone is not enough: the card must still be found in this program and rest on
  // quoted text rather than on a Gmail message.
  return id && findRoomRecord(workspaceId, programId, id)?.result.source.kind === 'provided' ? id : undefined;
}

export function roomCardActions(
  connectionId: string | undefined,
  workType: RoomWorkType,
  gmail: GmailSnapshot | undefined,
): ProgramWorkAction[] {
  // These four need no mailbox. The Gmail actions are added only when there is a snapshot and its
  // connection still has a row.
  const actions: ProgramWorkAction[] = ['review_output', 'provide_input', 'defer', 'save_knowledge'];
  const row = gmail && connectionId ? connectionRow(connectionId) : undefined;
  if (!row) return actions;
  const offered = mcpBridge.getToolsForConnection(row.id);
  // A tool must be both offered by the connection at this moment and not switched off in its row.
  const isUsable = (tool: string) =>
    !row.disabledTools?.includes(tool) && offered.some(({ name }) => name === tool);

  const mayModify = holdsScope(row.oauthScopes, 'gmail.modify');
  // The modify scope also covers sending, but not the reverse: with the send scope alone, a draft
  // can offer the reply but not marking as read.
  const maySend = mayModify || holdsScope(row.oauthScopes, 'gmail.send');
  if (workType === 'draft' && maySend && gmail?.recipient && isUsable('gmail_reply_checked'))
    actions.push('send_source_reply');
  if (mayModify && isUsable('gmail_mark_read')) actions.push('mark_source_read');
  return actions;
}

/** The texts under which a tool's result counts as seen. */
export function observedSourceText(value: unknown): string[] {
  // Remembers the objects already walked, so a value that contains itself does not recurse
  // forever.
  const visited = new Set<unknown>();
  const textsIn = (part: unknown): string[] => {
    if (typeof part === 'string') return [part];
    if (!(Array.isArray(part) || isRecord(part)) || visited.has(part)) return [];
    visited.add(part);
    return Object.values(part).flatMap(textsIn);
  };
  const texts = textsIn(value);
  try {
    // The serialized forms let a quotation match that spans keys and punctuation, whether the JSON
    // was shown compact or indented. Stringifying undefined yields undefined, which is filtered
    // out.
    const forms = new Set([JSON.stringify(value), JSON.stringify(value, null, 2)]);
    return [...texts, ...[...forms].filter((form) => form !== undefined)];
  } catch {
    // A value that cannot be serialized, such as a cyclic one, still counts through the strings
    // found inside it.
    return texts;
  }
}

/** Whether a quotation stands in what the turn was told, or in what one of its tools answered. */
export function wasObserved(
  { task, trace }: Pick<ToolExecutionContext, 'task' | 'trace'>,
  excerpt: string,
): boolean {
  // The output of a failed tool call is no evidence for a quotation.
  const results = trace.flatMap((event) =>
    event.type === 'tool_result' && event.outcome === 'ok' ? [event.output] : [],
  );
  // Both sides go through the same oneLine and lower-casing, so differences in letter case do not
  // hide a match.
  const sought = oneLine(excerpt).toLowerCase();
  return [task.userMessage, ...results, ...(task.conversationHistory ?? [])].some((value) =>
    observedSourceText(value).some((text) => oneLine(text).toLowerCase().includes(sought)),
  );
}
