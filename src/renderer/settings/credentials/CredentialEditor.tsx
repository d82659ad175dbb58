/*
 * Shows one credential in a side dialog, with what is wrong with it, the form that changes it and
 * the workflows that use it. The row's `target.type` picks the form: provider keys and data
 * sources are handled here, custom secrets in their own editor. Each form keeps what is typed in
 * local state and sends it through a mutation. It then calls `onChanged`, and the parent reads the
 * credentials again and passes down a new row. The stored secret itself never reaches these forms,
 * which get at most a masked form or the names of the stored fields.
 */
import { useState } from 'react';
import { Link } from 'react-router';
import { toast } from 'sonner';
import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import {
  counted,
  KIND_LABELS,
  needsAttention,
  STATUS_LABELS,
  type CredentialRow,
  type ProviderStatus,
  type SourceEntry,
} from './credentialRows.ts';
import { CustomEditor } from './CustomEditor.tsx';
import { MIN_SECRET_LENGTH, RemoveButton, SecretForm, SecretInput, toastRefusal } from './SecretForm.tsx';

/**
 * Looked up just for rows whose status is `managed`. There is no text for `custom`, since such a
 * row always has the status `ok`.
 */
const MANAGED_NOTICES: Partial<Record<CredentialRow['kind'], string>> = {
  model:
    "Its requests run through Tavrin's managed model access, so no key is needed. With your own key they go to the provider directly.",
  tool: "Searches run through Tavrin's shared key, under a quota per hour and per day. Your own key lifts it.",
  source: "Running on Tavrin's shared key — no key needed to start. Add your own to remove the daily cap.",
};

/**
 * Gives the text of the red box, or null for no box. A failed row shows its own note, which is
 * null when the check gave no error text.
 */
function problemOf(row: CredentialRow): string | null {
  if (row.status === 'failed' || !needsAttention(row)) return row.note;
  // From here on the status is `off` and the row needs attention, so it is either required or used
  // by at least one workflow. The count is therefore never 0: a source without a key that two
  // workflows use gives "2 workflows will fail without this key."
  return row.required
    ? 'Tavrin needs this key to run anything. A key of OpenAI or Google does as well, or an account with managed model access.'
    : `${counted(row.usedBy.length, 'workflow')} will fail without this key.`;
}

interface CredentialEditorProps {
  row: CredentialRow;
  workspaceId: string;
  onChanged: () => void;
  onClose: () => void;
}

/**
 * Open for as long as it is mounted; closing is left to the parent through `onClose`. The parent
 * should key it by row id, because the forms below hold typed secrets in state that must not carry
 * over to another credential.
 */
export function CredentialEditor({ row, workspaceId, onChanged, onClose }: CredentialEditorProps) {
  const { target } = row;
  const problem = problemOf(row);
  return (
    <Dialog
      side
      open
      onOpenChange={onClose}
      title={row.name}
      description={`${KIND_LABELS[row.kind]} · ${STATUS_LABELS[row.status]}`}
    >
      <div className="grid gap-4 text-ui">
        {problem && <p className="rounded-2 bg-failed-tint p-3 wrap-anywhere text-failed-ink">{problem}</p>}
        {row.status === 'managed' && <p className="rounded-2 bg-well p-3">{MANAGED_NOTICES[row.kind]}</p>}
        {target.type === 'provider' && <ProviderEditor target={target} onChanged={onChanged} />}
        {target.type === 'source' && (
          <SourceEditor target={target} workspaceId={workspaceId} onChanged={onChanged} />
        )}
        {target.type === 'custom' && <CustomEditor target={target} onChanged={onChanged} onClose={onClose} />}
        {row.usedBy.length > 0 && (
          <div className="flex flex-wrap gap-1.5">
            <h3 className="w-full">Used by</h3>
            {row.usedBy.map(({ id, name }) => (
              <Pill key={id}>
                <Link to={`/playbooks/${encodeURIComponent(id)}`} className="underline">
                  {name}
                </Link>
              </Pill>
            ))}
          </div>
        )}
        <p className="text-small text-ink-3">
          Stored encrypted in your OS keychain. Tavrin never includes this value in a prompt.
        </p>
      </div>
    </Dialog>
  );
}

