/** What Gmail and the mail itself allow. The view offers by these rules, and the actions refuse by them. */
import { connectionRow } from '#main/rooms/cards/index.ts';
import { getProgramSourceBinding } from '#main/rooms/setup/index.ts';
import { localProgramDefinition } from '#main/rooms/definitions/index.ts';
import type { InboxConnection } from '#shared/inbox/index.ts';
import { holdsScope } from '#shared/integrationTemplate.ts';
import { DEFAULT_EMAIL_SOURCE_KEY, INBOX_PROGRAM_ID, type RoomResult } from '#shared/rooms/index.ts';
import type { InboxMailbox, InboxRow } from '../ledger/rows.ts';
import { gmailInboxWriter } from '../sync/writer.ts';
import { inboxActionAvailability } from '../triage/ownerActions.ts';

export const NOT_CONNECTED: InboxConnection = { connected: false, canModify: false, canSend: false };

/** The connection that the room reads, once its access is verified. */
export function verifiedConnectionId(workspaceId: string): string | undefined {
  const contract = localProgramDefinition(workspaceId, INBOX_PROGRAM_ID)?.workContract;
  const binding = getProgramSourceBinding(
    workspaceId,
    INBOX_PROGRAM_ID,
    contract?.sourceKey ?? DEFAULT_EMAIL_SOURCE_KEY,
  );
  return binding?.verifiedAt ? binding.connectionId : undefined;
}

export function inboxConnection({ connectionId }: Pick<InboxMailbox, 'connectionId'>): InboxConnection {
  const row = connectionRow(connectionId);
  if (row?.status !== 'connected' || row.revoked) return NOT_CONNECTED;
  // A connection on trial changes nothing outside.
  const holds = (scope: string) => !row.dryRun && holdsScope(row.oauthScopes, scope);
  return {
    connected: true,
    canModify: holds('gmail.modify') && gmailInboxWriter.canWrite(connectionId, 'mark_read'),
    canSend: holds('gmail.modify') || holds('gmail.send'),
  };
}

type Answerable = Parameters<typeof inboxActionAvailability>[0] & Pick<InboxRow, 'claimLabel' | 'factsJson'>;

export const inboxCanReply = (row: Answerable, connection: InboxConnection): boolean =>
  inboxActionAvailability(row, connection).reply && !row.claimLabel && row.factsJson?.noteToSelf !== true;

/** Whether the card holds a text, or questions, in answer to this message. If it is for an older one, Reply renews it. */
export const inboxReplyReady = (
  { workType, gmail, draft, missing }: RoomResult,
  messageId: string,
): boolean =>
  workType === 'draft' && gmail?.messageId === messageId && (draft.trim() !== '' || missing.length > 0);
