import { looksSensitive } from '#main/connections/index.ts';
import { redactValue } from '#main/runtime/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/** Whether a secret stands among words that people will read, and not in a field that is there for it. */
export function tellsSecret(value: unknown, secrets: ReadonlyMap<string, string> | undefined): boolean {
  if (!secrets?.size) return false;
  if (Array.isArray(value)) return value.some((item) => tellsSecret(item, secrets));
  if (!isRecord(value)) return typeof value === 'string' && redactValue(value, secrets) !== value;
  return Object.entries(value).some(([name, field]) => !looksSensitive(name) && tellsSecret(field, secrets));
}
