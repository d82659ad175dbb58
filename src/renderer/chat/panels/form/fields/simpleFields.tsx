/*
 * Controls for the field types that need no state of their own. Each takes the stored value, turns
 * it into what its input accepts and reports the new value through onChange, so the form's record
 * stays the single source. They serve both as fields of a form and as table cells, where an
 * aria-label stands in for the missing label.
 */
import { Input } from '#renderer/ui/Input.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { ChoiceSelect } from '../../ChoiceSelect.tsx';
import { NumberInput } from '../../NumberInput.tsx';
import { asText, controlProps, type FieldControlProps } from './fieldControl.ts';

export const TextField = ({ field, value, onChange, ...rest }: FieldControlProps<'text'>) => (
  <Input
    {...controlProps(rest)}
    value={asText(value)}
    placeholder={field.placeholder}
    onChange={(event) => onChange(event.target.value)}
  />
);

export const TextareaField = ({ field, value, onChange, ...rest }: FieldControlProps<'textarea'>) => (
  <TextArea
    {...controlProps(rest)}
    value={asText(value)}
    placeholder={field.placeholder}
    rows={field.rows}
    onChange={(event) => onChange(event.target.value)}
  />
);

/**
 * The value goes in unconverted and onChange is handed over directly, so the form stores just what
 * NumberInput reports. Without a step of its own the field takes 'any', which in HTML allows every
 * fraction.
 */
export const NumberField = ({ field, value, onChange, ...rest }: FieldControlProps<'number'>) => (
  <NumberInput
    {...controlProps(rest)}
    value={value}
    placeholder={field.placeholder}
    min={field.min}
    max={field.max}
    step={field.step ?? 'any'}
    onChange={onChange}
  />
);

/**
 * An option given as plain text serves as both value and label: 'small' becomes { value: 'small',
 * label: 'small' }.
 */
export const SelectField = ({ field, value, onChange, ...rest }: FieldControlProps<'select'>) => (
  <ChoiceSelect
    {...controlProps(rest)}
    placeholder="Select…"
    options={field.options.map((option) =>
      typeof option === 'string' ? { value: option, label: option } : option,
    )}
    value={asText(value)}
    onChange={onChange}
  />
);

export const ToggleField = ({
  field,
  value,
  onChange,
  disabled,
  'aria-label': name = field.label,
}: FieldControlProps<'toggle'>) => (
  <Switch
    label={
      <>
        <span className="sr-only">{name}</span> {field.placeholder}
      </>
    }
    checked={value === true}
    onCheckedChange={onChange}
    disabled={disabled}
    className="min-h-8"
  />
);

/** Pickers know days, not moments. */
const dayOf = (moment: string | undefined): string | undefined => moment?.slice(0, 10);

/**
 * The limits are cut to their first ten characters because a date input takes only YYYY-MM-DD; a
 * limit with a time behind the day would be ignored by the browser.
 */
export const DateField = ({ field, value, onChange, ...rest }: FieldControlProps<'date'>) => (
  <Input
    {...controlProps(rest)}
    type="date"
    value={asText(value)}
    min={dayOf(field.min)}
    max={dayOf(field.max)}
    onChange={(event) => onChange(event.target.value)}
  />
);

/**
 * Limits pass through uncut here, unlike those of DateField. HTML counts the step of a time input
 * in seconds, so 900 means a quarter of an hour.
 */
export const TimeField = ({ field, value, onChange, ...rest }: FieldControlProps<'time'>) => (
  <Input
    {...controlProps(rest)}
    type="time"
    value={asText(value)}
    min={field.min}
    max={field.max}
    step={field.step}
    onChange={(event) => onChange(event.target.value)}
  />
);

/** Something that the form is about: shown, never changed. */
export const EntityField = ({ field, value }: FieldControlProps<'entity'>) => (
  <div className="flex min-h-8 flex-wrap items-center gap-x-2 gap-y-0.5 rounded-2 border border-line bg-sheet px-2.5 py-1">
    <code className="rounded-1 bg-well px-1.5 font-mono text-small break-all text-ink-2">
      {asText(value) || asText(field.value) || '—'}
    </code>
    {field.display && <span className="min-w-0 wrap-anywhere">{field.display}</span>}
    {field.metadata && <span className="w-full text-small text-ink-3">{field.metadata}</span>}
  </div>
);

/** A type that this window does not know. The rest of the form can still be filled in. */
export const UnknownField = ({ field: { type } }: FieldControlProps) => (
  <>
    <Input disabled aria-label={`Unsupported field ${type}`} />
    <p className="text-small text-ink-3">Unsupported field type: {type}</p>
  </>
);
