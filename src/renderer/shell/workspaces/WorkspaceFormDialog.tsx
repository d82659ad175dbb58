import { useId, useState, type ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { WorkspaceLookFields, type WorkspaceLook } from './WorkspaceLookFields.tsx';

export interface WorkspaceFields extends WorkspaceLook {
  name: string;
}

interface WorkspaceFormDialogProps {
  title: string;
  description?: string;
  initial: WorkspaceFields;
  saveLabel: string;
  pending: boolean;
  /** Why the last attempt to save failed. */
  error: string | undefined;
  onSave: (fields: WorkspaceFields) => void;
  onClose: () => void;
  /** Further buttons, after the way out. */
  moreActions?: ReactNode;
}

/** What the owner calls a workspace, and how they tell it from the others. */
export function WorkspaceFormDialog({
  title,
  description,
  initial,
  saveLabel,
  pending,
  error,
  onSave,
  onClose,
  moreActions,
}: WorkspaceFormDialogProps) {
  const formId = useId();
  const [fields, setFields] = useState(initial);
  const change = (changed: Partial<WorkspaceFields>) => setFields({ ...fields, ...changed });
  const name = fields.name.trim();
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      title={title}
      description={description}
      actions={
        <>
          <Button type="submit" form={formId} variant="accent" pending={pending} disabled={!name}>
            {saveLabel}
          </Button>
          <Button onClick={onClose}>Cancel</Button>
          {moreActions}
        </>
      }
    >
      <form
        id={formId}
        className="grid gap-4 pt-1"
        onSubmit={(event) => {
          event.preventDefault();
          if (name) onSave({ ...fields, name });
        }}
      >
        <Field label="Name" error={error}>
          <Input
            autoFocus
            maxLength={80}
            value={fields.name}
            onChange={(event) => change({ name: event.target.value })}
          />
        </Field>
        <WorkspaceLookFields {...fields} onChange={change} />
      </form>
    </Dialog>
  );
}
