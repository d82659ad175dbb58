import { useEffect } from 'react';
import { useLocation } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { useRefreshRoom } from './useRefreshRoom.ts';

/** Lets a new room begin its interview, as soon as it is open and a model can answer. Any other room declines. */
export function useRoomSetupStart(
  { workspaceId, programId }: { workspaceId: string; programId: string },
  isReady: boolean,
): void {
  const refresh = useRefreshRoom();
  const { state } = useLocation();
  // Whoever has just described what they want is not asked for it again.
  const said = isRecord(state) ? textOf(state.said) : undefined;
  const { mutate } = api.programs.startRoomSetup.useMutation({
    onSuccess: ({ active }) => (active ? refresh() : undefined),
    onError: toastError,
  });
  useEffect(() => {
    if (isReady) mutate({ workspaceId, programId, said });
  }, [isReady, mutate, workspaceId, programId, said]);
}
