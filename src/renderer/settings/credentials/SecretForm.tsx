/*
 * The shared parts of the credential editors: a masked input, a removal button that asks first,
 * and a form with its save button and feedback. The typed values and the mutations belong to the
 * callers. These parts hold just what is visible, such as whether a value is shown or a question
 * is open.
 */
import { Eye, EyeOff } from 'lucide-react';
import { useState, type ComponentProps, type ReactNode } from 'react';
import { toast } from 'sonner';
import { errorText, SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';

/**
 * Counted in characters of the untrimmed value. The placeholders of the inputs spell out the 8 as
 * text, so they have to change along with it.
 */
export const MIN_SECRET_LENGTH = 8;

export const toastRefusal = ({ message }: { message: string }) => void toast.error(errorText(message));

interface SecretInputProps {
  value: string;
  onChange: (value: string) => void;
  placeholder: string;
}

export function SecretInput({ value, onChange, placeholder }: SecretInputProps) {
  // Each input starts masked and has its own switch, so showing one value leaves the others
  // hidden.
  const [isPlain, setPlain] = useState(false);
  return (
    <div className="relative">
      <Input
        type={isPlain ? 'text' : 'password'}
        autoComplete="off"
        spellCheck={false}
        className="pr-9 font-mono placeholder:font-sans"
        value={value}
        placeholder={placeholder}
        onChange={(event) => onChange(event.target.value)}
      />
      <IconButton
        icon={isPlain ? EyeOff : Eye}
        label={isPlain ? 'Hide value' : 'Show value'}
        className="absolute top-0.5 right-0.5"
        onClick={() => setPlain(!isPlain)}
      />
    </div>
  );
}

interface RemoveButtonProps {
  label: string;
  description: string;
  onConfirm: () => void;
  /**
   * Locks the button that opens the question, not the confirmation inside it.
   */
  disabled: boolean;
}

export function RemoveButton({ label, description, onConfirm, disabled }: RemoveButtonProps) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Button className="ml-auto text-failed-ink" disabled={disabled} onClick={() => setOpen(true)}>
        {label}
      </Button>
      <ConfirmDialog
        open={open}
        onOpenChange={setOpen}
        title="Remove this credential?"
        description={description}
        confirmLabel="Remove"
        variant="danger"
        onConfirm={() => {
          // Closes the question before the removal starts, so it doesn't wait for the result. A
          // failure has to be reported by the caller, which the editors do with a toast.
          setOpen(false);
          onConfirm();
        }}
      />
    </>
  );
}

/**
 * Takes over the props of the feedback line, so `mutation` and `dirty` are passed on to it. The
 * same mutation also puts "Save" into its pending state.
 */
interface SecretFormProps extends ComponentProps<typeof SettingFeedback> {
  canSave: boolean;
  onSave: () => void;
  /** The buttons beside "Save". */
  actions?: ReactNode;
  children: ReactNode;
}

/** Enter in any of its fields saves. */
export function SecretForm({ canSave, onSave, actions, children, mutation, dirty }: SecretFormProps) {
  return (
    <form
      className="grid gap-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Guards the submit itself and not just the button, so pressing Enter again during a
        // running save doesn't send the secret twice.
        if (canSave && !mutation.isPending) onSave();
      }}
    >
      {children}
      <div className="flex flex-wrap gap-2">
        <Button type="submit" variant="accent" disabled={!canSave} pending={mutation.isPending}>
          Save
        </Button>
        {actions}
      </div>
      <SettingFeedback mutation={mutation} dirty={dirty} />
    </form>
  );
}
