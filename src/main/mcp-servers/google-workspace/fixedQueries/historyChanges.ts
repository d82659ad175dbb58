/*
 * Condenses Gmail's history records into the messages whose labels changed and the messages that
 * were deleted. Records are walked in the order given, and a later label change replaces an
 * earlier one of the same message. The two lists are independent, so a message relabelled and then
 * deleted stands in both.
 */
import type { gmail_v1 } from '@googleapis/gmail';
import type { GmailMessage } from '../gmail/messages.ts';

export interface HistoryReference {
  id: string;
  threadId: string;
  labels: string[];
}

export type HistoryRecord = gmail_v1.Schema$History;

export function historyReference(message: GmailMessage | undefined): HistoryReference | null {
  const { id, threadId, labelIds } = message ?? {};
  return id && threadId ? { id, threadId, labels: labelIds ?? [] } : null;
}

/** What happened to messages that were there before: each once, at the place of its last change. */
export function historyChanges(records: HistoryRecord[]): {
  labelChanged: HistoryReference[];
  deleted: { id: string }[];
} {
  const labelChanged = new Map<string, HistoryReference>();
  const deleted = new Set<string>();
  for (const { labelsAdded = [], labelsRemoved = [], messagesDeleted = [] } of records) {
    for (const { message } of [...labelsAdded, ...labelsRemoved]) {
      const reference = historyReference(message);
      if (!reference) continue;
      // Setting a key that a Map already holds keeps its old place. Deleting it first moves it to
      // the end: changes to a, b, a come out as b, a.
      labelChanged.delete(reference.id);
      labelChanged.set(reference.id, reference);
    }
    for (const { message } of messagesDeleted) if (message?.id) deleted.add(message.id);
  }
  return {
    labelChanged: labelChanged.values().toArray(),
    deleted: Array.from(deleted, (id) => ({ id })),
  };
}
