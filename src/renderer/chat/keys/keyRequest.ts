import { create } from 'zustand';

/** The work that the owner wants done, and that waits for the key of an AI provider. */
export const useKeyRequest = create<{ begin?: (() => void) | undefined }>(() => ({}));
