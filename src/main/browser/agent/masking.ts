import { MASKED_PASSWORD, redactSecrets, secretVariants } from '#shared/browser/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/** From a secret's value to its label, which names the credential and the field. */
export type Secrets = ReadonlyMap<string, string>;

export function maskSecrets<Value>(value: Value, secrets: Secrets | undefined): Value {
  if (!secrets?.size) return value;
  const mask = (part: unknown): unknown => {
    if (typeof part === 'string') return redactSecrets(part, secrets.keys(), MASKED_PASSWORD);
    if (Array.isArray(part)) return part.map(mask);
    if (!isRecord(part)) return part;
    return Object.fromEntries(Object.entries(part).map(([key, field]) => [key, mask(field)]));
  };
  return mask(value) as Value;
}

const holdsMask = (value: unknown): boolean => JSON.stringify(value ?? null).includes(MASKED_PASSWORD);

/**
 * Puts each secret back where the person has left its mask, and keeps all else as they wrote it. Undefined when it
 * is not certain which secret a mask stands for, or when it would go into another element.
 */
export function restoreMaskedSecrets<Value>(
  edited: Value,
  unmasked: unknown,
  secrets: Secrets | undefined,
): Value | undefined {
  const forms = [MASKED_PASSWORD, ...[...(secrets?.keys() ?? [])].flatMap(secretVariants)];
  const longestFirst = forms.toSorted((a, b) => b.length - a.length).map((form) => RegExp.escape(form));
  const hidden = new RegExp(longestFirst.join('|'), 'g');
  let isMatched = true;

  function restore(part: unknown, original: unknown): unknown {
    if (!holdsMask(part)) return part;
    if (typeof part === 'string' && typeof original === 'string') {
      const values = original.match(hidden) ?? [];
      const [first = '', ...rest] = part.split(MASKED_PASSWORD);
      if (rest.length === values.length) return first + rest.map((text, i) => values[i] + text).join('');
    } else if (Array.isArray(part) && Array.isArray(original) && part.length === original.length) {
      return part.map((item, index) => restore(item, original[index]));
    } else if (isRecord(part) && isRecord(original) && part.target === original.target) {
      return Object.fromEntries(
        Object.entries(part).map(([key, field]) => [key, restore(field, original[key])]),
      );
    }
    isMatched = false;
    return part;
  }

  const restored = restore(edited, unmasked) as Value;
  return isMatched ? restored : undefined;
}
