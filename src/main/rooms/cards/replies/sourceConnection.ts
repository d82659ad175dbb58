/*
 * Finds the connection a room reads from and writes to, calls Gmail tools on it, and lets the
 * room's program have a say before a write. Both selectors share one lookup and throw the same
 * kind of error when nothing usable is found, so a caller that gets an id back can go on without
 * checking for null. Failures of a tool call are thrown, whereas failures in the program's own
 * record of a write are only logged.
 */
import { eq } from 'drizzle-orm';
import { getIntegrationId, mcpBridge, resultText } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { DEFAULT_EMAIL_SOURCE_KEY } from '#shared/rooms/index.ts';
import {
  programModule,
  type SourceWriteGuard,
  type SourceWriteRequest,
} from '../../definitions/programModules.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { resolveProgramSourceBinding } from '../../setup/sources.ts';
import { readStoredRoom } from '../../workspace/readStoredRoom.ts';

const log = createLogger('room-cards');

type ToolInput = Record<string, unknown>;

/**
 * Gives undefined when no connection has this id.
 */
export const connectionRow = (id: string) =>
  getDb().select().from(connections).where(eq(connections.id, id)).get();

/** The connection of the room's source, when it is up and has not had the tool switched off. */
function usableSource(workspaceId: string, programId: string, tool: string | undefined) {
  const { definition } = readStoredRoom(workspaceId, programId);
  // The program's own source key goes first; a program without one uses the default email key.
  const sourceKey =
    localProgramDefinition(workspaceId, programId)?.workContract?.sourceKey ?? DEFAULT_EMAIL_SOURCE_KEY;
  // An explicit binding wins over the connection stored for the first run, which serves only while
  // the binding gives no connection.
  const id =
    resolveProgramSourceBinding(workspaceId, programId, sourceKey)?.connectionId ??
    definition.firstRun?.connectionId;
  const row = id ? connectionRow(id) : undefined;
  if (!row || row.revoked || row.status !== 'connected') return undefined;
  // Without a tool name the list of disabled tools is not consulted, so the connection counts as
  // usable even if some tools are off.
  return tool && row.disabledTools?.includes(tool) ? undefined : row;
}

/** The id of the room's source connection, of whatever service. */
export function selectedSourceConnection(workspaceId: string, programId: string, tool?: string): string {
  const row = usableSource(workspaceId, programId, tool);
  // A dry-run connection is refused only when a tool is named. A caller that just wants to know
  // the source still gets its id.
  if (row && !(tool && row.dryRun)) return row.id;
  throw new ServiceError(
    'PRECONDITION_FAILED',
    'Select a connected account in this room’s Sources and enable the required tool.',
  );
}

export function selectedGmailConnection(workspaceId: string, programId: string, tool: string): string {
  const row = usableSource(workspaceId, programId, tool);
  if (row && getIntegrationId(row.config) === 'google-workspace') {
    // On a dry-run connection only the reply tool is refused; other Gmail tools still get the id.
    // The literal must stay equal to REPLY_TOOL in sendReply.ts.
    if (!row.dryRun || tool !== 'gmail_reply_checked') return row.id;
  }
  throw new ServiceError(
    'PRECONDITION_FAILED',
    'Select a connected Gmail account in this room’s Sources and enable the required tool.',
  );
}

export async function callGmailTool(connectionId: string, tool: string, args: ToolInput): Promise<string> {
  const { content, isError } = await mcpBridge.callToolDetailed(connectionId, tool, args);
  const text = resultText(content);
  // A tool can fail by its answer and not by an exception, so the flag is turned into a throw
  // here. Gmail's own text travels as the cause, and the message stays general.
  if (isError)
    throw new ServiceError('PRECONDITION_FAILED', 'Gmail could not complete this request', { cause: text });
  return text;
}

/**
 * Throws on text that is not JSON as well as on a tool error; askGmailToSend relies on its catch
 * for both.
 */
export const callGmailJson = async (connectionId: string, tool: string, args: ToolInput): Promise<unknown> =>
  JSON.parse(await callGmailTool(connectionId, tool, args));

/** Offers a Gmail write to the room's program, which may refuse it or want to hear how it ended. */
export function beforeSourceWrite(
  workspaceId: string,
  programId: string,
  cardId: string,
  action: SourceWriteRequest['action'],
  messageId: string,
): { refuse: string | undefined; settle: NonNullable<SourceWriteGuard['settle']> } {
  const write = { workspaceId, cardId, action, messageIds: [messageId] };
  // A program without a module or without this hook gives no guard: refuse is then undefined, the
  // write goes ahead, and settle does nothing.
  const guard = programModule(workspaceId, programId)?.beforeSourceWrite?.(write);
  return {
    refuse: guard?.refuse,
    // May be called at any point of a delivery, because an exception thrown by the program's hook
    // ends here. If it got out after the mail had left, the card would stay at sending without its
    // outcome.
    settle(outcome, detail) {
      try {
        guard?.settle?.(outcome, detail);
      } catch (err) {
        log.warn(
          { err, cardId, action, outcome },
          'The room pipeline could not record how a Gmail write ended',
        );
      }
    },
  };
}
