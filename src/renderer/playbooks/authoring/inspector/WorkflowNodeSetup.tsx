/*
 * Edits the settings of one plan step through a form whose fields come from the configuration it
 * queries. That configuration is handed to the store, which owns the draft; the fields read their
 * values from the draft and write each change back by key, and saving and reloading are the
 * store's work too. A new graph revision or a change in editability causes the configuration to be
 * read again. Each field's type then decides between a select, a text area and an input.
 */
import { useEffect, useEffectEvent } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { Label } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import type { ConfigurationField } from '#shared/schemas/stepConfiguration.ts';
import {
  fieldId,
  formFields,
  isWorkflowDraftDirty,
  TOOL_PREFIX,
  type SetupDraftStore,
} from './setupDrafts.ts';

/**
 * Used for the onEmpty field alone. Partial makes a lookup possibly undefined, and an option
 * without words is shown as it is.
 */
const ON_EMPTY_WORDS: Partial<Record<string, string>> = {
  continue: 'Continue',
  skip_downstream: 'Skip the steps that follow',
  fail: 'Fail the run',
};

export function WorkflowNodeSetup({ step, store }: { step: PlanStepView; store: SetupDraftStore }) {
  const { key, label } = step;
  // With a stale time of 0, cached data is shown but fetched anew whenever the form mounts.
  const query = api.authoring.getStepConfigurationSchema.useQuery(store.inputOf(key), { staleTime: 0 });
  const { data: configuration, refetch } = query;
  // Undefined until the store has made a draft for this key; the loading rows below cover that
  // gap.
  const draft = store.drafts.get(key);

  // The graph is read again on every event of the session, and is editable under the same rules.
  const graph = api.authoring.getWorkflowGraph.useQuery(store.session).data;
  // Joining both into a string lets the effect compare by value. Going from "7:true" to "7:false"
  // triggers a read although the revision is the same, while a new graph object with equal values
  // does not.
  const graphState = graph && `${graph.revision}:${graph.editable}`;
  useEffect(() => {
    // With cancelRefetch off, a request already under way is joined and not aborted, so the first
    // run does not double the initial fetch.
    if (graphState) void refetch({ cancelRefetch: false });
  }, [graphState, refetch]);

  // An effect event sees the latest store, key and label without making them dependencies. It may
  // be called only from effects.
  const follow = useEffectEvent(() => configuration && store.follow(key, label, configuration));
  // Also runs when the draft object changes, so the store can set each new draft against the
  // configuration. follow has to settle: if it replaced the draft on every call, this effect would
  // keep running.
  useEffect(() => {
    follow();
  }, [configuration, draft]);

  // An error takes over only while there is no configuration. If a later refetch fails, the form
  // and its unsaved edits stay on screen.
  if (!configuration && query.error)
    return <ErrorState text={query.error.message} onRetry={() => void refetch()} />;
  if (!configuration || !draft) return <LoadingRows />;
  const { editable, reason } = configuration;
  const fields = formFields(configuration);
  const isBusy = draft.saving || store.reloading;
  // Unsaved edits keep the bar with the buttons visible even when the configuration offers no
  // fields, so they can still be discarded.
  const isDirty = isWorkflowDraftDirty(draft);
  return (
    <form
      noValidate
      onSubmit={(event) => {
        // Stops the browser's own submission. As the form is noValidate, required marks and number
        // limits do not hold back the save.
        event.preventDefault();
        void store.save(key);
      }}
    >
      <div className="grid grid-cols-1 gap-3 p-4">
        {!editable && reason && <p className="rounded-2 bg-well p-2.5 text-ui text-ink-2">{reason}</p>}
        {fields.map((field) => (
          <WorkflowStepField
            key={field.key}
            field={field}
            value={draft.values[field.key]}
            disabled={!editable || isBusy}
            onChange={(value) => store.setValue(key, field.key, value)}
          />
        ))}
      </div>
      {(fields.length > 0 || isDirty) && (
        <div className="sticky bottom-0 grid gap-2 border-t border-line bg-sheet px-4 py-2.5 text-ui">
          {draft.error && (
            <p role="alert" className="text-failed-ink">
              {draft.error}
            </p>
          )}
          {draft.notice && (
            <p role="status" className="text-ink-2">
              {draft.notice}
            </p>
          )}
          <div className="flex gap-2">
            <Button
              type="submit"
              size="sm"
              variant={isDirty ? 'accent' : 'outline'}
              pending={draft.saving}
              disabled={!editable || store.reloading}
            >
              Save changes
            </Button>
            <Button size="sm" variant="quiet" disabled={isBusy} onClick={() => void store.reload(key, label)}>
              {isDirty ? 'Discard and reload' : 'Reload'}
            </Button>
          </div>
        </div>
      )}
    </form>
  );
}

