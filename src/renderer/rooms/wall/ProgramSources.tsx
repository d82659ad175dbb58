/*
 * Shows which connected account a room's source is read from, or the form to connect one. The
 * account is found in two steps, from the source's verified binding to the connection it names.
 * Pressing the change button shows the form over a working account until another is verified or
 * the current one is kept.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import { useConnections } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { useRoom } from '../screen/roomContext.ts';
import { GmailConnect } from '../setup/GmailConnect.tsx';

interface ProgramSourcesProps {
  programId: string;
  /**
   * Picks the binding among those of the program, and is handed on to the connect form.
   */
  sourceKey: string;
  onVerified?: () => void;
}

/** The mailbox that a room reads its work from, or the way to give it one. */
export function ProgramSources({ programId, sourceKey, onVerified }: ProgramSourcesProps) {
  const { workspaceId } = useRoom();
  const bindings = api.programs.sourceBindings.useQuery({ workspaceId, programId });
  const connections = useConnections();
  const answerSetupCard = api.home.answerSetupCard.useMutation({ onError: toastError });
  const [changing, setChanging] = useState(false);
  if (bindings.error)
    return <ErrorState text={bindings.error.message} onRetry={() => void bindings.refetch()} />;
  // Waits for both queries, so that the connect form does not flash up for an account that is
  // already bound.
  if (!bindings.data || connections.isLoading) return <LoadingRows rows={1} />;

  // A binding without verifiedAt is treated as none, which leads to the connect form.
  const bound = bindings.data.find((binding) => binding.sourceKey === sourceKey && binding.verifiedAt);
  // The connection must also be live: a verified binding whose connection has another status gives
  // no account, so the form is shown again.
  const account = connections.data?.find(
    ({ id, status }) => id === bound?.connectionId && status === 'connected',
  );
  if (account && !changing) {
    return (
      <div className="flex items-center gap-2 text-ui">
        <Check className="text-done-ink" />
        <p className="min-w-0 flex-1 wrap-anywhere">This room reads its mail from {account.name}.</p>
        <Button size="sm" variant="quiet" onClick={() => setChanging(true)}>
          Change account
        </Button>
      </div>
    );
  }
  return (
    <GmailConnect
      {...{ workspaceId, programId, sourceKey }}
      onVerified={() => {
        // Leaves the changing state first, so the account line can return once the queries know
        // the account. The setup card is answered last, and a failure there only raises a toast.
        setChanging(false);
        onVerified?.();
        answerSetupCard.mutate({ workspaceId, step: 'connect_email', outcome: 'answered' });
      }}
    >
      {account && (
        <Button size="sm" variant="quiet" onClick={() => setChanging(false)}>
          Keep {account.name}
        </Button>
      )}
    </GmailConnect>
  );
}
