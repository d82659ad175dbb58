import { useState } from 'react';
import type { SessionMessage } from '../session/sessionMessages.ts';

interface Reply {
  /** It is coming, or being prepared. */
  isActive: boolean;
  /** It has come, and what there was of it is still known. */
  hasText: boolean;
  messagesLoading: boolean;
  messages: readonly SessionMessage[];
}

interface Noted extends Pick<Reply, 'isActive' | 'messagesLoading'> {
  /** The reply before the one that was seen coming; null while none was: what is known of one is saved then. */
  lastReplyId: string | null | undefined;
}

/**
 * Whether the coming reply is drawn. It stays until the saved one is among the messages, and goes in the very
 * step in which that one appears: the owner never sees both, nor neither.
 */
export function useReplyShown({ isActive, hasText, messagesLoading, messages }: Reply): boolean {
  const lastReplyId = messages.findLast(({ role }) => role === 'assistant')?.id;
  const [noted, setNoted] = useState<Noted>({ isActive: false, messagesLoading, lastReplyId: null });
  if (noted.isActive !== isActive || noted.messagesLoading !== messagesLoading) {
    setNoted({ isActive, messagesLoading, lastReplyId: isActive ? lastReplyId : noted.lastReplyId });
  }
  return isActive || (hasText && noted.lastReplyId === lastReplyId);
}
