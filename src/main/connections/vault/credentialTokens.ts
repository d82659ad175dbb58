export interface CredentialRef {
  name: string;
  field: string;
}

/** `{{credential:NAME.field}}`. The last dot parts the two, so a dot inside a field is written as %2E. */
const TOKEN = /\{\{credential:([^{}\s]+)\.([^{}\s.]+)\}\}/g;

/** Stands in a tool's arguments for a value that the model must not see. */
export function formatCredentialRef({ name, field }: CredentialRef): string {
  return `{{credential:${name}.${field.replaceAll('.', '%2E')}}}`;
}

/** The reference, when the whole text is exactly one. */
export function parseCredentialToken(text: string): CredentialRef | null {
  const [token] = text.matchAll(TOKEN);
  return token?.[0] === text ? refOf(token[1], token[2]) : null;
}

/** Puts in the values that `valueOf` gives; a reference without one stays as it is. */
export function replaceCredentialTokens(
  text: string,
  valueOf: (ref: CredentialRef) => string | null,
): string {
  return text.replace(
    TOKEN,
    (token: string, name: string, field: string) => valueOf(refOf(name, field)) ?? token,
  );
}

function refOf(name = '', field = ''): CredentialRef {
  return { name, field: field.replaceAll('%2E', '.') };
}

/** Whether a field of a tool's arguments is one where a secret belongs, by its name. */
export function looksSensitive(fieldName: string): boolean {
  return /passw|pwd|secret|token|api.?key|auth(?!or)|credential|bearer/i.test(fieldName);
}
