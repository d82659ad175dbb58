import { useEffect, useState, type Dispatch, type SetStateAction } from 'react';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { draftKey, keepUnsent, readUnsent } from '#renderer/shell/unsentWork.ts';

const drafts = new WeakMap<object, unknown>();

const questions = new Map<string, Record<string, unknown>>();
const ids = new WeakMap<object, string>();
const kept = new WeakSet<object>();

const keyOf = (inputId: string) => draftKey(useUIStore.getState().activeProjectId, `question:${inputId}`);

/**
 * The properties of a question as they were first shown. Lists that are read anew bring equal copies, and what was
 * entered belongs to the first. `isKept`: also when the window is loaded anew.
 */
export function asFirstShown(
  inputId: string,
  props: Record<string, unknown>,
  isKept: boolean,
): Record<string, unknown> {
  const known = questions.get(inputId);
  const first = known && JSON.stringify(known) === JSON.stringify(props) ? known : props;
  questions.set(inputId, first);
  ids.set(first, inputId);
  // Of a chat that has just been opened this is known only after a moment.
  if (isKept) kept.add(first);
  return first;
}

function storedDraft(props: object): { draft: unknown } | undefined {
  const inputId = ids.get(props);
  const stored: unknown = JSON.parse((inputId && readUnsent(keyOf(inputId))) || 'null');
  const { asked, draft } = (stored ?? {}) as { asked?: unknown; draft?: unknown };
  // One id may come to ask something else.
  return asked === JSON.stringify(props) ? { draft } : undefined;
}

function storeDraft(props: object, draft: unknown): void {
  const inputId = ids.get(props);
  if (!inputId || !kept.has(props)) return;
  keepUnsent(keyOf(inputId), JSON.stringify({ asked: JSON.stringify(props), draft }));
}

/** Once a question is answered. */
export const forgetPanelDraft = (inputId: string): void => keepUnsent(keyOf(inputId), undefined);

/**
 * What the owner has entered so far. A panel whose answer could not be sent is shown anew with the same
 * properties, and then nothing has to be entered twice, nor after the window was loaded anew.
 */
export function usePanelDraft<Draft>(
  props: object,
  initial: () => Draft,
): [Draft, Dispatch<SetStateAction<Draft>>] {
  const [draft, setDraft] = useState(() => {
    const known = drafts.has(props) ? { draft: drafts.get(props) } : storedDraft(props);
    return known ? (known.draft as Draft) : initial();
  });
  useEffect(() => {
    // Until something is entered there is nothing to keep.
    if (drafts.has(props)) storeDraft(props, draft);
    drafts.set(props, draft);
  }, [props, draft]);
  return [draft, setDraft];
}
