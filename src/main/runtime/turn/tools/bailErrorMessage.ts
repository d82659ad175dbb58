import type { SideEffectType } from '#shared/schemas/toolContract.ts';

const EXTERNAL_SIDE_EFFECTS: ReadonlySet<SideEffectType> = new Set([
  'external_read',
  'external_write',
  'external_send',
  'destructive',
  'financial',
]);

const EXTERNAL_BAIL_GUIDANCE =
  'Do not call it again. Use another source or tool if one fits; otherwise say in your answer what could not be ' +
  'done and why, and do not report it as done.';
const INTERNAL_BAIL_GUIDANCE =
  'Do not call it again with these arguments. Go on with what you have, and say in your answer what is missing.';

/** What the model is told when a tool has failed the same way too often and is taken out of use. */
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
  const isExternal = !sideEffects || EXTERNAL_SIDE_EFFECTS.has(sideEffects);
  const guidance = bailGuidance?.trim() || (isExternal ? EXTERNAL_BAIL_GUIDANCE : INTERNAL_BAIL_GUIDANCE);
  return (
    `Tool '${toolName}' was disabled for this run after ${attempts} consecutive failures with the same shape. ` +
    `Last error: ${lastError}. ${guidance}`
  );
}
