/*
 * Draws one field of a rich form, or nothing while the form's values hide it. The field's type
 * picks the control, which gets its own value and all the others, and reports changes under the
 * field's key. Around it goes either a plain caption or a `Field`, depending on whether a single
 * label can belong to the control.
 */
import { CircleAlert } from 'lucide-react';
import { createElement, type ComponentType } from 'react';
import type { RichFormField } from '#shared/schemas/richForm.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { columnControls } from './fields/columnControls.ts';
import type { FieldControlProps } from './fields/fieldControl.ts';
import { LineItemsField } from './fields/LineItemsField.tsx';
import { OptionCardsField } from './fields/OptionCardsField.tsx';
import { UnknownField } from './fields/simpleFields.tsx';
import { isVisible, type FormValues } from './formValues.ts';

interface RichFormFieldControlProps {
  field: RichFormField;
  /** All of the form: any of them may reveal this one. */
  fields: readonly RichFormField[];
  values: FormValues;
  /** What is wrong with its value. */
  error: string | undefined;
  onChange: (key: string, value: unknown) => void;
}

/**
 * Shares of a six-column grid from the `sm` breakpoint up: a third takes 2 columns, a half 3. Any
 * other width, and every field on a narrow screen, takes all 6.
 */
const widths = new Map([
  ['third', 'sm:col-span-2'],
  ['half', 'sm:col-span-3'],
]);
/** They hold several controls, or none, so no label can belong to one. */
const CAPTIONED = new Set<RichFormField['type']>(['line_items', 'option_cards', 'entity', 'toggle']);

/** One field of a form with its label, help and error. */
export function RichFormFieldControl({ field, fields, values, error, onChange }: RichFormFieldControlProps) {
  // Checked on each render against the current values, so a field can come and go while another
  // one is filled in.
  if (!isVisible(field, fields, values)) return null;
  const { key, type, label, required, description, width } = field;
  const caption = required ? `${label} *` : label;
  const className = cn('col-span-6', widths.get(width ?? ''));
  // The component is looked up at run time. One type always gives the same component, so React
  // keeps the control's state between renders.
  const control = createElement(getField(type), {
    field,
    value: values[key],
    values,
    // Binds the key, so a control reports only its new value and need not know where it is stored.
    onChange: (value: unknown) => onChange(key, value),
  });
  const help = description && <p className="text-small text-ink-3">{description}</p>;
  // `Field` is passed by here, so this branch has to draw the error itself, with `role="alert"` to
  // have it announced.
  if (CAPTIONED.has(type)) {
    return (
      <div className={cn('grid grid-cols-[minmax(0,1fr)] gap-1', className)}>
        <span className="font-medium">{caption}</span>
        {control}
        {help}
        {error && (
          <p role="alert" className="flex gap-1.5 text-small text-failed-ink">
            <CircleAlert className="mt-px size-3.5" />
            {error}
          </p>
        )}
      </div>
    );
  }
  // `Field` gets either the error or the hint. With an error the description moves below the
  // control as `help`, so it stays readable while the mistake is corrected.
  return (
    <Field label={caption} className={className} {...(error ? { error } : { hint: description })}>
      {control}
      {error && help}
    </Field>
  );
}

/**
 * The two entries after the spread win over entries of the same name in `columnControls`.
 * `Partial` admits that a type may have no entry, in which case `getField` falls back to
 * `UnknownField`.
 */
const controls = {
  ...columnControls,
  line_items: LineItemsField,
  option_cards: OptionCardsField,
} as Partial<Record<string, ComponentType<FieldControlProps>>>;

/** The control of a field type. */
const getField = (type: string): ComponentType<FieldControlProps> => controls[type] ?? UnknownField;
