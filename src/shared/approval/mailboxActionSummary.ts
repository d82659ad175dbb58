/*
 * Words the approval card for four Gmail calls that change messages without deleting them. The
 * tool's bare name picks an entry of fixed texts, the message ids are gathered from the arguments,
 * and only the title depends on how many there are.
 */
import { textOf } from '../isRecord.ts';
import { bareToolName } from '../toolNames.ts';

export interface MailboxActionSummary {
  title: string;
  detail: string;
  confirmLabel: string;
  messageIds: string[];
}

interface MailboxAction {
  /**
   * Receives the counted phrase, such as "1 email" or "3 emails", not a bare number.
   */
  title: (emails: string) => string;
  detail: string;
  confirmLabel: string;
}

const ACTIONS: Readonly<Record<string, MailboxAction>> = {
  gmail_mark_read: {
    title: (emails) => `Mark ${emails} as read`,
    detail:
      'Clears the unread marker in Gmail so a later pass does not process them again. Nothing is archived, moved, or deleted.',
    confirmLabel: 'Mark as Read',
  },
  gmail_mark_unread: {
    title: (emails) => `Mark ${emails} as unread`,
    detail: 'Shows them as new in Gmail. Nothing is moved or deleted.',
    confirmLabel: 'Mark as unread',
  },
  gmail_archive: {
    title: (emails) => `Archive ${emails}`,
    detail: 'Takes them out of the inbox. They stay in Gmail under All Mail, and nothing is deleted.',
    confirmLabel: 'Archive',
  },
  gmail_unarchive: {
    title: (emails) => `Put ${emails} back into the inbox`,
    detail: 'Shows them in the inbox again. Nothing else changes.',
    confirmLabel: 'Put back',
  },
};

/** What a change to the owner's mailbox does; undefined for a call that changes none. */
export function buildMailboxActionSummary(
  toolName: string,
  args: Record<string, unknown>,
): MailboxActionSummary | undefined {
  const name = bareToolName(toolName);
  const action = Object.hasOwn(ACTIONS, name) ? ACTIONS[name] : undefined;
  // A single id is treated as a list of one. Entries that yield no text vanish through the empty
  // list, so the count covers just the ids handed back; repeated ids are counted each time.
  const messageIds = (Array.isArray(args.messageIds) ? args.messageIds : [args.messageIds]).flatMap(
    (id) => textOf(id) ?? [],
  );
  const count = messageIds.length;
  // Without a usable id there is nothing to name in the title, so even a known tool gets no
  // summary.
  if (!action || count === 0) return undefined;
  const { detail, confirmLabel } = action;
  return {
    title: action.title(`${count} ${count === 1 ? 'email' : 'emails'}`),
    detail,
    confirmLabel,
    messageIds,
  };
}
