import type { JSONRPCMessage, RequestId } from '@modelcontextprotocol/sdk/types.js';
import { isRecord } from '#shared/isRecord.ts';
import { CHARACTERS_PER_MESSAGE, UNASKED_MESSAGES_PER_SECOND } from '../limits.ts';

/** Lets the answers through that somebody waits for, and of all else that a server says only so much a second. */
export class FloodGate {
  private readonly awaited = new Set<string>();
  private room = UNASKED_MESSAGES_PER_SECOND;
  private filledAt = performance.now();

  sent(message: JSONRPCMessage): void {
    if (!('method' in message)) return;
    if ('id' in message) this.awaited.add(String(message.id));
    else if (message.method === 'notifications/cancelled')
      this.awaited.delete(String(message.params?.requestId));
  }

  /** Nobody waits for the answer to this request any more. */
  forget(id: RequestId): void {
    this.awaited.delete(String(id));
  }

  /** True once for each request. */
  isAwaited(message: unknown): boolean {
    return isRecord(message) && !('method' in message) && this.awaited.delete(String(message.id));
  }

  /** Takes the room for something of this length, if there is any. */
  hasRoom(characters = 0): boolean {
    const now = performance.now();
    const earned = ((now - this.filledAt) / 1000) * UNASKED_MESSAGES_PER_SECOND;
    this.room = Math.min(this.room + earned, UNASKED_MESSAGES_PER_SECOND);
    this.filledAt = now;
    if (this.room < 1) return false;
    this.room -= 1 + characters / CHARACTERS_PER_MESSAGE;
    return true;
  }
}
