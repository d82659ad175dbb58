import { blockingClaim, claimOwnerName } from '#main/email/index.ts';
import type { InboxMailbox, InboxRow } from '../ledger/rows.ts';

/** Says who deals with a mail in place of the Inbox. Null when nobody does. */
export function claimLabel(
  { workspaceId, programId, account }: InboxMailbox,
  { messageId, threadId }: Pick<InboxRow, 'messageId' | 'threadId'>,
): string | null {
  const query = { programId, account, messageIds: [messageId], threadIds: [threadId] };
  const claim = blockingClaim(workspaceId, query);
  if (!claim) return null;
  if (claim.ownerKind === 'tavrin_outbound') return 'Sent by Tavrin';
  return `Handled in ${claimOwnerName(workspaceId, claim) || 'another room'}`;
}