interface FieldProps {
  field: ConfigurationField;
  /**
   * Unknown because one component serves every type; each branch of FieldControl checks or
   * compares the value before showing it.
   */
  value: unknown;
  disabled: boolean;
  onChange: (value: unknown) => void;
}

function WorkflowStepField(props: FieldProps) {
  // The label and the control both derive their id from the field's key, which is what ties them
  // together.
  const { key, label, required } = props.field;
  return (
    <div className="grid grid-cols-1 gap-1">
      <Label htmlFor={fieldId(key)}>{required ? `${label} *` : label}</Label>
      <FieldControl {...props} />
    </div>
  );
}

function FieldControl({ field, value, disabled, onChange }: FieldProps) {
  const { key, type, required } = field;
  const control = { id: fieldId(key), disabled };
  // Tool fields are cleared to undefined, in the select as in the text inputs.
  const isToolField = key.startsWith(TOOL_PREFIX);
  if (type === 'enum' || type === 'boolean') {
    const isBoolean = type === 'boolean';
    // Pairs of label and real value, so a choice can hand back true or false where the Select
    // itself deals in strings.
    const offered: [string, unknown][] = isBoolean
      ? [
          ['Yes', true],
          ['No', false],
        ]
      : (field.options ?? []).map((option) => [
          (key === 'onEmpty' && ON_EMPTY_WORDS[option]) || option,
          option,
        ]);
    const choices = required
      ? offered
      : [['Not set', isToolField || isBoolean ? undefined : ''] as const, ...offered];
    // Positions stand in for values. An optional boolean offers Not set, Yes and No, so false is
    // found at 2, and picking "1" reports true. A value that is not offered gives -1 and shows the
    // placeholder.
    const chosen = choices.findIndex(([, each]) => each === value);
    return (
      <Select
        {...control}
        aria-required={required}
        placeholder={isBoolean ? 'Not set' : 'Choose…'}
        options={choices.map(([label], place) => ({ value: String(place), label }))}
        value={chosen === -1 ? null : String(chosen)}
        onValueChange={(place) => onChange(choices[Number(place)]?.[1])}
      />
    );
  }
  // The text is split on every change and blank lines stay as entries. A newline just typed at the
  // end therefore survives the join on the next render.
  if (type === 'string_list') {
    return (
      <TextArea
        {...control}
        placeholder="One criterion per line"
        value={Array.isArray(value) ? value.join('\n') : ''}
        onChange={({ target }) => onChange(target.value.split('\n'))}
      />
    );
  }
  const isNumeric = type === 'number' || type === 'integer';
  const text = {
    ...control,
    required,
    value: typeof value === 'string' || typeof value === 'number' ? value : '',
    onChange({ target }: { target: { value: string } }) {
      // Number('') is 0, so a cleared number field has to be caught before the conversion or it
      // would turn into a zero.
      if (target.value === '' && (isNumeric || isToolField)) onChange(undefined);
      else onChange(isNumeric ? Number(target.value) : target.value);
    },
  };
  if (field.multiline) return <TextArea {...text} rows={4} />;
  if (!isNumeric) return <Input {...text} />;
  return (
    <Input
      {...text}
      type="number"
      min={field.minimum}
      max={field.maximum}
      step={type === 'integer' ? 1 : 'any'}
    />
  );
}
