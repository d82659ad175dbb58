import { useCallback, useState } from 'react';
import type { Mention } from '../composer/mentions.ts';

/** What stands in the composer. */
export interface Draft {
  content: string;
  mentions: Mention[];
  excludedContextIds: string[];
}

const merge = <Item>(items: Item[], more: Item[], idOf: (item: Item) => string): Item[] => {
  const known = new Set(items.map(idOf));
  const added = more.filter((item) => !known.has(idOf(item)));
  return added.length > 0 ? [...items, ...added] : items;
};

/** The next message while it is written. */
export function useDraft() {
  const [input, setInput] = useState('');
  const [mentions, setMentions] = useState<Mention[]>([]);
  const [excludedContextIds, setExcludedContextIds] = useState<string[]>([]);

  const addMentions = useCallback(
    (more: Mention[]) => setMentions((known) => merge(known, more, ({ type, id }) => `${type}:${id}`)),
    [],
  );
  /** Puts back what could not be sent. What was typed meanwhile stays, after it. */
  const giveBack = useCallback(
    (draft: Draft) => {
      setInput((typed) => (typed.trim() === '' ? draft.content : `${draft.content}\n\n${typed}`));
      addMentions(draft.mentions);
      setExcludedContextIds((known) => merge(known, draft.excludedContextIds, (id) => id));
    },
    [addMentions],
  );
  return {
    input,
    setInput,
    mentions,
    setMentions,
    addMentions,
    excludedContextIds,
    setExcludedContextIds,
    giveBack,
  };
}
