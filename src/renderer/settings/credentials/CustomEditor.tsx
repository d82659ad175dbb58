/*
 * Edits and adds custom secrets, which are stored as named groups of fields and which workflows
 * fetch by name. Both forms save through the same upsert, one field per save. The editor works on
 * an existing name and stays open after a save, so that several fields can be entered in turn. The
 * add dialog asks for the name too and closes once the save succeeds. After each change the parent
 * is told to read the list again.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { MIN_SECRET_LENGTH, RemoveButton, SecretForm, SecretInput, toastRefusal } from './SecretForm.tsx';

interface CustomEditorProps {
  /**
   * Only the names of the fields are known here. The stored values are not part of it, so a value
   * can be replaced but not shown.
   */
  target: { name: string; fields: string[] };
  onChanged: () => void;
  onClose: () => void;
}

export function CustomEditor({ target: { name, fields }, onChanged, onClose }: CustomEditorProps) {
  // Starts at the first stored field, so typing just a value replaces that one. Another name in
  // the box adds a field beside it. The start value is taken once, on mount, and doesn't follow
  // `fields` when the list is read again.
  const [field, setField] = useState(fields[0] ?? 'apiKey');
  const [value, setValue] = useState('');
  const save = api.websiteCredentials.upsert.useMutation({
    onSuccess: () => {
      onChanged();
      // The field name stays in the box and only the secret is cleared, which also turns `dirty`
      // off and disables "Save" until a new value is typed.
      setValue('');
      toast.success('Credential saved');
    },
    onError: toastRefusal,
  });
  // Deletes the whole name with each of its fields; there is no removal of a single field here.
  const remove = api.websiteCredentials.delete.useMutation({
    onSuccess: () => {
      onChanged();
      // The credential is gone, so the editor has nothing left to show. Closing also clears
      // `focus` from the address. If it stayed there, the table would no longer find the row and
      // would open the add form for the deleted name.
      onClose();
      toast.success('Credential deleted');
    },
    onError: toastRefusal,
  });
  return (
    <>
      <div className="grid gap-1.5">
        <h3>Saved fields</h3>
        <p className="flex flex-wrap gap-1">
          {fields.map((stored) => (
            <Pill key={stored}>{stored}</Pill>
          ))}
        </p>
        <p className="text-ink-2">
          Referenced by workflows as{' '}
          <code className="font-mono text-small wrap-anywhere">{`use_credential('${name}')`}</code>.
        </p>
      </div>
      <SecretForm
        mutation={save}
        dirty={value !== ''}
        canSave={field.trim() !== '' && value.length >= MIN_SECRET_LENGTH}
        onSave={() => save.mutate({ name, field: field.trim(), value })}
        actions={
          <RemoveButton
            label="Remove"
            disabled={remove.isPending}
            onConfirm={() => remove.mutate({ name })}
            description={`Every field stored under "${name}" will be deleted. Workflows calling use_credential('${name}') will fail until you recreate it.`}
          />
        }
      >
        <h3>Add or replace a field</h3>
        <Field label="Field">
          <Input placeholder="Field name" value={field} onChange={(event) => setField(event.target.value)} />
        </Field>
        <Field label="Value">
          <SecretInput placeholder="New value (min 8 characters)" value={value} onChange={setValue} />
        </Field>
      </SecretForm>
    </>
  );
}

interface AddDialogProps {
  /**
   * The name that the address asked for, or an empty string when the dialog was opened by its
   * button. It is read on mount only and can be edited freely.
   */
  initialName: string;
  onClose: () => void;
  onSaved: () => void;
}

export function AddCustomCredentialDialog({ initialName, onClose, onSaved }: AddDialogProps) {
  const [name, setName] = useState(initialName);
  const [field, setField] = useState('apiKey');
  const [value, setValue] = useState('');
  const { data: stored } = api.websiteCredentials.list.useQuery();
  // True only when both the name and the field match after trimming. With `apiKey` stored under
  // `supplier-portal`, entering that pair shows the hint, while `password` under the same name
  // doesn't. It is a notice and doesn't block saving. Until the list has loaded it is undefined,
  // and no hint appears.
  const isTaken = stored?.some((one) => one.name === name.trim() && one.fields.includes(field.trim()));
  const save = api.websiteCredentials.upsert.useMutation({
    // The typed secret needs no clearing here, because closing unmounts the dialog and its state
    // goes with it. A refused save leaves the dialog open with its input.
    onSuccess: () => {
      onSaved();
      onClose();
      toast.success('Credential saved');
    },
    onError: toastRefusal,
  });
  return (
    <Dialog
      side
      open
      onOpenChange={onClose}
      title="Add credential"
      description={
        <>
          A named secret your workflows reference with{' '}
          <code className="font-mono text-small">use_credential(...)</code>. Model and data-source keys are
          already listed in the table — open their row instead.
        </>
      }
    >
      <SecretForm
        mutation={save}
        canSave={name.trim() !== '' && field.trim() !== '' && value.length >= MIN_SECRET_LENGTH}
        onSave={() => save.mutate({ name: name.trim(), field: field.trim(), value })}
        actions={
          <Button variant="quiet" onClick={onClose}>
            Cancel
          </Button>
        }
      >
        <Field label="Name">
          <Input
            autoFocus
            placeholder="e.g. supplier-portal"
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
        <Field label="Field">
          <Input placeholder="e.g. apiKey" value={field} onChange={(event) => setField(event.target.value)} />
        </Field>
        <Field label="Value" hint={isTaken && 'Replaces the value that is stored under this name and field.'}>
          <SecretInput placeholder="Paste the secret (min 8 characters)" value={value} onChange={setValue} />
        </Field>
      </SecretForm>
    </Dialog>
  );
}
