/** A shorter one would blank out ordinary words and numbers. */
export const MIN_SECRET_LENGTH = 4;

export const MASKED_PASSWORD = '[password hidden]';

/** How a secret can stand in a tool's result: as it is, in JSON, and quoted in the code that the tool ran. */
export function secretVariants(secret: string): string[] {
  if (secret.length < MIN_SECRET_LENGTH) return [];
  const doubled = secret.replaceAll('\\', '\\\\');
  const inQuotes = ["'", '"', '`'].map((quote) => doubled.replaceAll(quote, `\\${quote}`));
  return [...new Set([secret, JSON.stringify(secret).slice(1, -1), ...inQuotes])];
}

/** As a form or a script puts it into an address, and as a snapshot joins its blanks. */
export const rewrittenByPages = (secret: string): string[] =>
  secret.length < MIN_SECRET_LENGTH
    ? []
    : [
        new URLSearchParams({ '': secret }).toString().slice(1),
        encodeURIComponent(secret.toWellFormed()).replaceAll("'", '%27'),
        secret.trim().replace(/\s+/g, ' '),
      ];

export function redactSecrets(text: string, secrets: Iterable<string>, mask = MASKED_PASSWORD): string {
  const forms = [...secrets].flatMap(secretVariants).filter((form) => text.includes(form));
  if (forms.length === 0) return text;
  // The longest first and in one pass: a secret may begin with another, or stand inside the mask.
  const pattern = forms.toSorted((a, b) => b.length - a.length).map((form) => RegExp.escape(form));
  return text.replace(new RegExp(pattern.join('|'), 'g'), () => mask);
}
