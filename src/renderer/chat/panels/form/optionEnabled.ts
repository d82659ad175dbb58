import type { OptionCard } from '#shared/schemas/richForm.ts';
import { getPath } from '../../model/forms/evaluateDerivedExpression.ts';
import { amountOf, type FormValues } from './formValues.ts';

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
