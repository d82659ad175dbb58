import { useStore } from 'zustand';
import type { LiveTurn } from './liveTurn.ts';
import type { ChatSession } from './useChatSession.ts';

/** Reads the reply that is coming. Draws its caller again when that part of it changed, once a frame at most. */
export const useLiveTurn = <Part>(
  { live }: Pick<ChatSession, 'live'>,
  read: (turn: LiveTurn) => Part,
): Part => useStore(live, read);
