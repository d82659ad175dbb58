/*
 * Shows whether a connection's live view is open and offers the button that opens or closes it.
 * The flag comes from useBrowserLiveState, and the answer to the mutation is fed back through
 * applyState, so the label follows the confirmed state rather than the click.
 */
import { Monitor } from 'lucide-react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { useBrowserLiveState } from './useBrowserLiveState.ts';

/** Opens and closes the live view of one connection's browser. */
export function LiveControls({ connectionId }: { connectionId: string }) {
  const browser = useBrowserLiveState(connectionId);
  // Until a state has arrived the view counts as closed, so a click then asks to open it.
  const isOpen = browser?.state.open ?? false;
  const setLiveView = api.browser.setLiveView.useMutation({
    onSuccess: (state) => browser?.applyState(state),
    onError: ({ message }) => toast.error(message || 'Could not change the live view'),
  });
  return (
    <div className="flex flex-wrap items-center gap-2">
      {isOpen && (
        <span className="flex items-center gap-1.5 text-small text-running-ink">
          <span className="size-1.75 animate-pulse rounded-full bg-running" />
          Showing live
        </span>
      )}
      <Button
        size="sm"
        pending={setLiveView.isPending}
        onClick={() => setLiveView.mutate({ connectionId, open: !isOpen })}
      >
        {!isOpen && !setLiveView.isPending && <Monitor />}
        {isOpen ? 'Stop watching' : 'Watch live'}
      </Button>
    </div>
  );
}
