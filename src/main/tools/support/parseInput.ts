import { z } from 'zod';
import { numberOf, textList } from './inputText.ts';

/** Checks what a model sent. The error is written for the model, which then tries again. */
export function parseInput<Schema extends z.ZodType>(
  schema: Schema,
  input: unknown,
): { data: z.infer<Schema>; error?: undefined } | { data?: undefined; error: string } {
  const result = schema.safeParse(input);
  if (result.success) return { data: result.data };
  const faults = result.error.issues.map(({ path, message }) => {
    if (path.length === 0) return message;
    // "title is required", but "limit: Too small".
    return `${path.join('.')}${/^[a-z]/.test(message) ? '' : ':'} ${message}`;
  });
  return { error: faults.join('; ') };
}

// Pieces for the arguments of tools. They take what models mean, and what they take beside the plain form costs no
// word in the schema that a model is shown.

/** For what may be left out inside an argument: models write null for it. */
export const orNull = <Schema extends z.ZodType>(schema: Schema) =>
  z.preprocess((value) => value ?? undefined, schema.optional()).optional();

export const requiredText = z
  .string('is required')
  .trim()
  .refine((text) => text !== '', 'is required');
export const optionalText = orNull(z.string().trim()).transform((text) => text || null);
export const textOrEmpty = optionalText.transform((text) => text ?? '');

/** Asked for, and empty where a model gives none. */
export const wantedText = z.preprocess((value) => value ?? '', z.string());

/** Also one that was written as a text. */
export const number = z.preprocess((value) => numberOf(value) ?? value, z.number('must be a number'));
export const wholeNumber = z.preprocess((value) => numberOf(value) ?? value, z.int('must be a whole number'));

/** Made whole. What is not above 0 counts as left out. */
export const count = number.transform((value) => (value > 0 ? Math.ceil(value) : undefined)).optional();

const isScalar = (value: unknown) => typeof value === 'string' || typeof value === 'number';

/** It takes a single text and numbers too. */
export const textsOrOne = z.preprocess(
  (value) => (isScalar(value) ? [value] : value),
  z.array(
    z.preprocess((item) => (isScalar(item) ? String(item) : item), z.string()),
    'must be a list of texts',
  ),
);

/** The texts of a list; none when it is no list. */
export const texts = z.preprocess(textList, z.array(z.string()));

/** A list that limits an agent. An empty one limits nothing, so one that can't be read is refused. */
export const limits = z.preprocess(
  (value) => (textList(value).length > 0 ? textList(value) : value),
  z.array(z.string('must be a text'), 'must be a list of texts'),
);

/** A model is shown the fields that it writes itself. Others of `whole`, which it has read and sends back, stay. */
export const partlyShown = <Whole extends z.ZodType>(shown: z.ZodRawShape, whole: Whole) =>
  z
    .looseObject(shown)
    .transform((value): unknown => value)
    .pipe(whole);

export const anyObject = z.record(z.string(), z.unknown(), 'must be an object');

/** It takes other capital letters too. */
export const oneOf = <const Value extends string>(values: readonly Value[]) =>
  z.preprocess(
    (given) => values.find((value) => value.toLowerCase() === String(given).toLowerCase()) ?? given,
    z.enum(values, `must be one of: ${values.join(', ')}`),
  );

/** Any other value counts as left out. */
export const oneOfOrNone = <const Value extends string>(values: readonly Value[]) =>
  z.enum(values).optional().catch(undefined);

/** Takes the fallback when the field is left out, and refuses any other value. */
export const choice = <const Value extends string>(values: readonly Value[], fallback: NoInfer<Value>) =>
  orNull(oneOf(values)).transform((value) => value ?? fallback);