function ProviderEditor({ target, onChanged }: { target: ProviderStatus; onChanged: () => void }) {
  const { provider, name, isSet, masked, helpUrl } = target;
  const [key, setKey] = useState('');
  // Both calls can succeed and still answer with `ok: false`, which means that the key was turned
  // down. The toast is kept for `ok: true`.
  const tellAccepted = ({ ok }: { ok: boolean }) => ok && toast.success(`${name} accepted your key`);
  // Checks the key that is already stored, not the one in the field. The rows are read again on
  // failure too, so that a new verdict shows in the status and in "Last checked".
  const test = api.settings.testApiKey.useMutation({
    onSuccess: tellAccepted,
    onError: toastRefusal,
    onSettled: onChanged,
  });
  const save = api.settings.tryApiKey.useMutation({
    // Runs for a refused key as well, as long as the call itself came through. The field is
    // emptied and the rows are read again in both cases; only the toast depends on the verdict.
    // When the call fails, `onError` runs instead and the typed key stays for another try.
    onSuccess(verdict) {
      setKey('');
      onChanged();
      tellAccepted(verdict);
    },
    onError: toastRefusal,
  });
  const remove = api.settings.deleteApiKey.useMutation({
    onSuccess: () => {
      onChanged();
      // Puts the save mutation back to idle, so that the feedback under the form no longer speaks
      // of a key that is gone.
      save.reset();
      toast.success('Key removed');
    },
    onError: toastRefusal,
  });
  // "Test key" and "Remove key" exist only while a key is stored. Testing waits for a running
  // save, and removing waits for a running test, save or removal, so that a key is not deleted in
  // the middle of its own check.
  return (
    <SecretForm
      mutation={save}
      dirty={key !== ''}
      canSave={key.trim() !== ''}
      onSave={() => save.mutate({ provider, key })}
      actions={
        isSet && (
          <>
            <Button
              pending={test.isPending}
              disabled={save.isPending}
              onClick={() => test.mutate({ provider })}
            >
              Test key
            </Button>
            <RemoveButton
              label="Remove key"
              disabled={remove.isPending || test.isPending || save.isPending}
              onConfirm={() => remove.mutate({ provider })}
              description={`Work that needs your ${name} key will fail until you add one again.`}
            />
          </>
        )
      }
    >
      <Field label={isSet ? 'Replace the key' : 'API key'} hint={masked && `Stored now: ${masked}`}>
        <SecretInput placeholder="Paste the key" value={key} onChange={setKey} />
      </Field>
      <ExternalLink url={helpUrl} marked className="w-fit text-small">
        Get a key from {name}
      </ExternalLink>
    </SecretForm>
  );
}

/**
 * Edits the fields of one data source. Which inputs appear comes from `credentialFields`, while
 * `storedFields` only says which of them already have a value.
 */
function SourceEditor({
  target,
  workspaceId,
  onChanged,
}: {
  target: SourceEntry;
  workspaceId: string;
  onChanged: () => void;
}) {
  const { mcpId, sourceTypeId, label, credentialFields, storedFields, homepageUrl } = target;
  // A source is identified by these three ids together, and saving and deleting must name the same
  // one.
  const source = { workspaceId, mcpId, sourceTypeId };
  // Holds just the fields that were touched, by field key. A field that was typed in and then
  // cleared stays here as an empty string, and the filter below drops it.
  const [values, setValues] = useState<Record<string, string>>({});
  // A field that is left empty keeps what is stored.
  const typed = Object.entries(values).filter(([, value]) => value !== '');
  const save = api.playbookSources.saveCredentials.useMutation({
    onSuccess: () => {
      onChanged();
      // Emptied only after a success, so a refused save leaves the typed values in place to be
      // corrected.
      setValues({});
      toast.success('Credential saved');
    },
    onError: toastRefusal,
  });
  const remove = api.playbookSources.deleteCredentials.useMutation({
    onSuccess: () => {
      onChanged();
      save.reset();
      toast.success('Credential deleted');
    },
    onError: toastRefusal,
  });
  // One short value blocks the whole save: with 8 characters in one field and 3 in another,
  // nothing can be sent until the second is longer or empty. With just the first filled in,
  // `credentials` holds that one key. Removing works on the whole source, not on a single field.
  return (
    <SecretForm
      mutation={save}
      dirty={typed.length > 0}
      canSave={typed.length > 0 && typed.every(([, value]) => value.length >= MIN_SECRET_LENGTH)}
      onSave={() => save.mutate({ ...source, credentials: Object.fromEntries(typed) })}
      actions={
        storedFields.length > 0 && (
          <RemoveButton
            label="Remove"
            disabled={remove.isPending}
            onConfirm={() => remove.mutate(source)}
            description={`Every field stored for ${label} will be deleted.`}
          />
        )
      }
    >
      {credentialFields.map((field) => (
        <Field
          key={field.key}
          label={field.label}
          hint={storedFields.includes(field.key) && 'Saved. Leave it empty to keep it.'}
        >
          <SecretInput
            placeholder="New value (min 8 characters)"
            value={values[field.key] ?? ''}
            onChange={(value) => setValues({ ...values, [field.key]: value })}
          />
        </Field>
      ))}
      {homepageUrl && (
        <ExternalLink url={homepageUrl} marked className="w-fit text-small">
          Get a key from {label}
        </ExternalLink>
      )}
    </SecretForm>
  );
}
