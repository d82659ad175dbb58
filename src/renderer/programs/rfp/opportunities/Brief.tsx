/** Sharing the pipeline as a brief: a saved file, or a mail that the owner reads first. */
import { useMutation } from '@tanstack/react-query';
import { Mail } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import type { WorkItemMenuItem } from '#renderer/cards/WorkItemActions.tsx';
import { Problem } from '#renderer/rooms/details/paneParts.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { errorText } from '#renderer/ui/SettingFeedback.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { offer } from '#renderer/ui/offer.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { textOf } from '#shared/isRecord.ts';
import type { RfpBucketId } from '#shared/rfp/index.ts';
import { PendingInputSchema } from '#shared/schemas/pendingInput.ts';
import { IN_PROGRESS_RUN_STATUSES } from '#shared/schemas/runStatus.ts';

/**
 * The pause between two looks at a run that is still in progress.
 */
const REVIEW_POLL_MS = 1500;

/**
 * Compared with true, so sharing stays hidden while the setting loads or if it cannot be read.
 */
const useSharesBriefs = (workspaceId: string) =>
  api.settings.getShareableOutputEnabled.useQuery({ workspaceId }).data === true;

/** An opportunity's menu entry, while briefs can be shared. */
export function useBriefExport(): (opportunityId: string) => WorkItemMenuItem[] {
  // The hooks run once here, and the function returned can then be called for any number of
  // opportunities. They share one mutation, so a running export disables the entry on all of them.
  const workspaceId = useActiveProjectId();
  const isOn = useSharesBriefs(workspaceId);
  const { mutate, isPending } = api.rfp.exportBrief.useMutation({
    // An export that saved nothing also arrives here. Cancelling stays silent, since the owner did
    // that on purpose.
    onSuccess(result) {
      if (result.success) toast.success('Brief saved', { description: result.filePath });
      else if (result.reason !== 'cancelled') toast.warning('There is no brief to save');
    },
    onError: toastError,
  });
  return (opportunityId) =>
    isOn
      ? [
          {
            label: 'Share as a brief',
            disabled: isPending,
            onSelect: () => mutate({ workspaceId, opportunityId }),
          },
        ]
      : [];
}

/**
 * Moves through three states: the button, the dialog that asks for addresses, and the review once
 * a run id is known. Clearing the id leads back to the button.
 */
export function BriefEmail({ bucket }: { bucket: RfpBucketId }) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const [isAsking, setAsking] = useState(false);
  const [typed, setTyped] = useState<string>();
  const [runId, setRunId] = useState<string>();
  const known = api.rfp.briefRecipients.useQuery({ workspaceId }, { enabled: isAsking }).data;
  // Undefined means that nothing was typed yet, so the saved addresses show. A field that the
  // owner emptied is '' and stays empty, which also disables the confirm button.
  const addressees = typed ?? known?.join(', ') ?? '';
  const start = useMutation({
    async mutationFn() {
      // Any run of spaces, commas or semicolons separates once: 'one, two;three' gives three
      // entries, and a trailing comma adds none.
      const recipients = addressees.split(/[\s,;]+/).filter(Boolean);
      // Saved first, because emailBrief is given only the workspace and the phase. If saving
      // fails, no email is started.
      await utils.client.rfp.setBriefRecipients.mutate({ workspaceId, recipients });
      return utils.client.rfp.emailBrief.mutate({ workspaceId, bucket });
    },
    // Runs for refusals too, so the dialog closes on every answer. Only a thrown error leaves it
    // open, with the message at the field.
    onSuccess(result) {
      setAsking(false);
      void utils.rfp.briefRecipients.invalidate();
      if (result.success) setRunId(result.runId);
      else if (result.reason === 'empty') toast.warning('Nothing in this phase to send yet');
      else if (result.reason === 'no_email_connection') {
        toast.warning('Connect Gmail first', {
          description: 'The brief sends through your own email account.',
          ...offer('Connections', () => void navigate('/settings?section=connections')),
        });
      }
    },
  });
  // This is a hook as well, so it has to stay above both early returns and be called on every
  // render.
  if (!useSharesBriefs(workspaceId)) return null;
  // The key ties the edited text to one run, so it cannot carry over into the next brief.
  if (runId) return <BriefReview key={runId} runId={runId} onDone={() => setRunId(undefined)} />;
  return (
    <>
      <Button size="sm" variant="quiet" onClick={() => setAsking(true)}>
        <Mail />
        Email a brief
      </Button>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title="Email this phase as a brief"
        description="You read and approve the email before it leaves your Gmail."
        confirmLabel="Prepare email"
        pending={start.isPending}
        disabled={addressees.trim() === ''}
        onConfirm={() => start.mutate()}
      >
        <Field
          label="To"
          hint="Separate addresses with commas."
          error={start.error && errorText(start.error.message)}
          className="mt-3"
        >
          <Input value={addressees} onChange={({ target }) => setTyped(target.value)} />
        </Field>
      </ConfirmDialog>
    </>
  );
}

