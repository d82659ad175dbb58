import { useEffect, useState, type Dispatch, type SetStateAction } from 'react';
import { z } from 'zod';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { isRecord } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';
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

const StoredSchema = z.object({ asked: z.string(), draft: z.unknown() });
type Stored = z.infer<typeof StoredSchema>;

const readStored = (key: string): Stored | undefined =>
  StoredSchema.safeParse(parseJson(readUnsent(key) ?? '')).data;

function storedDraft(props: object): { draft: unknown } | undefined {
  const inputId = ids.get(props);
  if (!inputId) return undefined;
  const stored = readStored(keyOf(inputId)) ?? takeOver(props);
  // One id may come to ask something else.
  return stored?.asked === JSON.stringify(props) ? { draft: stored.draft } : undefined;
}

/** When Tavrin closes before a request is answered, the same request is asked about again under another id. */
function takeOver(props: object): Stored | undefined {
  if (!kept.has(props)) return undefined;
  const request = requestIn(props);
  const earlier = Object.keys(localStorage).find((key) => {
    const stored = key.startsWith(keyOf('')) ? readStored(key) : undefined;
    return request !== undefined && stored && requestIn(parseJson(stored.asked)) === request;
  });
  const stored = earlier === undefined ? undefined : readStored(earlier);
  if (earlier === undefined || !stored) return undefined;
  storeDraft(props, stored.draft);
  keepUnsent(earlier, undefined);
  return { ...stored, asked: JSON.stringify(props) };
}

/** What a call would do, without what is told about it at the moment. */
const requestIn = (props: unknown): string | undefined =>
  isRecord(props) && props.toolName !== undefined ? JSON.stringify([props.toolName, props.args]) : undefined;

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
