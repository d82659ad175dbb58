import { keepPreviousData } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import {
  RESULT_GROUP_ORDER,
  searchResultTarget,
  type ResultTarget,
  type ResultType,
  type SearchResult,
} from './searchResults.ts';

const LIMIT_PER_TYPE = 5;
const TYPING_PAUSE_MS = 80;
/** A pasted paragraph is searched for by its beginning: a longer text would be refused. */
const MAX_QUERY_LENGTH = 500;

/** Where chats open. */
export const CHAT_PATH = '/?view=chat';

interface FoundResult extends SearchResult {
  target: ResultTarget;
}

interface PaletteSearch {
  groups: { type: ResultType; results: FoundResult[] }[];
  /** They are still those of an earlier text. */
  isSearching: boolean;
}

/** What the workspace holds for the typed text, by kind. Results that lead nowhere are left out. */
export function usePaletteSearch(typed: string): PaletteSearch {
  const workspaceId = useActiveProjectId();
  const wanted = typed.trim().slice(0, MAX_QUERY_LENGTH);
  const query = usePaused(wanted);
  const {
    data = [],
    isPending,
    isPlaceholderData,
  } = api.search.globalSearch.useQuery(
    { query, workspaceId, limitPerType: LIMIT_PER_TYPE },
    { enabled: query !== '', placeholderData: keepPreviousData },
  );
  if (wanted === '') return { groups: [], isSearching: false };
  const found = data.flatMap((result): FoundResult[] => {
    const target = searchResultTarget(result);
    const path = target?.kind === 'chat' ? CHAT_PATH : target?.path;
    return target && path ? [{ ...result, target }] : [];
  });
  const groups = RESULT_GROUP_ORDER.map((type) => ({
    type,
    results: found.filter(({ entityType }) => entityType === type),
  })).filter(({ results }) => results.length > 0);
  return { groups, isSearching: query !== wanted || isPending || isPlaceholderData };
}

/** The text once its owner stops typing for a moment. */
function usePaused(text: string): string {
  const [paused, setPaused] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setPaused(text), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return paused;
}
