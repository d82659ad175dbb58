import { useEffect, useRef, useState, type KeyboardEvent } from 'react';

interface EditedText {
  text: string;
  /** What was stored when the text was handed over to be saved: once that has changed, the store is right. */
  replaces?: string;
}

interface CommitOptions {
  /** An emptied field gets its text back. */
  required?: boolean;
}

/** A text field that saves when the owner leaves it, also by closing what it stands in. Enter leaves it. */
export function useCommittedText(
  stored: string,
  save: (text: string) => void,
  { required = false }: CommitOptions = {},
) {
  const [edited, setEdited] = useState<EditedText | null>(null);
  const isSaved = edited?.replaces !== undefined && edited.replaces !== stored;
  const text = edited && !isSaved ? edited.text : stored;
  const dirty = text.trim() !== stored;

  const commit = () => {
    const isRefused = required && !text.trim();
    setEdited(dirty && !isRefused ? { text, replaces: stored } : null);
    if (dirty && !isRefused) save(text.trim());
  };
  const focused = useRef(false);
  const latestCommit = useRef(commit);
  useEffect(() => {
    latestCommit.current = commit;
  });
  useEffect(
    () => () => {
      if (focused.current) latestCommit.current();
    },
    [],
  );

  return {
    dirty,
    /** Shows a text that is saved in another way. */
    replace: (replacement: string) => setEdited({ text: replacement, replaces: stored }),
    field: {
      value: text,
      onChange: (event: { target: { value: string } }) => setEdited({ text: event.target.value }),
      onFocus: () => {
        focused.current = true;
      },
      onBlur: () => {
        focused.current = false;
        commit();
      },
      onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.currentTarget.blur();
      },
    },
  };
}
