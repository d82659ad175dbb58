import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import type { OptionCard, RichForm, RichFormColumn, RichFormField } from '#shared/schemas/richForm.ts';
import { getPath } from '../../model/forms/evaluateDerivedExpression.ts';

export type FormValues = Record<string, unknown>;

export const fieldsOf = ({ groups }: Pick<RichForm, 'groups'>): RichFormField[] =>
  groups.flatMap(({ fields }) => fields);

const EMPTY = new Map<string, () => unknown>([
  ['toggle', () => false],
  ['line_items', () => []],
]);

const startOf = ({ type, value }: RichFormField | RichFormColumn): unknown =>
  value === undefined ? (EMPTY.get(type)?.() ?? '') : value;

/** What was filled in already wins over what a field starts with. */
export function initialValues(form: Pick<RichForm, 'groups'>, prefills: FormValues): FormValues {
  const values = { ...prefills };
  for (const field of fieldsOf(form)) {
    if (!Object.hasOwn(values, field.key)) values[field.key] = startOf(field);
  }
  return values;
}

/** A new line of a table. */
export const blankRow = (columns: readonly RichFormColumn[]): FormValues =>
  Object.fromEntries(columns.map((column) => [column.key, startOf(column)]));

/** Whether a field shows now. Only then its value is asked for. */
export function isVisible(
  { key }: Pick<RichFormField, 'key'>,
  fields: readonly RichFormField[],
  values: FormValues,
): boolean {
  const revealers = fields.filter(
    (field) => (field.type === 'toggle' || field.type === 'select') && field.reveals?.includes(key),
  );
  return (
    revealers.length === 0 ||
    revealers.some((field) => {
      const value = values[field.key];
      const revealWhen = field.type === 'select' ? field.revealWhen : undefined;
      return revealWhen === undefined ? Boolean(value) : value === revealWhen;
    })
  );
}

/** The amount in the value of a field that measures something. */
export const amountOf = (value: unknown): unknown =>
  isRecord(value) && Object.hasOwn(value, 'value') ? value.value : value;

function hasValue({ type }: RichFormField, value: unknown): boolean {
  // It is only shown, so nobody could give it one.
  if (type === 'entity') return true;
  if (Array.isArray(value)) return value.length > 0;
  const given = type === 'quantity' ? amountOf(value) : value;
  return given !== undefined && given !== null && given !== '';
}

function problemsOf(field: RichFormField, value: unknown): string[] {
  if (field.required && !hasValue(field, value)) return [`${field.label} is required`];
  if (field.type === 'line_items') {
    const { minRows } = field;
    const rows = Array.isArray(value) ? value.length : 0;
    return rows < minRows ? [`Add at least ${minRows} ${minRows === 1 ? 'line' : 'lines'}`] : [];
  }
  if ((field.type !== 'number' && field.type !== 'quantity') || !hasValue(field, value)) return [];
  const { min, max } = field;
  const amount = Number(amountOf(value));
  return [
    ...(min !== undefined && amount < min ? [`Must be at least ${min}`] : []),
    ...(max !== undefined && amount > max ? [`Must be at most ${max}`] : []),
  ];
}

/** Checks what was filled in. Each issue names the field that it is about. */
export const valuesSchema = (fields: readonly RichFormField[]) =>
  z.record(z.string(), z.unknown()).superRefine((values, ctx) => {
    for (const field of fields.filter((one) => isVisible(one, fields, values))) {
      for (const message of problemsOf(field, values[field.key])) {
        ctx.addIssue({ code: 'custom', message, path: [field.key] });
      }
    }
  });

/**
 * Whether a card meets what another field asks for. A switch asks for a fact to hold, an amount for one
 * that is as large, and a choice for the same one, alone or among several.
 */
export function optionEnabled(
  { data = {} }: OptionCard,
  requires: { field: string; optionPath: string } | undefined,
  values: FormValues,
): boolean {
  if (!requires) return true;
  const asked = amountOf(values[requires.field]);
  if (asked === undefined || asked === null || asked === '' || asked === false) return true;
  const fact = getPath(data, requires.optionPath);
  if (asked === true) return Boolean(fact);
  if (Array.isArray(fact)) return fact.map(String).includes(String(asked as string));
  if (typeof asked === 'number' && typeof fact === 'number') return fact >= asked;
  return String(fact as string) === String(asked as string);
}
