/*
 * Draws a button that cancels one run. A click sets a ref that blocks further clicks at once, the
 * mutation's pending state changes the label, and success refreshes the runs before it tells the
 * caller.
 */
import { useRef } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { useRefreshRuns } from './useRefreshRuns.ts';

export function CancelRunButton({ runId, onCancelled }: { runId: string; onCancelled?: () => void }) {
  const refreshRuns = useRefreshRuns();
  // A second click can come before the button is drawn as pending.
  const isSent = useRef(false);
  const cancel = api.runs.cancel.useMutation({
    onSuccess() {
      refreshRuns();
      toast.success('Run cancelled');
      onCancelled?.();
    },
    onError: toastError,
    // Runs after success and failure alike, so a failed cancel can be tried again.
    onSettled: () => void (isSent.current = false),
  });
  return (
    <Button
      size="sm"
      className="relative text-failed-ink"
      pending={cancel.isPending}
      onClick={() => {
        if (isSent.current) return;
        isSent.current = true;
        cancel.mutate({ runId });
      }}
    >
      {cancel.isPending ? 'Cancelling…' : 'Cancel'}
    </Button>
  );
}
