import { isRecord } from '#shared/isRecord.ts';
import type { DerivedValue, RichForm } from '#shared/schemas/richForm.ts';
import { evaluateDerivedExpression } from '../../model/forms/evaluateDerivedExpression.ts';
import { fieldsOf, type FormValues } from './formValues.ts';

/** What the owner reads of a computed value. */
export function formatDerived(
  value: unknown,
  { format, currency = 'USD', decimals, suffix }: Omit<DerivedValue, 'key' | 'label' | 'expr'>,
): string {
  if (value === null || value === undefined || value === '') return '—';
  if (typeof value === 'number' && format === 'currency') {
    return value.toLocaleString(undefined, {
      style: 'currency',
      currency,
      maximumFractionDigits: decimals ?? 2,
    });
  }
  if (typeof value === 'number' && format === 'percent') return `${(value * 100).toFixed(decimals ?? 0)}%`;
  const text =
    typeof value === 'number'
      ? value.toLocaleString(undefined, { maximumFractionDigits: decimals ?? 2 })
      : String(value as string | boolean);
  return text + (suffix ?? '');
}

/** The computed values of a form, in order; each may use the ones before it. */
export function computeDerived(form: RichForm, values: FormValues): { label: string; text: string }[] {
  const scope = { ...values };
  for (const field of fieldsOf(form)) {
    if (field.type !== 'option_cards') continue;
    const chosen = field.options.find(({ id }) => id === values[field.key]);
    // A name after the field's own reads what is known about the chosen card.
    if (isRecord(chosen?.data)) scope[field.key] = { value: chosen.id, ...chosen.data };
  }
  return form.derived.map(({ key, label, expr, ...display }) => {
    const { value } = evaluateDerivedExpression(expr, scope);
    scope[key] = value;
    return { label, text: formatDerived(value, display) };
  });
}
