import { useEffect, useState, type Dispatch, type SetStateAction } from 'react';

const drafts = new WeakMap<object, unknown>();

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
