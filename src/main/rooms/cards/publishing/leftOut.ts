import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';

// Models write null or an empty text for what they mean to leave out.

const isGiven = (value: unknown) => value !== null && value !== '';

/** The arguments of a proposed call stay as they are. */
function withoutBlanks(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter(isGiven).map(withoutBlanks);
  if (!isRecord(value)) return value;
  const given = Object.entries(value).filter(([, member]) => isGiven(member));
  return Object.fromEntries(
    given.map(([key, member]) => [key, key === 'input' ? member : withoutBlanks(member)]),
  );
}

/** An argument whose own parts may be left out. */
export const parts = <Schema extends z.ZodType>(schema: Schema) => z.preprocess(withoutBlanks, schema);

/** One that may be left out itself. */
export const leftOut = <Schema extends z.ZodType>(schema: Schema) =>
  z.preprocess((value) => (isGiven(value) ? withoutBlanks(value) : undefined), schema.optional()).optional();
