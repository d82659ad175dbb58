import { createContext, useContext } from 'react';
import type { ChatSession } from './useChatSession.ts';

export const ChatSessionContext = createContext<ChatSession | undefined>(undefined);

/** The chat of the screen around. */
export function useChatSessionContext(): ChatSession {
  const context = useContext(ChatSessionContext);
  if (!context) throw new Error('A chat is only known inside a ChatSessionProvider');
  return context;
}
