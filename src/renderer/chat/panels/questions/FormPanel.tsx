/*
 * Renders a form from a loosely typed field list and hands the entered values, keyed by field, to
 * `onSubmit`. The fields are first normalised, then give the draft its starting values, and each
 * row reports its changes back into that one draft object. Submit waits for the required fields;
 * Skip sends the values as they stand plus `skipped: true`, complete or not; Cancel sends none.
 */
import type { SyntheticEvent } from 'react';
import { isRecord } from '#shared/isRecord.ts';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { AnswerButton } from '../AnswerButton.tsx';
import { ChoiceSelect } from '../ChoiceSelect.tsx';
import { NumberInput } from '../NumberInput.tsx';
import { PanelCard } from '../PanelCard.tsx';
import type { PanelProps } from '../panelProps.ts';
import { usePanelDraft } from '../usePanelDraft.ts';

/** A few typed fields. */
export function FormPanel({ props, variant, onSubmit, onCancel }: PanelProps) {
  const { title, submitLabel } = props;
  // Read anew on every render, while the values live in the draft. Both are joined only by `key`.
  const fields = readFormFields(props.fields);
  // The starting values are built only when no draft is known for these `props`; a draft that is
  // known wins over `props.values`.
  const [values, setValues] = usePanelDraft(props, () =>
    startValues(fields, isRecord(props.values) ? props.values : {}),
  );
  // Only a missing value, null or an empty string counts as unfilled. The number 0 passes, and so
  // does a toggle's false. With no fields at all the form is complete.
  const isComplete = fields.every(({ key, required }) => !required || (values[key] ?? '') !== '');
  const submit = (event: SyntheticEvent) => {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault();
    // The handler checks for itself and doesn't lean on the disabled button alone.
    if (isComplete) onSubmit(values);
  };
  return (
    <form onSubmit={submit}>
      <PanelCard
        flag="Question"
        variant={variant}
        title={typeof title === 'string' && title !== '' ? title : 'Input'}
        actions={
          <>
            <AnswerButton type="submit" variant="accent" disabled={!isComplete}>
              {typeof submitLabel === 'string' && submitLabel !== '' ? submitLabel : 'Submit'}
            </AnswerButton>
            <AnswerButton onClick={() => onSubmit({ ...values, skipped: true })}>Skip</AnswerButton>
            <AnswerButton variant="quiet" onClick={onCancel}>
              Cancel
            </AnswerButton>
          </>
        }
      >
        <div className="-mx-1 max-h-[400px] space-y-3 overflow-auto p-1">
          {fields.map((field) => (
            <FormRow
              key={field.key}
              field={field}
              value={values[field.key]}
              onChange={(value) => setValues((known) => ({ ...known, [field.key]: value }))}
            />
          ))}
        </div>
      </PanelCard>
    </form>
  );
}

/**
 * `value` is unknown because the draft mixes booleans, strings and whatever `props.values`
 * brought; each control narrows it for itself.
 */
interface FormRowProps {
  field: FormField;
  value: unknown;
  onChange: (value: unknown) => void;
}

function FormRow({ field: { label, type, options, required, placeholder }, value, onChange }: FormRowProps) {
  const caption = required ? `${label} *` : label;
  // Text controls need a string: 12 becomes '12', while null, a boolean or an object shows as
  // empty. `NumberInput` gets the raw `value` instead.
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  // A toggle returns early because it has its own layout: with a placeholder, that text labels the
  // box and the caption stands above it; without one, the caption is the box's label.
  if (type === 'toggle') {
    return (
      <div role="group" aria-label={label} className="grid gap-1">
        {placeholder && <span className="font-medium">{caption}</span>}
        <Checkbox label={placeholder || caption} checked={value === true} onCheckedChange={onChange} />
      </div>
    );
  }
  // Shared by `Input` and `TextArea`, which report DOM events; `onChange` unwraps them so that the
  // draft holds plain strings.
  const typed = {
    value: text,
    placeholder,
    'aria-required': required,
    onChange: (event: { target: { value: string } }) => onChange(event.target.value),
  };
  // A `type` without a branch here ends in the plain `Input`, so an unknown one still gives a
  // field that can be filled in.
  return (
    <Field label={caption}>
      {type === 'textarea' ? (
        <TextArea {...typed} className="resize-y" />
      ) : type === 'select' ? (
        <ChoiceSelect
          placeholder="Select..."
          options={options.map((option) => ({ value: option, label: option }))}
          value={text}
          onChange={onChange}
        />
      ) : type === 'number' ? (
        <NumberInput placeholder={placeholder} value={value} onChange={onChange} />
      ) : (
        <Input {...typed} />
      )}
    </Field>
  );
}

interface FormField {
  key: string;
  label: string;
  type: string;
  options: string[];
  required: boolean;
  placeholder: string | undefined;
}

/** The fields as a model has written them, without what cannot be one. */
function readFormFields(fields: unknown): FormField[] {
  // Anything but an array gives no fields. `flatMap` lets an entry vanish by returning an empty
  // array.
  return (Array.isArray(fields) ? fields : []).filter(isRecord).flatMap((field) => {
    const { key, label, type, options, required, placeholder } = field;
    // The key is the one member without a fallback: the value is stored under it, and it also
    // stands in for a missing label.
    if (typeof key !== 'string') return [];
    return {
      key,
      label: typeof label === 'string' && label !== '' ? label : key,
      type: typeof type === 'string' ? type : 'text',
      options: (Array.isArray(options) ? options : []).filter((option) => typeof option === 'string'),
      required: required === true,
      placeholder: typeof placeholder === 'string' ? placeholder : undefined,
    };
  });
}

/** What was filled in already. A number that nobody has typed is none: as 0 it would be a price or a sum. */
const startValues = (fields: FormField[], given: Record<string, unknown>): Record<string, unknown> => ({
  ...Object.fromEntries(fields.map(({ key, type }) => [key, type === 'toggle' ? false : ''])),
  ...given,
});
