/*
 * Shows how many browser steps are saved for a workflow and since when, and lets the owner forget
 * them. The button only opens the dialog; confirming runs the mutation, and its success closes the
 * dialog and fetches the entry again.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { toastError } from '#renderer/ui/toastError.ts';

interface OfPlaybook {
  playbookId: string;
}

/** The clicks that a workflow repeats in the browser without an agent. */
export function SavedBrowserStepsRow({ playbookId }: OfPlaybook) {
  const [isAsking, setIsAsking] = useState(false);
  // With staleTime 0 a cached answer is fetched again on mount, so steps saved by a run in the
  // meantime can show up.
  const { data, refetch } = api.browser.recipes.forWorkflow.useQuery({ playbookId }, { staleTime: 0 });
  const forget = api.browser.recipes.forget.useMutation({
    onSuccess() {
      setIsAsking(false);
      void refetch();
      toast.success('Forgot the saved browser steps');
    },
    onError: toastError,
  });
  // Without an entry for this workflow, also while loading, the row is absent altogether.
  const entry = data?.find((saved) => saved.playbookId === playbookId);
  if (!entry) return null;
  // The date is drawn only if it parses; the count does not depend on it.
  const savedAt = new Date(entry.savedAt);
  return (
    <div className="flex items-center gap-3 border-t border-line px-4 py-2.5 text-ui">
      <b>Saved browser steps ({entry.steps})</b>
      {!Number.isNaN(savedAt.getTime()) && (
        <span className="text-ink-2">
          Saved {savedAt.toLocaleDateString('en-US', { dateStyle: 'medium' })}
        </span>
      )}
      <Button size="sm" className="ml-auto" onClick={() => setIsAsking(true)}>
        Forget saved steps
      </Button>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title="Forget saved steps?"
        description="The next run will use the agent again and save new steps."
        confirmLabel="Forget saved steps"
        variant="danger"
        pending={forget.isPending}
        onConfirm={() => forget.mutate({ playbookId })}
      />
    </div>
  );
}