/**
 * Follows one run from preparation to the owner's decision. Polling brings the pending question,
 * its context fills the text field, and sending or cancelling hands control back through `onDone`.
 */
function BriefReview({ runId, onDone }: { runId: string; onDone: () => void }) {
  const [edited, setEdited] = useState<string>();
  const { data: run, error } = api.runs.getById.useQuery(
    { id: runId },
    {
      // Keeps asking while there is no data yet, and stops once the status is no longer one of
      // those in progress.
      refetchInterval: ({ state: { data } }) =>
        data && !IN_PROGRESS_RUN_STATUSES.has(data.status) ? false : REVIEW_POLL_MS,
    },
  );
  // `onDone` waits for the cancel to succeed; after an error the review stays open and can be used
  // again.
  const cancel = api.runs.cancel.useMutation({ onSuccess: onDone, onError: toastError });
  const send = api.runs.provideInput.useMutation({
    onSuccess() {
      toast.success('Approved — sending from your Gmail', {
        description: "It'll be in your Sent folder in a moment.",
      });
      onDone();
    },
    onError: toastError,
  });
  // Missing or unexpected input parses to undefined, which shows as still preparing instead of
  // throwing.
  const review = PendingInputSchema.safeParse(run?.pendingInput).data;
  const isOver = Boolean(run && !IN_PROGRESS_RUN_STATUSES.has(run.status));
  // Until the first edit the text follows the run; after it, polling no longer changes what the
  // owner sees, even if the field was emptied.
  const text = edited ?? textOf(review?.props.context) ?? '';
  // The whole text goes along even when unedited, packed with the decision into one JSON string.
  // The input id names the question being answered.
  const approve = (inputId: string) =>
    send.mutate({
      runId,
      inputId,
      answer: JSON.stringify({ decision: 'continue', answer: text }),
      origin: 'other',
    });

  // A run that is over hides the field and the send button even if it still carries a question.
  // The last button then only closes, where before it cancels the run.
  return (
    <section aria-label="Brief by email" className="w-full space-y-2 px-2.5 py-1.5 text-ui">
      {review && !isOver ? (
        <Field label={textOf(review.props.question) ?? 'Send this brief?'}>
          <TextArea
            rows={8}
            className="font-serif"
            value={text}
            onChange={({ target }) => setEdited(target.value)}
          />
        </Field>
      ) : (
        <p role="status" className="text-ink-2">
          {isOver
            ? 'This email is no longer waiting for you. Jobs shows what became of it.'
            : 'Preparing the email…'}
        </p>
      )}
      <Problem of={error} />
      <div className="flex gap-2">
        {review && !isOver && (
          <Button size="sm" variant="go" pending={send.isPending} onClick={() => approve(review.inputId)}>
            Send email
          </Button>
        )}
        <Button
          size="sm"
          variant="quiet"
          disabled={send.isPending || cancel.isPending}
          onClick={() => (isOver ? onDone() : cancel.mutate({ runId }))}
        >
          {isOver ? 'Close' : 'Don’t send'}
        </Button>
      </div>
    </section>
  );
}
