import { textOf } from '../isRecord.ts';
import { bareToolName } from '../toolNames.ts';

export interface MailboxActionSummary {
  title: string;
  detail: string;
  confirmLabel: string;
  messageIds: string[];
}

/** What a change to the owner's mailbox does; undefined for a call that changes none. */
export function buildMailboxActionSummary(
  toolName: string,
  args: Record<string, unknown>,
): MailboxActionSummary | undefined {
  if (bareToolName(toolName) !== 'gmail_mark_read') return undefined;
  const messageIds = (Array.isArray(args.messageIds) ? args.messageIds : [args.messageIds]).flatMap(
    (id) => textOf(id) ?? [],
  );
  const count = messageIds.length;
  if (count === 0) return undefined;
  return {
    title: `Mark ${count} ${count === 1 ? 'email' : 'emails'} as read`,
    detail:
      'Clears the unread marker in Gmail so a later pass does not process them again. Nothing is archived, moved, or deleted.',
    confirmLabel: 'Mark as Read',
    messageIds,
  };
}
