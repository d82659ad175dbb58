import { useState } from 'react';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { draftKey } from '#renderer/shell/unsentWork.ts';

/** What is being typed into a field of Home. It is still there when the owner comes back, also after a restart. */
export function useKeptText(field: string, initial = ''): [string, (text: string) => void] {
  const key = draftKey(useActiveProjectId(), `home${field && `:${field}`}`);
  const [text, setText] = useState(() => localStorage.getItem(key) ?? initial);
  return [
    text,
    (next) => {
      setText(next);
      // First, so that an older text does not come back when the new one finds no room.
      localStorage.removeItem(key);
      try {
        if (next) localStorage.setItem(key, next);
      } catch {
        // It is still on the screen.
      }
    },
  ];
}

/** Of the fields whose names begin so. */
export function forgetKeptTexts(workspaceId: string, fields: string): void {
  const start = draftKey(workspaceId, `home:${fields}`);
  for (const key of Object.keys(localStorage)) if (key.startsWith(start)) localStorage.removeItem(key);
}
