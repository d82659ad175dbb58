import { useEffect } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { useRefreshRoom } from './useRefreshRoom.ts';

/** Lets a new room begin its interview, as soon as it is open and a model can answer. Any other room declines. */
export function useRoomSetupStart(
  { workspaceId, programId }: { workspaceId: string; programId: string },
  isReady: boolean,
): void {
  const refresh = useRefreshRoom();
  const { mutate } = api.programs.startRoomSetup.useMutation({
    onSuccess: ({ active }) => (active ? refresh() : undefined),
    onError: toastError,
  });
  useEffect(() => {
    if (isReady) mutate({ workspaceId, programId });
  }, [isReady, mutate, workspaceId, programId]);
}
