import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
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

export const whereProperty = {
  type: 'object',
  description:
    'Filters on fields, all of which must hold. A plain value tests equality; an object holds operators: gt, gte, lt, lte, ne, in, contains.',
};

/** Does the work with a model's `where`. One that cannot be read is answered as an error. */
export async function withFilter<Result>(
  where: unknown,
  work: (filter: RecordFilter | undefined) => Result | Promise<Result>,
): Promise<Result | { error: string }> {
  if (where !== undefined && where !== null && !isRecord(where)) return { error: 'where must be an object' };
  try {
    return await work(where ?? undefined);
  } catch (error) {
    if (error instanceof UnsupportedFilterError) return { error: error.message };
    throw error;
  }
}
