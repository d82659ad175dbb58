/*
 * Shows one step of the room's setup in which an account or a source is connected. The mode of the
 * item picks the form, and when that form reports that it is ready, the step is completed through
 * the server. The owner can decline instead, and both outcomes share one success handler.
 */
import { Plug } from 'lucide-react';
import type { ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import type { RoomSetupItemOf } from '#shared/rooms/index.ts';
import { GmailConnect } from './GmailConnect.tsx';
import { RfpSourcesConnect } from './RfpSourcesConnect.tsx';
import { CardError, SetupCard } from './SetupCard.tsx';
import { SetupReadinessList } from './SetupReadinessList.tsx';
import { useRefreshRoom } from './useRefreshRoom.ts';

interface RoomKey {
  workspaceId: string;
  programId: string;
}

/**
 * The children stand below in every state, so the owner can still decline while the setup is
 * loading, missing or failed to load.
 */
function SetupAccountConnect({
  workspaceId,
  programId,
  onReady,
  children,
}: RoomKey & { onReady: () => void; children: ReactNode }) {
  const {
    data: setup,
    isLoading,
    error,
  } = api.programs.activatedRoomSetup.useQuery({ workspaceId, programId });
  return (
    <>
      {setup && (
        <SetupReadinessList
          workspaceId={workspaceId}
          setupId={setup.id}
          setupRevision={setup.currentRevision}
          onReady={onReady}
        />
      )}
      {!setup && !error && (
        <p className="text-ui text-ink-2">
          {isLoading ? 'Loading…' : 'This room has no account to connect.'}
        </p>
      )}
      <CardError message={error?.message} />
      <div className="flex gap-2 *:only:-ml-2.75">{children}</div>
    </>
  );
}

export function ConnectionCard({ item, ...room }: RoomKey & { item: RoomSetupItemOf<'connection'> }) {
  const { label, reason, mode } = item.payload;
  const onSuccess = useRefreshRoom();
  const complete = api.programs.completeRoomSetupConnection.useMutation({ onSuccess });
  const decline = api.programs.declineRoomSetupConnection.useMutation({ onSuccess });
  const card = { ...room, itemId: item.id };
  // Both the forms and the 'Try again' button call this. The check keeps a repeated signal from
  // completing the step twice at the same time.
  const onReady = () => {
    if (!complete.isPending) complete.mutate(card);
  };
  // Built here once and handed to whichever form is shown. 'Try again' appears only after
  // completing has failed, and repeats just that call without connecting anew.
  const otherChoices = (
    <>
      {complete.isError && (
        <Button size="sm" onClick={onReady}>
          Try again
        </Button>
      )}
      <Button
        variant="quiet"
        size="sm"
        disabled={complete.isPending || decline.isPending}
        onClick={() => decline.mutate(card)}
      >
        Not now
      </Button>
    </>
  );
  // If both calls have failed, the error of the decline is the one shown.
  return (
    <SetupCard
      flag="Connect"
      icon={<Plug className="size-4" />}
      title={`Connect ${label}`}
      subtitle={reason}
      badge={complete.isPending ? 'Checking…' : undefined}
      error={(decline.error ?? complete.error)?.message}
    >
      {mode === 'email' && (
        <GmailConnect {...room} onVerified={onReady}>
          {otherChoices}
        </GmailConnect>
      )}
      {mode === 'setup' && (
        <SetupAccountConnect {...room} onReady={onReady}>
          {otherChoices}
        </SetupAccountConnect>
      )}
      {mode === 'rfp_sources' && (
        <RfpSourcesConnect workspaceId={room.workspaceId} onReady={onReady}>
          {otherChoices}
        </RfpSourcesConnect>
      )}
    </SetupCard>
  );
}
