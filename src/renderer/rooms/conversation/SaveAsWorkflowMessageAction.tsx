/*
 * Lets the owner turn a completed reply into a scheduled workflow by way of a preview. The hook
 * runs two mutations in turn, loading the preview and saving it, and folds their states into one
 * phase. The dialog has no open flag of its own: it is open in each phase but idle, so clicking
 * the icon opens it by loading, and resetting both mutations closes it.
 */
import { useMutation } from '@tanstack/react-query';
import { Repeat } from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import {
  CADENCE_CRON,
  LEARNED_CADENCES,
  type LearnedCadence,
  type RoomConversationSource,
} from '#shared/rooms/index.ts';

/**
 * Raises the first letter of the label and leaves the rest: "every week" would become "Every
 * week".
 */
const CADENCES = LEARNED_CADENCES.map((value) => ({
  value,
  label: CADENCE_CRON[value].humanLabel.replace(/^./, (first) => first.toUpperCase()),
}));

interface Reply {
  workspaceId: string;
  programId: string;
  source: RoomConversationSource;
}

function useSaveAsWorkflow(reply: Reply) {
  const { client, programs } = api.useUtils();
  // Undefined until the owner picks one, so that the suggestion from the preview can still come
  // through.
  const [chosen, setCadence] = useState<LearnedCadence>();
  // The preview is a query on the server, but runs as a mutation here: it is fetched on a click,
  // not when the row is drawn, and can be reset.
  const load = useMutation({
    async mutationFn() {
      const result = await client.programs.previewWorkflowFromMessage.query(reply);
      // A refusal arrives as an ordinary result. Thrown, it takes the same path as a failed call
      // and ends up in errorText; an empty reason gets the fallback.
      if (!result.ok) throw new Error(result.reason || "Couldn't find anything to learn from yet.");
      return result;
    },
  });
  // The owner's choice wins over the suggestion, and weekly fills in while there is neither.
  const cadence = chosen ?? load.data?.suggestedCadence ?? 'weekly';
  const save = useMutation({
    async mutationFn() {
      const result = await client.programs.saveWorkflowFromMessage.mutate({ ...reply, cadence });
      if (!result.ok) throw new Error(result.reason || 'Could not save this as a workflow.');
      return result;
    },
    // Not awaited, so "saved" appears without waiting for the machinery to be read again.
    onSuccess: () => void programs.machinery.invalidate(),
  });
  const error = save.error ?? load.error;
  const phases = { idle: 'idle', pending: 'loading', error: 'error', success: 'preview' } as const;
  // An error comes before all else, then a finished save; otherwise the state of loading decides.
  // A preview that loaded is kept when saving fails.
  return {
    phase: error ? 'error' : save.data ? 'saved' : phases[load.status],
    preview: load.data,
    errorText: error && (error.message || 'Could not load this reply.'),
    cadence,
    setCadence,
    saved: save.data,
    saving: save.isPending,
    loadPreview: () => load.mutate(),
    confirm: () => save.mutate(),
    // All three must go: saved data left behind would keep the dialog open, and an old choice
    // would override the suggestion of the next preview.
    reset() {
      load.reset();
      save.reset();
      setCadence(undefined);
    },
  };
}

/** Offers to do on a schedule what a completed reply did. */
export function SaveAsWorkflowMessageAction(reply: Reply) {
  const { phase, preview, errorText, saved, saving, reset, ...learning } = useSaveAsWorkflow(reply);
  // Still true after a failed save, so the steps and the button stay for another try. After a
  // failed load there is no preview, and the error stands alone with "Done".
  const isOffered = preview && !saved;
  return (
    <>
      <IconButton icon={Repeat} label="Save as workflow" onClick={learning.loadPreview} />
      <Dialog
        open={phase !== 'idle'}
        onOpenChange={() => {
          // Closing is ignored while saving: a reset would drop the outcome, and the owner would
          // not learn whether the workflow was made.
          if (!saving) reset();
        }}
        title={saved ? 'Saved as a workflow' : 'Save as workflow'}
        description={
          saved
            ? `It is being rehearsed once now, and nothing is sent meanwhile. If that goes well it runs ${saved.humanCadence}; if not, the room tells you why.`
            : preview?.headline
        }
        actions={
          <>
            {isOffered && (
              <Button variant="accent" pending={saving} onClick={learning.confirm}>
                Save workflow
              </Button>
            )}
            {saved && (
              <Link to={`/playbooks/${saved.playbookId}`} className={buttonStyles({ variant: 'accent' })}>
                Open workflow
              </Link>
            )}
            <Button variant="quiet" disabled={saving} onClick={reset}>
              {isOffered ? 'Cancel' : 'Done'}
            </Button>
          </>
        }
      >
        {phase === 'loading' && <LoadingRows />}
        {isOffered && (
          <>
            <ol className="mb-4 grid list-decimal gap-1.5 pl-5 text-ui wrap-anywhere">
              {preview.steps.map((step) => (
                <li key={step}>{step}</li>
              ))}
            </ol>
            <Field label="How often" hint="The schedule goes on after one clean rehearsal.">
              <Select options={CADENCES} value={learning.cadence} onValueChange={learning.setCadence} />
            </Field>
          </>
        )}
        {errorText && (
          <p role="alert" className={preview ? 'mt-3 text-ui text-failed-ink' : 'text-ui text-ink-2'}>
            {errorText}
          </p>
        )}
      </Dialog>
    </>
  );
}
