import { z } from 'zod';
import type { AgentRuntimeSnapshot, ProgramRoomRequest } from './roomRequest.ts';

/** All that a background run answers when it has found nothing new. */
export const ROOM_BACKGROUND_QUIET = 'Nothing new since the last check.';

export const roomConversationSourceSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('chat_message'), messageId: z.string() }),
  z.object({ kind: z.literal('room_request'), requestId: z.string(), runId: z.string() }),
  z.object({
    kind: z.literal('room_run_output'),
    requestId: z.string(),
    runId: z.string(),
    stepId: z.string().optional(),
  }),
]);
export type RoomConversationSource = z.infer<typeof roomConversationSourceSchema>;

/** Names an entry for good: what is remembered of it carries this key. */
export function roomConversationSourceKey(roomId: string, source: RoomConversationSource): string {
  const ids = source.kind === 'chat_message' ? [source.messageId] : [source.requestId, source.runId];
  if (source.kind === 'room_run_output') ids.push(source.stepId ?? '');
  return ['room-source-v1', roomId, source.kind, ...ids].map(encodeURIComponent).join(':');
}

export interface RoomConversationEntry {
  id: string;
  /** "work" is a whole request that nobody typed: a job, a background check. */
  kind: 'message' | 'work';
  role: 'user' | 'assistant' | 'system';
  source: RoomConversationSource;
  at: string;
  content: string;
  execution: AgentRuntimeSnapshot | null;
  attribution: 'accepted_actor' | 'legacy_unknown';
  persistedOutput: boolean;
  model: string | null;
  /** The whole text is the source's. */
  truncated: boolean;
  request?: ProgramRoomRequest;
}

export interface RoomConversationPage {
  /** The oldest comes first. */
  entries: RoomConversationEntry[];
  /** Leads to the entries before these. */
  nextCursor: string | null;
}

/** A reply in a room, as the owner's feedback names it. */
export const roomReplySchema = z.object({
  workspaceId: z.string(),
  programId: z.string(),
  source: roomConversationSourceSchema,
});
