/**
 * What the owner has typed into a knowledge document or a skill, until it is stored. It is kept here and not in
 * the editor, so that it is still written, and tried again, after he has gone on to something else.
 */
import { toast } from 'sonner';
import { create } from 'zustand';
import { errorCodeOf } from '../session/sessions.ts';

/** Typing does not restart the pause: somebody who never stops would never be saved. */
const PAUSE_MS = 700;
const RETRY_MS = 3000;

export type SaveState = 'idle' | 'saving' | 'saved';

interface Typed {
  text: string;
  isDirty: boolean;
  status: SaveState;
  /** How the main process spelt the text when it stored it. */
  storedAs?: string;
  /** Stores a text, and answers it as stored once the window's copy says the same. */
  write: (text: string) => Promise<string>;
}

export const useTypedTexts = create<Partial<Record<string, Typed>>>(() => ({}));

const timers = new Map<string, ReturnType<typeof setTimeout>>();

function change(id: string, changes: Partial<Typed>): void {
  useTypedTexts.setState(({ [id]: typed }) => ({ [id]: typed && { ...typed, ...changes } }));
}

/** The owner's text while it is unsaved or is what is stored; else what somebody else has written since. */
export const currentText = (typed: Typed | undefined, upstream: string): Omit<Typed, 'write'> =>
  typed && (typed.isDirty || typed.storedAs === upstream)
    ? typed
    : { text: upstream, isDirty: false, status: 'idle' };

export function setTypedText(id: string, text: string, write: Typed['write']): void {
  const isSaving = useTypedTexts.getState()[id]?.status === 'saving';
  useTypedTexts.setState({ [id]: { text, write, isDirty: true, status: isSaving ? 'saving' : 'idle' } });
  saveAfter(id, PAUSE_MS);
}

function saveAfter(id: string, pauseMs: number): void {
  if (timers.has(id)) return;
  timers.set(
    id,
    setTimeout(() => void saveTypedText(id), pauseMs),
  );
}

export async function saveTypedText(id: string): Promise<void> {
  clearTimeout(timers.get(id));
  timers.delete(id);
  const typed = useTypedTexts.getState()[id];
  if (!typed?.isDirty || typed.status === 'saving') return;
  const notice = `unsaved-${id}`;
  change(id, { status: 'saving' });
  try {
    const storedAs = await typed.write(typed.text);
    const isDirty = useTypedTexts.getState()[id]?.text !== typed.text;
    change(id, { storedAs, isDirty, status: isDirty ? 'idle' : 'saved' });
    toast.dismiss(notice);
    if (isDirty) saveAfter(id, PAUSE_MS);
  } catch (error) {
    if (errorCodeOf(error) === 'NOT_FOUND') return useTypedTexts.setState({ [id]: undefined });
    change(id, { status: 'idle' });
    toast.error('Your changes are not saved yet. Keep Tavrin open: it tries again.', {
      id: notice,
      description: error instanceof Error ? error.message : undefined,
    });
    saveAfter(id, RETRY_MS);
  }
}

/** Does not wait for a save that is under way: there is no time, and calls arrive in their order. */
export function saveBeforeClosing(): void {
  for (const typed of Object.values(useTypedTexts.getState())) {
    if (typed?.isDirty) typed.write(typed.text).catch(() => {});
  }
}
