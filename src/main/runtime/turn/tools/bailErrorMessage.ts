/*
 * Builds the message that ends repeated attempts at a failing call: the count and last error, then
 * advice on how to go on, taken from the caller or chosen by the call's side effects.
 */
import type { SideEffectType } from '#shared/schemas/toolContract.ts';

const EXTERNAL_SIDE_EFFECTS: ReadonlySet<SideEffectType> = new Set([
  'external_read',
  'external_write',
  'external_send',
  'destructive',
  'financial',
]);

const EXTERNAL_BAIL_GUIDANCE =
  'Use another source or tool if one fits; otherwise say in your answer what could not be done and why, and do not ' +
  'report it as done.';
const INTERNAL_BAIL_GUIDANCE = 'Go on with what you have, and say in your answer what is missing.';

/** What the model is told when a call has failed the same way too often and is made no more. */
export function bailErrorMessage({
  toolName,
  attempts,
  lastError,
  bailGuidance,
  sideEffects,
}: {
  toolName: string;
  attempts: number;
  lastError: string;
  bailGuidance?: string | undefined;
  sideEffects?: SideEffectType | undefined;
}): string {
  // Unknown side effects count as external; 'internal_write' is not in the set and gets the
  // internal advice.
  const isExternal = !sideEffects || EXTERNAL_SIDE_EFFECTS.has(sideEffects);
  // With `||`, guidance of nothing but spaces is trimmed to an empty string and falls back too.
  const guidance = bailGuidance?.trim() || (isExternal ? EXTERNAL_BAIL_GUIDANCE : INTERNAL_BAIL_GUIDANCE);
  return (
    `This call of '${toolName}' has failed ${attempts} times in a row and is not made again with the same ` +
    `arguments; with others the tool still works. Last error: ${lastError}. ${guidance}`
  );
}
