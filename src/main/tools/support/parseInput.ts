import { z } from 'zod';
import { textList } from './inputText.ts';

/** Checks what a model sent. The error is written for the model, which then tries again. */
export function parseInput<Schema extends z.ZodType>(
  schema: Schema,
  input: unknown,
): { data: z.infer<Schema>; error?: undefined } | { data?: undefined; error: string } {
  const result = schema.safeParse(input);
  if (result.success) return { data: result.data };
  const faults = result.error.issues.map(({ path, message }) =>
    path.length > 0 ? `${path.join('.')}: ${message}` : message,
  );
  return { error: faults.join('; ') };
}

/** Models write null for what they leave out. */
export const requiredText = z.string({ error: 'is required' }).trim().min(1, 'is required');
export const optionalText = z
  .string()
  .trim()
  .nullish()
  .transform((text) => text || null);
export const textOrEmpty = optionalText.transform((text) => text ?? '');

/** The texts of a list; none when it is no list. */
export const texts = z.unknown().optional().transform(textList);

/** A list that limits an agent. An empty one limits nothing, so one that can't be read is refused. */
export const limits = z
  .array(z.unknown(), { error: 'must be a list of texts' })
  .refine((list) => list.length === 0 || textList(list).length > 0, 'must be a list of texts')
  .transform(textList);

export const oneOf = <const Value extends string>(values: readonly Value[]) =>
  z.enum(values, { error: `must be one of: ${values.join(', ')}` });

/** Takes the fallback when the field is left out, and refuses any other value. */
export const choice = <const Value extends string>(values: readonly Value[], fallback: NoInfer<Value>) =>
  oneOf(values)
    .nullish()
    .transform((value) => value ?? fallback);
