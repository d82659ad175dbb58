/*
 * Asks first whether this installation can send feedback, then shows either a form or a notice
 * that offers the diagnostics to copy instead. The form sends trimmed text and closes itself only
 * once the sending has succeeded. Both ways out go through the caller's `onClose`, as the dialogs
 * hold no open state of their own.
 */
import { ClipboardCopy } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { useSignInStatus } from '../sign-in/useSignIn.ts';
import { useUnsentText } from '../unsentWork.ts';
import { useCopyDiagnostics } from './useCopyDiagnostics.ts';

const CATEGORIES = [
  { value: 'problem', label: 'Something went wrong' },
  { value: 'idea', label: 'An idea' },
  { value: 'other', label: 'Something else' },
] as const;
/**
 * Taken from the list above, so a new entry there widens the type as well.
 */
type Category = (typeof CATEGORIES)[number]['value'];

/**
 * The text area counts what is typed, including spaces at the ends that are trimmed before
 * sending.
 */
const MAX_LENGTH = 5000;

/** The owner's own words to whoever makes Tavrin. */
export function FeedbackDialog({ onClose }: { onClose: () => void }) {
  const { data: canSend, isPending } = api.feedback.canSend.useQuery();
  // Nothing is drawn until the answer is there, so the form does not flash up before the notice.
  if (isPending) return null;
  // Compared with `false` on purpose: if the question itself fails there is no answer, and the
  // form is shown.
  return canSend === false ? <NowhereToSend onClose={onClose} /> : <FeedbackForm onClose={onClose} />;
}

function NowhereToSend({ onClose }: { onClose: () => void }) {
  const { copy, isCopying } = useCopyDiagnostics('Diagnostics copied.');
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      title="Feedback can't be sent from here"
      description="This installation of Tavrin has nowhere to send feedback. Write to whoever set Tavrin up for you; the diagnostics help them find a fault."
      actions={
        <Button pending={isCopying} onClick={() => void copy()}>
          {!isCopying && <ClipboardCopy />}
          Copy diagnostics
        </Button>
      }
    />
  );
}

function FeedbackForm({ onClose }: { onClose: () => void }) {
  const { data: status } = useSignInStatus();
  const [category, setCategory] = useState<Category>('problem');
  // The text is emptied only after a successful sending, so a failed one leaves it in the field
  // beside the error.
  const [message, setMessage] = useUnsentText('feedback');
  // The account's address is only the starting value. A status that arrives later does not
  // overwrite what stands in the field.
  const [email, setEmail] = useState(status?.user?.email ?? '');
  const { copy, isCopying } = useCopyDiagnostics();
  const submit = api.feedback.submit.useMutation({
    onSuccess: () => {
      toast.success('Thank you. Your feedback is on its way.');
      // Emptied before closing, so that the message just sent is not offered again as unsent.
      setMessage('');
      onClose();
    },
  });
  // A message of nothing but spaces becomes empty here and keeps the button disabled.
  const text = message.trim();
  // An empty address is left out of the request altogether, not sent as an empty string.
  const address = email.trim();
  return (
    <FormDialog
      title="Send feedback"
      description="The people behind Tavrin get it, with your version and system."
      submitLabel="Send feedback"
      variant="go"
      disabled={!text}
      pending={submit.isPending}
      onSubmit={() => submit.mutate({ category, message: text, ...(address && { email: address }) })}
      onClose={onClose}
      moreActions={
        <Button variant="quiet" className="ml-auto" pending={isCopying} onClick={() => void copy()}>
          {!isCopying && <ClipboardCopy />}
          Copy diagnostics
        </Button>
      }
    >
      <Field label="Message" error={submit.error?.message}>
        <TextArea
          autoFocus
          rows={5}
          maxLength={MAX_LENGTH}
          value={message}
          onChange={({ target }) => setMessage(target.value)}
        />
      </Field>
      <Field label="About">
        <Select options={CATEGORIES} value={category} onValueChange={setCategory} />
      </Field>
      <Field label="Your email" hint="Only if you would like an answer.">
        <Input type="email" value={email} onChange={({ target }) => setEmail(target.value)} />
      </Field>
    </FormDialog>
  );
}
