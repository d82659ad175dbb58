import { isRecord } from '#shared/isRecord.ts';

/** From a secret's value to the marker that stands for it wherever the value would be shown or stored. */
export type Secrets = ReadonlyMap<string, string>;

/** Also the forms in which a value stands inside JSON text and addresses. */
function* writtenForms(secrets: Secrets): Generator<[string, string]> {
  for (const [value, marker] of secrets) {
    if (!value) continue;
    const forms = [value, JSON.stringify(value).slice(1, -1), encodeURIComponent(value.toWellFormed())];
    for (const form of new Set(forms)) yield [form, marker];
  }
}

/** The longest first, so that a secret inside another one does not leave the rest of it standing. */
const formsOf = (secrets: Secrets): [string, string][] =>
  [...writtenForms(secrets)].sort(([a], [b]) => b.length - a.length);

export function redactText(text: string, secrets: Secrets | undefined): string {
  if (!secrets?.size) return text;
  return formsOf(secrets).reduce((rest, [form, marker]) => rest.replaceAll(form, marker), text);
}

/** A copy without the secrets, also when there are none: what is shown must not change with the original. */
export function redactValue<Value>(value: Value, secrets: Secrets | undefined): Value {
  const forms = secrets?.size ? formsOf(secrets) : [];
  const redact = (text: string) =>
    forms.reduce((rest, [form, marker]) => rest.replaceAll(form, marker), text);
  // An object that refers back to itself is cut off where it does.
  const above = new Set<object>();

  function copy(part: unknown): unknown {
    if (typeof part === 'string') return redact(part);
    if (typeof part !== 'object' || part === null) return part;
    if (above.has(part)) return '[circular]';
    above.add(part);
    const copied = copyObject(part);
    above.delete(part);
    return copied;
  }

  function copyObject(part: object): unknown {
    if (Array.isArray(part)) return part.map(copy);
    if (ArrayBuffer.isView(part)) return part;
    if ('toJSON' in part && typeof part.toJSON === 'function') return copy(part.toJSON());
    return Object.fromEntries(Object.entries(part).map(([key, field]) => [redact(key), copy(field)]));
  }

  return copy(value) as Value;
}

/**
 * Puts secrets back into what the owner has changed: wherever he left a text as it was `shown` to him, the one of
 * the `original` stands again.
 */
export function restoreSecrets(edited: unknown, original: unknown, shown: unknown): unknown {
  if (typeof edited === 'string') return edited === shown ? original : edited;
  if (Array.isArray(edited)) {
    const [from, seen] = [original, shown].map((list) => (Array.isArray(list) ? list : []));
    return edited.map((item, index) => restoreSecrets(item, from?.[index], seen?.[index]));
  }
  if (!isRecord(edited)) return edited;
  const [from, seen] = [original, shown].map((record) => (isRecord(record) ? record : {}));
  return Object.fromEntries(
    Object.entries(edited).map(([key, value]) => [key, restoreSecrets(value, from?.[key], seen?.[key])]),
  );
}

/** Redacts a text that arrives in pieces, in which a secret may be cut in two. */
export class StreamRedactor {
  private held = '';
  private readonly secrets: () => Secrets | undefined;

  constructor(secrets: () => Secrets | undefined) {
    this.secrets = secrets;
  }

  /** What may be shown by now. */
  push(piece: string): string {
    const secrets = this.secrets();
    const text = this.held + piece;
    const end = secrets?.size ? settledLength(text, formsOf(secrets)) : text.length;
    this.held = text.slice(end);
    return redactText(text.slice(0, end), secrets);
  }

  flush(): string {
    const rest = redactText(this.held, this.secrets());
    this.held = '';
    return rest;
  }
}

/** How much of the text no further piece can turn into a secret. */
function settledLength(text: string, forms: readonly [string, string][]): number {
  const longest = Math.max(0, ...forms.map(([form]) => form.length - 1));
  const couldBegin = (start: string) =>
    forms.some(([form]) => form.length > start.length && form.startsWith(start));
  let end = Math.max(0, text.length - longest);
  while (end < text.length && !couldBegin(text.slice(end))) end++;
  // A secret that ends like another begins must not be cut in two.
  for (const [form] of forms) {
    const at = text.indexOf(form, Math.max(0, end - form.length + 1));
    if (at !== -1 && at < end && at + form.length > end) end = at;
  }
  return end;
}
