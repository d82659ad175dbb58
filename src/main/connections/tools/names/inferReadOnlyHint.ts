import { toSnakeCase } from './toSnakeCase.ts';

const READ_ONLY_PREFIXES =
  'get_ list_ search_ find_ read_ fetch_ query_ lookup_ view_ show_ describe_ count_ browse_ retrieve_'.split(
    ' ',
  );

/** Only words that are hardly ever nouns: `get_order` and `list_posts` change nothing. */
const MUTATION_VERBS: ReadonlySet<string> = new Set(
  (
    'add append approve assign cancel clear complete confirm create delete destroy disable edit enable erase execute ' +
    'insert install mark modify move pay publish purge put reject remove rename replace reset restore revoke save ' +
    'send set submit subscribe terminate truncate uninstall unsubscribe update upload upsert wipe write'
  ).split(' '),
);

/** As the last word. Not "list" or "view", which things are called: `share_list`. */
const READ_ONLY_VERBS: ReadonlySet<string> = new Set(
  'get search find read fetch lookup retrieve describe'.split(' '),
);

/** Whether a name says that the tool changes something, perhaps besides reading: `get_or_create_contact`. */
export const namesMutation = (snakeCaseName: string): boolean =>
  snakeCaseName.split('_').some((word) => MUTATION_VERBS.has(word));

/** True when a tool's name says that it only reads. Such tools run without asking the owner. */
export function inferReadOnlyHint(toolName: string): true | undefined {
  const name = toSnakeCase(toolName);
  if (namesMutation(name)) return undefined;
  const isReading =
    READ_ONLY_PREFIXES.some((prefix) => name.startsWith(prefix)) ||
    READ_ONLY_VERBS.has(name.slice(name.lastIndexOf('_') + 1));
  return isReading || undefined;
}
