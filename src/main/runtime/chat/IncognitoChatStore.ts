import type { chatMessages } from '#main/db/index.ts';

export type ChatMessage = Omit<
  typeof chatMessages.$inferSelect,
  'roomSource' | 'forgottenAt' | 'private' | 'typed'
>;

/** The messages of incognito chats. Nothing of it is written to disk. */
export class IncognitoChatStore {
  private readonly messages = new Map<string, ChatMessage[]>();

  append(message: ChatMessage): void {
    const list = this.messages.get(message.sessionId);
    if (list) list.push(message);
    else this.messages.set(message.sessionId, [message]);
  }

  /** In the order in which they came, whatever the clock said. */
  list(sessionId: string): ChatMessage[] {
    return [...(this.messages.get(sessionId) ?? [])];
  }

  remove(sessionId: string, messageId: string): void {
    const list = this.messages.get(sessionId) ?? [];
    const index = list.findIndex(({ id }) => id === messageId);
    if (index !== -1) list.splice(index, 1);
  }

  clear(sessionId: string): void {
    this.messages.delete(sessionId);
  }

  has(sessionId: string): boolean {
    return this.messages.has(sessionId);
  }
}

export const incognitoChatStore = new IncognitoChatStore();
