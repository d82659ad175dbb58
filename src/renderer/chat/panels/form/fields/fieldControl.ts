import type { RichFormColumn, RichFormField } from '#shared/schemas/richForm.ts';
import type { FormValues } from '../formValues.ts';

type AnyField = RichFormField | RichFormColumn;

export interface FieldControlProps<Type extends AnyField['type'] = AnyField['type']> {
  field: Extract<AnyField, { type: Type }>;
  value: unknown;
  /** Of the whole form. */
  values: FormValues;
  /** Takes the whole new value of the field. */
  onChange: (value: unknown) => void;
  /** Its name where no label stands beside it, as in a table. */
  'aria-label'?: string;
  disabled?: boolean;
}

/** The value as text; empty for what is none. */
export const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

/** What every kind of control takes as it is. */
export const controlProps = ({
  disabled,
  'aria-label': name,
}: Pick<FieldControlProps, 'disabled' | 'aria-label'>) => ({
  disabled,
  ...(name !== undefined && { 'aria-label': name }),
});
