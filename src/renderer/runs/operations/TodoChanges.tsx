/*
 * Draws the Edit and Delete buttons of a to-do and the dialog that the pressed one opens. Edits
 * are held as unsent work under the to-do's id and laid over the stored text, so closing the
 * dialog or failing to save does not lose them. A save sends the id and the fields that differ.
 * Once either mutation succeeds, the dialog closes and the to-do queries are invalidated; a
 * failure leaves the dialog open and raises a toast.
 */
import { Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentEdits } from '#renderer/shell/unsentWork.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';

interface TodoText {
  id: string;
  title: string;
  description: string | null;
  dueDate: string | null;
}

/** Changes what a to-do says and when it is due, or removes it. */
export function TodoChanges({ todo }: { todo: TodoText }) {
  // One value for both dialogs, so they can't be open together; undefined means neither.
  const [open, setOpen] = useState<'edit' | 'delete'>();
  const close = () => setOpen(undefined);
  return (
    <div className="mt-1.5 -ml-2.5 flex gap-1">
      <Button size="sm" variant="quiet" onClick={() => setOpen('edit')}>
        <Pencil />
        Edit
      </Button>
      <Button size="sm" variant="quiet" onClick={() => setOpen('delete')}>
        <Trash2 />
        Delete
      </Button>
      {open === 'edit' && <EditTodo todo={todo} onClose={close} />}
      {open === 'delete' && <DeleteTodo todo={todo} onClose={close} />}
    </div>
  );
}

interface DialogProps {
  todo: TodoText;
  onClose: () => void;
}

function EditTodo({ todo, onClose }: DialogProps) {
  const { todos } = api.useUtils();
  // Holds the touched fields alone, so an untouched one keeps following the stored to-do. The id
  // in the key keeps the edits of two to-dos apart.
  const [edits, setEdits] = useUnsentEdits<Record<'title' | 'description' | 'dueDate', string>>(
    `to-do:${todo.id}`,
  );
  // Inputs need strings, so null becomes '' here. The same strings are what the edits are compared
  // with below.
  const stored = {
    title: todo.title,
    description: todo.description ?? '',
    // A date field knows days only.
    dueDate: todo.dueDate?.slice(0, 10) ?? '',
  };
  const { title, description, dueDate } = { ...stored, ...edits };
  const change = (next: typeof edits) => setEdits((edited) => ({ ...edited, ...next }));
  const save = api.todos.update.useMutation({
    onSuccess() {
      // The edits go once they are stored; left in place, they would cover later changes to the
      // same to-do.
      setEdits({});
      onClose();
      return todos.invalidate();
    },
    onError: toastError,
  });
  // A due date stored as 2030-01-05T09:00 is shown as 2030-01-05, and as long as that day stands
  // it is not sent, so the time survives. An emptied date is sent as null. A blank title counts as
  // a change too, but the form is disabled for it.
  const changed = {
    ...(title.trim() !== stored.title && { title: title.trim() }),
    ...(description !== stored.description && { description }),
    ...(dueDate !== stored.dueDate && { dueDate: dueDate || null }),
  };
  return (
    <FormDialog
      title="Edit to-do"
      submitLabel="Save"
      disabled={!title.trim() || Object.keys(changed).length === 0}
      pending={save.isPending}
      onSubmit={() => save.mutate({ id: todo.id, ...changed })}
      onClose={onClose}
    >
      <Field label="What is to be done">
        {/* With the cursor behind the words, so that one can be added. A dialog would select them all. */}
        <Input autoFocus value={title} onChange={({ target }) => change({ title: target.value })} />
      </Field>
      <Field label="Due (optional)">
        <Input type="date" value={dueDate} onChange={({ target }) => change({ dueDate: target.value })} />
      </Field>
      <Field label="Details (optional)">
        <TextArea value={description} onChange={({ target }) => change({ description: target.value })} />
      </Field>
    </FormDialog>
  );
}

function DeleteTodo({ todo: { id, title }, onClose }: DialogProps) {
  const workspaceId = useActiveProjectId();
  const { todos } = api.useUtils();
  const remove = api.todos.delete.useMutation({
    onSuccess() {
      onClose();
      return todos.invalidate();
    },
    onError: toastError,
  });
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={`Delete "${title}"?`}
      description="It can't be brought back. To keep it among what is done, close it instead."
      confirmLabel="Delete to-do"
      variant="danger"
      pending={remove.isPending}
      onConfirm={() => remove.mutate({ workspaceId, id })}
    />
  );
}
