import { and, eq, sql } from 'drizzle-orm';
import { chatMessages, getDb } from '#main/db/index.ts';
import {
  claimsFromCapturedMemories,
  forgetRoomReply,
  knowledgeCore,
  memoriesFromRoomSource,
  quickCapture,
  recordCorrection,
} from '#main/knowledge/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { RoomConversationSource } from '#shared/rooms/index.ts';
import {
  resolveRoomConversationSource,
  type ResolvedConversationSource,
} from '../requests/conversationSource.ts';

/** The owner's feedback on a room's reply. What was asked and answered is read here, never taken from the window. */

export interface RoomReply {
  workspaceId: string;
  programId: string;
  source: RoomConversationSource;
}

function resolveMemorySource({ workspaceId, programId, source }: RoomReply, requireCompleted = true) {
  const resolved = resolveRoomConversationSource(workspaceId, programId, source);
  if (resolved.role !== 'assistant' || (requireCompleted && !resolved.completed)) {
    throw new ServiceError('PRECONDITION_FAILED', 'Choose a completed assistant reply for this action.');
  }
  return resolved;
}

/** The messages of the room's chat that carry the reply. */
function memoryMessageIds({ source, sessionId }: ResolvedConversationSource): string[] {
  if (source.kind === 'chat_message') return [source.messageId];
  if (source.kind === 'room_request') return [];
  const names = (field: string, value: string) => sql`${chatMessages.roomSource} ->> ${field} = ${value}`;
  return getDb()
    .select({ id: chatMessages.id })
    .from(chatMessages)
    .where(
      and(
        eq(chatMessages.sessionId, sessionId),
        eq(chatMessages.role, 'assistant'),
        names('requestId', source.requestId),
        names('runId', source.runId),
        names('correlationId', source.runId),
        source.stepId ? names('stepId', source.stepId) : undefined,
      ),
    )
    .all()
    .map(({ id }) => id);
}

/** Of the memories that the reply was given. Whoever uses them keeps only those of the workspace. */
function sourceMemoryIds({ trace }: ResolvedConversationSource): string[] {
  const ids = trace
    .flatMap(({ type, items }): unknown[] => (type === 'context_loaded' && Array.isArray(items) ? items : []))
    .flatMap((item) =>
      isRecord(item) && item.kind === 'memory' && typeof item.id === 'string' ? item.id : [],
    );
  return [...new Set(ids)].filter((id) => !/^(projection|entity):/.test(id));
}

/** A plain message is filed as in any chat; the output of a run under a key of its own. */
const filedAs = (workspaceId: string, { source, sessionId, sourceKey }: ResolvedConversationSource) => ({
  workspaceId,
  sessionId,
  ...(source.kind === 'chat_message'
    ? { assistantMessageId: source.messageId }
    : { sourceKey, runId: source.runId }),
});

const tracesOf = (workspaceId: string, resolved: ResolvedConversationSource) => ({
  workspaceId,
  sessionId: resolved.sessionId,
  sourceKey: resolved.sourceKey,
  messageIds: memoryMessageIds(resolved),
});

export const memoriesGivenToRoomReply = (reply: RoomReply): string[] =>
  sourceMemoryIds(resolveMemorySource(reply));

export function captureRoomReply(reply: RoomReply, title?: string) {
  const resolved = resolveMemorySource(reply);
  const exchange = { userMessage: resolved.input, assistantMessage: resolved.content, title };
  return quickCapture({ ...filedAs(reply.workspaceId, resolved), ...exchange });
}

export function correctRoomReply(reply: RoomReply, content: string) {
  const resolved = resolveMemorySource(reply);
  const contradictedMemoryIds = sourceMemoryIds(resolved);
  return recordCorrection({ ...filedAs(reply.workspaceId, resolved), content, contradictedMemoryIds });
}

/** Also a reply that was never finished may have left something behind. */
export const forgetRoomSource = (reply: RoomReply): { forgotten: number } =>
  forgetRoomReply(tracesOf(reply.workspaceId, resolveMemorySource(reply, false)));

/** The claims that came from the reply, or from what the owner saved of it. */
export function claimsFromRoomSource(reply: RoomReply): string[] {
  const { workspaceId } = reply;
  const traces = tracesOf(workspaceId, resolveMemorySource(reply));
  const savedIds = memoriesFromRoomSource(traces).map(({ id }) => id);
  return [
    ...new Set([
      ...traces.messageIds.flatMap((id) => knowledgeCore.listClaimsFromMessage(workspaceId, id)),
      ...claimsFromCapturedMemories(workspaceId, savedIds),
    ]),
  ];
}
