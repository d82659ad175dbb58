import { keepPreviousData } from '@tanstack/react-query';
import { useDeferredValue, useMemo } from 'react';
import { useLocation, useNavigate, useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { READ_AHEAD_MS } from '#renderer/shell/screens.ts';
import { placeBefore } from '#renderer/shell/shownPlaces.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { inSelection, parseSelectionKey, type ProgramNames } from './model.ts';

export function useFolders() {
  const { data } = api.knowledgeDocs.listFolders.useQuery({ workspaceId: useActiveProjectId() });
  return data ?? { folders: [], vaults: [] };
}

export function useProgramNames(): ProgramNames {
  const workspaceId = useActiveProjectId();
  const { data } = api.programs.list.useQuery({ workspaceId });
  return useMemo(() => new Map(data?.map(({ id, name }) => [id, name])), [data]);
}

export function useRefreshLibrary(): () => Promise<unknown> {
  const { knowledgeDocs } = api.useUtils();
  return () => Promise.all([knowledgeDocs.list.invalidate(), knowledgeDocs.listFolders.invalidate()]);
}

/** The chosen folder and document stand in the address, so that the way back leads to them. */
export function useLibraryPlace() {
  const [params, setParams] = useSearchParams();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const changed = (changes: Partial<Record<'folder' | 'doc' | 'view', string | null>>) => {
    const next = new URLSearchParams(params);
    for (const [name, value] of Object.entries(changes)) {
      if (value) next.set(name, value);
      else next.delete(name);
    }
    return next;
  };
  const go = (changes: Parameters<typeof changed>[0], replace = false) =>
    setParams(changed(changes), { replace });
  return {
    selection: parseSelectionKey(params.get('folder') ?? ''),
    docId: params.get('doc'),
    view: params.get('view'),
    go,
    leaveDoc() {
      const list = changed({ doc: null });
      if (placeBefore() === pathname + (list.size > 0 ? `?${list}` : '')) void navigate(-1);
      else setParams(list);
    },
  };
}

/** The documents of the chosen place whose title or text holds the words. */
export function useDocsOfPlace(search: string) {
  const workspaceId = useActiveProjectId();
  const { selection } = useLibraryPlace();
  const query = useDeferredValue(search.trim().slice(0, 1000));
  const listed = api.knowledgeDocs.list.useQuery(query ? { workspaceId, query } : { workspaceId }, {
    staleTime: READ_AHEAD_MS,
    placeholderData: query ? keepPreviousData : undefined,
  });
  return { listed, docs: listed.data?.filter((doc) => inSelection(doc, selection)) ?? [] };
}
