import type { StateStorage } from 'zustand/middleware';

const WRITE_PAUSE_MS = 250;

let timer: ReturnType<typeof setTimeout> | undefined;

/** Storage for a store that changes in bursts: only the last state of each is written. */
export const debouncedLocalStorage: StateStorage = {
  getItem: (key) => {
    try {
      return localStorage.getItem(key);
    } catch {
      return null;
    }
  },
  setItem: (key, text) => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      try {
        localStorage.setItem(key, text);
      } catch {
        // The state then lasts as long as the window.
      }
    }, WRITE_PAUSE_MS);
  },
  removeItem: (key) => {
    try {
      localStorage.removeItem(key);
    } catch {
      // Nothing can be stored either.
    }
  },
};
