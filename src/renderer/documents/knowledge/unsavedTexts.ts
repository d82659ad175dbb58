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
  /** The text that was typed in: by it, a save tells what somebody else has written since. */
  typedOver: string;
  /** Stores a text, and answers it as stored once the window's copy says the same. */
  write: (text: string, typedOver: string) => Promise<{ storedAs: string; isMerged?: boolean }>;
}

export const useTypedTexts = create<Partial<Record<string, Typed>>>(() => ({}));

const timers = new Map<string, ReturnType<typeof setTimeout>>();

function change(id: string, changes: Partial<Typed>): void {
  useTypedTexts.setState(({ [id]: typed }) => ({ [id]: typed && { ...typed, ...changes } }));
}

/** The owner's text while it is unsaved or is what is stored; else what somebody else has written since. */
export const currentText = (
  typed: Typed | undefined,
  upstream: string,
): Pick<Typed, 'text' | 'isDirty' | 'status'> =>
  typed && (typed.isDirty || typed.storedAs === upstream)
    ? typed
    : { text: upstream, isDirty: false, status: 'idle' };

export function setTypedText(id: string, text: string, upstream: string, write: Typed['write']): void {
  const before = useTypedTexts.getState()[id];
  const typedOver = before?.isDirty ? before.typedOver : upstream;
  const status = before?.status === 'saving' ? 'saving' : 'idle';
  useTypedTexts.setState({ [id]: { text, typedOver, write, isDirty: true, status } });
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
  const { text, typedOver } = typed;
  const notice = `unsaved-${id}`;
  // What is typed from now on is typed in the text that is on its way.
  change(id, { status: 'saving', typedOver: text });
  try {
    const { storedAs, isMerged = false } = await typed.write(text, typedOver);
    const isDirty = useTypedTexts.getState()[id]?.text !== text;
    change(id, {
      storedAs,
      isDirty,
      status: isDirty ? 'idle' : 'saved',
      ...(!isMerged && { typedOver: storedAs }),
      ...(isMerged && !isDirty && { text: storedAs }),
    });
    toast.dismiss(notice);
    if (isMerged) {
      toast('This text was changed by somebody else while you were typing. It now holds both changes.', {
        id: `merged-${id}`,
      });
    }
    if (isDirty) saveAfter(id, PAUSE_MS);
  } catch (error) {
    if (errorCodeOf(error) === 'NOT_FOUND') return useTypedTexts.setState({ [id]: undefined });
    change(id, { status: 'idle', typedOver });
    toast.error('Your changes are not saved yet. Keep Tavrin open: it tries again.', {
      id: notice,
      description: error instanceof Error ? error.message : undefined,
    });
    saveAfter(id, RETRY_MS);
  }
}

/** Does not wait for a save that is under way: there is no time, and calls arrive in their order. */
export function saveBeforeClosing(): void {
  for (const [id, typed] of Object.entries(useTypedTexts.getState())) {
    if (!typed?.isDirty) continue;
    const { text, typedOver } = typed;
    // The owner may stay, and type on.
    change(id, { typedOver: text });
    typed.write(text, typedOver).catch(() => change(id, { typedOver }));
  }
}
