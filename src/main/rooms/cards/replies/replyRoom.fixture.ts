import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import type { ToolDefinition, ToolExecutionContext, ToolInput } from '#main/tools/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { DEFAULT_EMAIL_SOURCE_KEY } from '#shared/rooms/index.ts';
import { GMAIL_CONNECTION } from '#tests/support/standIns/gmail/connectGmail.ts';
import type { addRoom } from '../../definitions/room.fixture.ts';
import { upsertProgramSourceBinding } from '../../setup/sources.ts';
import { editRoomRecord } from '../owner/cardOperations.ts';
import { publishRoomResultTool } from '../publishing/publishRoomResultTool.ts';
import { getRoomRecord } from '../store/records.ts';

/**
 * Without roomId, so a caller needs only the ids that these helpers use.
 */
type Room = Omit<ReturnType<typeof addRoom>, 'roomId'>;

/**
 * This is an update, not an insert: with no row under that id it changes nothing and raises no
 * error. The connection must therefore exist before a test changes it.
 */
export const changeGmailConnection = (change: Partial<typeof connections.$inferInsert>): void =>
  void getDb().update(connections).set(change).where(eq(connections.id, GMAIL_CONNECTION)).run();

/** Makes the connection of `useGmail()` the room's source, with the right to send and to mark read. */
export function bindGmail({ workspaceId, programId }: Room): void {
  // Replaces the stored scopes as a whole rather than adding to them.
  changeGmailConnection({ oauthScopes: ['https://www.googleapis.com/auth/gmail.modify'] });
  const account = { connectionId: GMAIL_CONNECTION, integrationId: 'google-workspace' };
  // Binds under the default email key, the one that usableSource falls back to when the program's
  // definition names no source key.
  upsertProgramSourceBinding({ workspaceId, programId, sourceKey: DEFAULT_EMAIL_SOURCE_KEY, ...account });
}

/** Calls a tool as the room's agent. */
export async function callAsAgent(
  { workspaceId, sessionId, agentId }: Room,
  tool: ToolDefinition,
  input: ToolInput,
  task: Partial<ToolExecutionContext['task']> = {},
  more: Partial<ToolExecutionContext> = {},
) {
  // Later spreads win: task can override the room's ids and set flags such as unattended, and more
  // can replace any part of the finished context, including the whole task.
  const context = { ...toolContext({ workspaceId, sessionId, agentId, ...task }), workspaceId, ...more };
  return (await tool.execute(input, context)) as { id: string; error?: string; [field: string]: unknown };
}

/**
 * The overrides come last, so passing a different draft or workType replaces the default, while
 * the source stays tied to messageId unless it is overridden too.
 */
export const replyTo = (messageId: string, more: ToolInput = {}): ToolInput => ({
  source: { kind: 'gmail', messageId },
  workType: 'draft',
  title: 'Dana asks about the chairs',
  finding: 'Dana wants to know when they come.',
  draft: 'They come on Tuesday.',
  ...more,
});

/** A reply that the room has published and the owner has reviewed. */
export async function addReviewedReply(room: Room, messageId: string) {
  const { workspaceId, programId } = room;
  const { id } = await callAsAgent(room, publishRoomResultTool, replyTo(messageId));
  const { result } = getRoomRecord(workspaceId, programId, id);
  // The edit is made against the revision just read, and the revision it returns is the one handed
  // on. requireSendableReply accepts only the card's current revision, so the one from before the
  // edit would not do.
  const { revision } = editRoomRecord(workspaceId, programId, id, result.revision, {
    ...result,
    reviewed: true,
  });
  return { id, revision };
}
