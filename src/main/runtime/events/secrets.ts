import { MIN_MASKED_LENGTH, SecretMask } from '#main/connections/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/** From a secret's value to the marker that stands for it wherever the value would be shown or stored. */
export type Secrets = ReadonlyMap<string, string>;

/** Also the forms in which a value stands inside JSON text, addresses and the Markdown made of a page. */
function* writtenForms(secrets: Secrets): Generator<[string, string]> {
  for (const [value, marker] of secrets) {
    if (!value) continue;
    const whole = value.toWellFormed();
    const forms = [value, JSON.stringify(value).slice(1, -1), encodeURIComponent(whole), encodeURI(whole)];
    const asMarkdown = forms.map((form) => form.replace(/[\\*_`[\]]/g, '\\$&'));
    for (const form of new Set([...forms, ...asMarkdown])) yield [form, marker];
  }
}

/** The longest first, so that a secret inside another one does not leave the rest of it standing. */
const formsOf = (secrets: Secrets): [string, string][] =>
  [...writtenForms(secrets)].sort(([a], [b]) => b.length - a.length);

type Redact = (text: string) => string;

/** A task's secrets only grow, so their number tells whether its redactor still knows them all. */
const redactors = new WeakMap<Secrets, { size: number; redact: Redact }>();

function redactorOf(secrets: Secrets | undefined): Redact {
  if (!secrets?.size) return (text) => text;
  const known = redactors.get(secrets);
  if (known?.size === secrets.size) return known.redact;
  const mask = new SecretMask(secrets);
  // The mask passes over short values, but a PIN that this task has used is a secret all the same.
  const short = formsOf(new Map([...secrets].filter(([value]) => value.length < MIN_MASKED_LENGTH)));
  const redact: Redact = (text) =>
    short.reduce((rest, [form, marker]) => rest.replaceAll(form, () => marker), mask.text(text));
  redactors.set(secrets, { size: secrets.size, redact });
  return redact;
}

export const redactText = (text: string, secrets: Secrets | undefined): string => redactorOf(secrets)(text);

/** In place, with its causes and all else that it holds: callers tell errors by their class, and the log writes them whole. */
export function redactError(error: unknown, secrets: Secrets | undefined, seen = new Set<Error>()): unknown {
  if (!secrets?.size) return error;
  if (Array.isArray(error)) return error.map((item) => redactError(item, secrets, seen));
  if (!(error instanceof Error)) return redactValue(error, secrets);
  if (seen.has(error)) return error;
  seen.add(error);
  for (const name of new Set(['message', ...Object.getOwnPropertyNames(error)])) {
    const value = redactError(Reflect.get(error, name), secrets, seen);
    if (!Reflect.defineProperty(error, name, { value, writable: true }))
      return new Error(redactText(error.message, secrets));
  }
  return error;
}

/** A copy without the secrets, also when there are none: what is shown must not change with the original. */
export function redactValue<Value>(value: Value, secrets: Secrets | undefined): Value {
  const redact = redactorOf(secrets);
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
