/*
 * Holds the two dialogs for company facts: one adds or edits a labelled value, the other edits an
 * entity's name and note. Each exported dialog mounts its form only while it is given something to
 * edit. The forms keep their text through useUnsentText, send a mutation and share FactForm for
 * the frame, the pending state and the error. whenSaved fixes what follows a success.
 */
import type { ComponentProps } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';

export interface FactDraft {
  label: string;
  value: string;
  /** Of the fact that is edited. Without it a fact is added. */
  factKey?: string;
}

/**
 * The part of an entity that the form needs. Entities from the listFacts query are passed in
 * directly.
 */
export interface CompanyFact {
  id: string;
  name: string;
  summary: string | null;
}

interface Host {
  workspaceId: string;
  onClose: () => void;
  onSaved: () => void;
}

/** What the store keeps of each. */
const MAX_LABEL_CHARS = 80;
/**
 * Both limits are set as maxLength, which holds back typing in the inputs of AboutFactForm.
 */
const MAX_VALUE_CHARS = 1000;

/** Closed while there is no draft. */
export function FactDialog({ draft, ...host }: Host & { draft: FactDraft | null }) {
  // The key is made of the whole draft, so a draft with any other text or factKey mounts a new
  // form instead of reusing the state of the last one.
  return draft && <AboutFactForm key={JSON.stringify(draft)} draft={draft} {...host} />;
}

/** Closed while there is no fact. */
export function EditFactDialog({ fact, ...host }: Host & { fact: CompanyFact | null }) {
  // Keyed by id alone, so new wording for the same entity doesn't remount an open form.
  return fact && <EntityFactForm key={fact.id} fact={fact} {...host} />;
}

/**
 * Resets the text first, while the form is still mounted, then closes it, then lets the host
 * refresh. None of this runs on failure, so the dialog stays open with the typed text and the
 * error.
 */
const whenSaved = ({ onClose, onSaved }: Omit<Host, 'workspaceId'>, forget: () => void) => ({
  onSuccess: () => {
    forget();
    onClose();
    onSaved();
  },
});

function AboutFactForm({ draft, workspaceId, ...host }: Host & { draft: FactDraft }) {
  const { factKey } = draft;
  // Names the kept text. An existing fact goes by its factKey. A new one starts with an empty
  // label, so its fields are called "fact::label" and "fact::value".
  const field = `fact:${factKey ?? draft.label}`;
  const [label, setLabel] = useUnsentText(`${field}:label`, draft.label);
  const [value, setValue] = useUnsentText(`${field}:value`, draft.value);
  const saving = api.companyState.saveAboutFact.useMutation(
    whenSaved(host, () => {
      setLabel(draft.label);
      setValue(draft.value);
    }),
  );
  // Trimmed once, for both the check and the request: a label of spaces becomes empty and disables
  // the button. factKey is left out entirely when a fact is added.
  const input = { workspaceId, label: label.trim(), value: value.trim(), ...(factKey && { factKey }) };
  return (
    <FactForm
      title={factKey ? 'Edit fact' : 'Add a fact'}
      description="Every agent gets this as something you've confirmed, so keep it true."
      submitLabel={factKey ? 'Save' : 'Add'}
      disabled={!input.label || !input.value}
      saving={saving}
      onSubmit={() => saving.mutate(input)}
      onClose={host.onClose}
    >
      <Field label="What it is">
        <Input
          placeholder="e.g. Payment terms"
          maxLength={MAX_LABEL_CHARS}
          value={label}
          onChange={(event) => setLabel(event.target.value)}
        />
      </Field>
      <Field label="Value">
        <Input
          placeholder="e.g. Net 30 for public agencies"
          maxLength={MAX_VALUE_CHARS}
          value={value}
          onChange={(event) => setValue(event.target.value)}
        />
      </Field>
    </FactForm>
  );
}

function EntityFactForm({ fact, workspaceId, ...host }: Host & { fact: CompanyFact }) {
  const [name, setName] = useUnsentText(`fact:${fact.id}:name`, fact.name);
  // A missing summary is edited as an empty string. Submitting turns an empty or blank note back
  // into null.
  const [note, setNote] = useUnsentText(`fact:${fact.id}:note`, fact.summary ?? '');
  const saving = api.companyState.edit.useMutation(
    whenSaved(host, () => {
      setName(fact.name);
      setNote(fact.summary ?? '');
    }),
  );
  return (
    <FactForm
      title="Edit fact"
      description="Fix the wording agents will use. Tavrin keeps the old wording so it won't suggest it again as a new fact."
      submitLabel="Save"
      disabled={!name.trim()}
      saving={saving}
      onSubmit={() =>
        saving.mutate({ workspaceId, entityId: fact.id, name: name.trim(), note: note.trim() || null })
      }
      onClose={host.onClose}
    >
      <Field label="Name">
        <Input value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
      <Field
        label={
          <>
            Note <span className="font-normal text-ink-3">(optional)</span>
          </>
        }
      >
        <TextArea
          rows={2}
          placeholder="Anything an agent should know about it"
          value={note}
          onChange={(event) => setNote(event.target.value)}
        />
      </Field>
    </FactForm>
  );
}

interface FactFormProps extends Pick<
  ComponentProps<typeof FormDialog>,
  'title' | 'description' | 'submitLabel' | 'disabled' | 'onSubmit' | 'onClose' | 'children'
> {
  /**
   * Just the two fields of a mutation that the frame reads, so either form can pass its whole
   * mutation object.
   */
  saving: { isPending: boolean; error: { message: string } | null };
}

/**
 * The error is shown inside the dialog, beside the text that has to be corrected or sent again.
 */
const FactForm = ({ saving: { isPending, error }, children, ...dialog }: FactFormProps) => (
  <FormDialog {...dialog} pending={isPending}>
    {children}
    {error && (
      <p role="alert" className="text-ui text-failed-ink">
        {error.message}
      </p>
    )}
  </FormDialog>
);
