import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { KeyFields, useKeyEntry } from './KeyFields.tsx';

interface ApiKeyDialogProps {
  title?: string;
  onClose: () => void;
  onSaved?: () => void;
}

/** Takes the owner's key for an AI provider, and tries it before it closes. */
export function ApiKeyDialog({ title = 'Add an AI key', onClose, onSaved }: ApiKeyDialogProps) {
  const entry = useKeyEntry(() => {
    onClose();
    onSaved?.();
  });
  return (
    <FormDialog
      title={title}
      description="Agents think with a model of an AI provider, which bills you for what they use. The key stays on this computer."
      submitLabel="Save"
      disabled={!entry.isReady}
      pending={entry.isSaving}
      onSubmit={entry.save}
      onClose={onClose}
    >
      <KeyFields entry={entry} autoFocus />
    </FormDialog>
  );
}

/** The way on where an answer needs a key of the owner's. */
export function ApiKeyButton() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button size="sm" onClick={() => setOpen(true)}>
        Enter a key
      </Button>
      {isOpen && <ApiKeyDialog onClose={() => setOpen(false)} />}
    </>
  );
}
