import { createLogger } from '#main/log/index.ts';

const log = createLogger('knowledge-core');

/** The key under which names are compared. Signs inside a word stay: "C++" is not "C", "1.5" not "15". */
export const normalizeEntityName = (name: string): string =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll('’', "'")
    .replaceAll(/[.,](?=\s|$)/g, '')
    .replaceAll(/\s+/g, ' ')
    .trim();

/** A blank name has no key, and so matches nothing. */
export const entityNameSet = (canonicalName: string, aliases: readonly string[] = []): Set<string> =>
  new Set([canonicalName, ...aliases].map(normalizeEntityName).filter(Boolean));

/** The longer name says more. Of two equally long ones the stored one stays. */
export const pickCanonicalName = (stored: string, incoming: string): string =>
  incoming.trim().length > stored.trim().length ? incoming.trim() : stored.trim();

/** The first form of every name that is not the canonical one. */
export function aliasesBeside(canonicalName: string, forms: readonly string[]): string[] {
  const seen = new Set(['', normalizeEntityName(canonicalName)]);
  const aliases: string[] = [];
  for (const form of forms) {
    const key = normalizeEntityName(form);
    if (!seen.has(key)) aliases.push(form.trim());
    seen.add(key);
  }
  return aliases;
}

export function safeParseStringArray(json: string | null | undefined): string[] {
  if (!json) return [];
  try {
    const value: unknown = JSON.parse(json);
    return Array.isArray(value) ? value.filter((member) => typeof member === 'string') : [];
  } catch (err) {
    log.warn({ err }, 'knowledge-core: failed to parse JSON string array, defaulting to []');
    return [];
  }
}
