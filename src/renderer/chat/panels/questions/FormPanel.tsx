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
import { readFormFields, startValues, type FormField } from './formFields.ts';

/** A few typed fields. */
export function FormPanel({ props, variant, onSubmit, onCancel }: PanelProps) {
  const { title, submitLabel } = props;
  const fields = readFormFields(props.fields);
  const [values, setValues] = usePanelDraft(props, () =>
    startValues(fields, isRecord(props.values) ? props.values : {}),
  );
  const isComplete = fields.every(({ key, required }) => !required || (values[key] ?? '') !== '');
  const submit = (event: SyntheticEvent) => {
    event.preventDefault();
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

interface FormRowProps {
  field: FormField;
  value: unknown;
  onChange: (value: unknown) => void;
}

function FormRow({ field: { label, type, options, required, placeholder }, value, onChange }: FormRowProps) {
  const caption = required ? `${label} *` : label;
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  if (type === 'toggle') {
    return (
      <div role="group" aria-label={label} className="grid gap-1">
        <span className="font-medium">{caption}</span>
        <Checkbox label={placeholder || label} checked={value === true} onCheckedChange={onChange} />
      </div>
    );
  }
  const typed = {
    value: text,
    placeholder,
    'aria-required': required,
    onChange: (event: { target: { value: string } }) => onChange(event.target.value),
  };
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
        <NumberInput placeholder={placeholder} value={value} onChange={onChange} emptyValue={0} />
      ) : (
        <Input {...typed} />
      )}
    </Field>
  );
}
