import { useEffect, useState, type Dispatch, type SetStateAction } from 'react';

const drafts = new WeakMap<object, unknown>();

const questions = new Map<string, Record<string, unknown>>();

/**
 * The properties of a question as they were first shown. Lists that are read anew bring equal copies, and what was
 * entered belongs to the first.
 */
export function asFirstShown(inputId: string, props: Record<string, unknown>): Record<string, unknown> {
  const known = questions.get(inputId);
  if (known && JSON.stringify(known) === JSON.stringify(props)) return known;
  questions.set(inputId, props);
  return props;
}

/**
 * What the owner has entered so far. A panel whose answer could not be sent is shown anew with the same
 * properties, and then nothing has to be entered twice.
 */
export function usePanelDraft<Draft>(
  props: object,
  initial: () => Draft,
): [Draft, Dispatch<SetStateAction<Draft>>] {
  const [draft, setDraft] = useState(() => (drafts.has(props) ? (drafts.get(props) as Draft) : initial()));
  useEffect(() => void drafts.set(props, draft), [props, draft]);
  return [draft, setDraft];
}
