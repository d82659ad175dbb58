import { skipToken } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useRefreshArtifact } from './useDocumentSaving.ts';

export type SectionDrafting = ReturnType<typeof useSectionDrafting>;

/** Has one section written, or all that are pending. Each is stored as it is finished. */
export function useSectionDrafting(artifactId: string, saveIfDirty: () => Promise<boolean>) {
  const refresh = useRefreshArtifact(artifactId);
  const [search, setSearch] = useSearchParams();
  const [request, setRequest] = useState<{ artifactId: string; sectionId?: string }>();
  const [sectionId, setSectionId] = useState<string>();

  const start = async (only?: string) => {
    if (await saveIfDirty()) setRequest({ artifactId, ...(only !== undefined && { sectionId: only }) });
  };
  // The editor opens again only once it shows the last section: typing into the text before it would collide.
  const stop = async () => {
    await refresh();
    setRequest(undefined);
    setSectionId(undefined);
  };
  const fail = ({ message }: { message: string }) => {
    toast.error(message);
    void stop();
  };

  api.artifacts.draftSections.useSubscription(request ?? skipToken, {
    onError: fail,
    onData: (event) => {
      if (event.phase === 'section-start') setSectionId(event.sectionId);
      else if (event.phase === 'error') fail(event);
      else if (event.phase === 'done') void stop();
      else if (!event.allDrafted) void refresh();
      else {
        toast.success('All sections drafted');
        void stop();
      }
    },
  });

  const startByAddress = useEffectEvent(() => {
    setSearch((params) => [...params].filter(([name]) => name !== 'autodraft'), { replace: true });
    void start();
  });
  const isAskedByAddress = search.get('autodraft') === '1';
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- the address starts a call to the main process
    if (isAskedByAddress) startByAddress();
  }, [isAskedByAddress]);

  return { isDrafting: request !== undefined, sectionId, start, stop };
}
