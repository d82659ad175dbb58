/*
 * Deletes a workspace once its name has been typed, and with it the texts that were typed there
 * and not sent. The form's submit handler starts the deletion, which runs through `changeProject`;
 * while it is pending, the dialog can't be dismissed. A failed deletion leaves the dialog open
 * with the error at the field.
 */
import { useId, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { forgetUnsentOfWorkspace } from '../unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { changeProject } from './projectChangeGuard.ts';
import { useEnterWorkspace } from './useEnterWorkspace.ts';
import type { Workspace } from './useWorkspaces.ts';

const LOST = [
  'Rooms, chats and the history of all work',
  'Documents and every file in its folder',
  'Knowledge and what agents remember',
  'Agents, workflows and their schedules',
];

interface DeleteWorkspaceDialogProps {
  workspace: Workspace;
  onClose: () => void;
}

/** Says what will be lost, and waits for the workspace's name. */
export function DeleteWorkspaceDialog({ workspace: { id, name }, onClose }: DeleteWorkspaceDialogProps) {
  // Ties the delete button to the form: it is drawn among the dialog's actions, outside the form
  // element, and submits it by this id.
  const formId = useId();
  const [typed, setTyped] = useState('');
  const enterWorkspace = useEnterWorkspace();
  const utils = api.useUtils();
  const { mutateAsync: remove, isPending, error } = api.projects.delete.useMutation();
  // Spaces around either name don't count, but upper and lower case do: " Offers " confirms
  // "Offers", "offers" does not.
  const isConfirmed = typed.trim() === name.trim();
  const confirm = () =>
    changeProject(async () => {
      const { switchedTo } = await remove({ id });
      // Only after the deletion has succeeded, because what was typed can't be brought back if the
      // workspace stays.
      forgetUnsentOfWorkspace(id);
      onClose();
      // Without a workspace to switch to, the window stays where it is and only the project
      // queries are marked stale, so that lists drop the deleted one.
      if (switchedTo) enterWorkspace(switchedTo);
      else await utils.projects.invalidate();
    });
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && !isPending && onClose()}
      title={`Delete “${name}”?`}
      description="This cannot be undone. What goes with the workspace:"
      actions={
        <>
          <Button type="submit" form={formId} variant="danger" pending={isPending} disabled={!isConfirmed}>
            Delete workspace
          </Button>
          <Button variant="quiet" onClick={onClose} disabled={isPending}>
            Cancel
          </Button>
        </>
      }
    >
      <ul className="list-disc pl-4.5 text-ui text-ink-2">
        {LOST.map((what) => (
          <li key={what}>{what}</li>
        ))}
      </ul>
      <p className="mt-2 text-ui text-ink-2">The activity log keeps a record of the deletion.</p>
      <form
        id={formId}
        className="mt-4"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // The field shows why it failed.
          if (isConfirmed && !isPending) void confirm().catch(() => {});
        }}
      >
        <Field label={`Type “${name}” to confirm`} error={error?.message}>
          <Input
            autoFocus
            autoComplete="off"
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        </Field>
      </form>
    </Dialog>
  );
}
