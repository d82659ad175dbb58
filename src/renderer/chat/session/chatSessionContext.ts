import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { LiveTurn } from './liveTurn.ts';
import type { ChatSession } from './useChatSession.ts';

export const ChatSessionContext = createContext<ChatSession | undefined>(undefined);

/** The chat of the screen around. */
export function useChatSessionContext(): ChatSession {
  const context = useContext(ChatSessionContext);
  if (!context) throw new Error('A chat is only known inside a ChatSessionProvider');
  return context;
}

/** Reads the reply that is coming. Draws its caller again when that part of it changed, once a frame at most. */
export const useLiveTurn = <Part>(
  { live }: Pick<ChatSession, 'live'>,
  read: (turn: LiveTurn) => Part,
): Part => useStore(live, read);
