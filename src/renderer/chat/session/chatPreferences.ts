import { create } from 'zustand';
import { persist } from 'zustand/middleware';

interface ChatPreferences {
  /** The model that answers in chats; null for the one that Tavrin chooses. */
  model: string | null;
  setModel: (model: string | null) => void;
}

/** What the owner chose in the composer, for every chat from then on. */
export const useChatPreferences = create<ChatPreferences>()(
  persist((set) => ({ model: null, setModel: (model) => set({ model }) }), {
    name: 'tavrin-chat',
    version: 1,
  }),
);
