/** The owner's actions on their way to Gmail. The caller records a receipt before and settles it after. */
import { mcpBridge } from '#main/connections/index.ts';
import { callGmailText } from '#main/email/index.ts';
import { callGmailTool } from '#main/rooms/cards/index.ts';
import type { UnsubscribeDone } from '#shared/inbox/index.ts';

export const INBOX_WRITE_TOOLS = {
  mark_read: 'gmail_mark_read',
  mark_unread: 'gmail_mark_unread',
  archive: 'gmail_archive',
  unarchive: 'gmail_unarchive',
  unsubscribe: 'gmail_unsubscribe',
} as const;
export type InboxWriteAction = keyof typeof INBOX_WRITE_TOOLS;

/** An unsubscribe that did not work, in the tool's own words. */
export class InboxWriteRefused extends Error {
  override readonly name = 'InboxWriteRefused';
}

function readUnsubscribeDone(text: string): UnsubscribeDone {
  const to = /^(?:Unsubscribed by|By) e-mail to (.+)\.$/.exec(text)?.[1];
  return to ? { method: 'mailto', to } : { method: 'one_click', to: null };
}

export const gmailInboxWriter = {
  /** Whether the connection offers the tool, and the owner has not switched it off. */
  canWrite(connectionId: string, action: InboxWriteAction): boolean {
    const tool = INBOX_WRITE_TOOLS[action];
    return (
      mcpBridge.getToolsForConnection(connectionId).some(({ name }) => name === tool) &&
      !mcpBridge.isToolExcluded(connectionId, tool)
    );
  },

  /** How an unsubscribe would go, for the owner to agree to. Changes nothing. */
  async previewUnsubscribe(connectionId: string, messageId: string): Promise<UnsubscribeDone> {
    const call = { messageId, preview: true };
    const { isError, text } = await callGmailText(connectionId, INBOX_WRITE_TOOLS.unsubscribe, call);
    if (isError) throw new InboxWriteRefused(text.trim() || 'Gmail could not complete this request');
    return readUnsubscribeDone(text.trim());
  },

  /** An unsubscribe goes by the first message alone. */
  async write(
    connectionId: string,
    action: InboxWriteAction,
    messageIds: readonly string[],
  ): Promise<{ unsubscribe?: UnsubscribeDone }> {
    if (messageIds.length === 0) return {};
    const tool = INBOX_WRITE_TOOLS[action];
    if (action !== 'unsubscribe') {
      await callGmailTool(connectionId, tool, { messageIds });
      return {};
    }
    const { isError, text } = await callGmailText(connectionId, tool, { messageId: messageIds[0] });
    if (isError) throw new InboxWriteRefused(text.trim() || 'Gmail could not complete this request');
    return { unsubscribe: readUnsubscribeDone(text.trim()) };
  },
};
