import { replaceCredentialTokens, type CredentialRef } from '#main/connections/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/** Every text of a call's arguments, at any depth. */
export function* textsOf(args: unknown): Generator<string> {
  if (typeof args === 'string') yield args;
  else if (Array.isArray(args)) for (const item of args) yield* textsOf(item);
  else if (isRecord(args)) for (const field of Object.values(args)) yield* textsOf(field);
}

function refsIn(text: string): CredentialRef[] {
  const refs: CredentialRef[] = [];
  replaceCredentialTokens(text, (ref) => {
    refs.push(ref);
    return null;
  });
  return refs;
}

/** The credentials that a call refers to, each once. */
export const collectCredentialNames = (args: unknown): string[] => [
  ...new Set([...textsOf(args)].flatMap(refsIn).map(({ name }) => name)),
];
