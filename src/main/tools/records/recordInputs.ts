import { z } from 'zod';
import { anyObject, requiredText } from '../support/parseInput.ts';
import { UnsupportedFilterError, type RecordFilter } from './fieldConditions.ts';

export const countSchema = z.number().int().nonnegative();
export const recordListSchema = z.array(z.record(z.string(), z.unknown()));

export const INCOGNITO_ERROR =
  'Nothing of an incognito chat is saved. Work with the records in the conversation instead.';

/** A key as it is compared: 123 and "123" are the same. Empty for a value that names nothing. */
export function keyAsText(value: unknown): string {
  if (value === undefined || value === null) return '';
  // As "[object Object]", all such keys would be one.
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/** Items as another tool gave them. */
export const itemList = z.array(z.unknown(), 'must be an array').meta({ items: { type: 'object' } });

export const keyText = z.preprocess(keyAsText, requiredText);

export const whereSchema = anyObject.describe(
  'Fields that must all hold: a plain value tests equality, an object takes gt, gte, lt, lte, ne, in and contains, as in {"score": {"gte": 70}}',
);

/** Does the work with a model's `where`. One that cannot be read is answered as an error. */
export async function withFilter<Result>(
  where: RecordFilter | undefined,
  work: (filter: RecordFilter | undefined) => Result | Promise<Result>,
): Promise<Result | { error: string }> {
  try {
    return await work(where);
  } catch (error) {
    if (error instanceof UnsupportedFilterError) return { error: error.message };
    throw error;
  }
}
