import { z } from 'zod';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

const NamesSchema = z
  .string()
  .transform((text): unknown => JSON.parse(text))
  .pipe(z.array(z.string()));

/** The built-in tools that the owner has switched off, everywhere. What cannot be read switches nothing off. */
export function disabledBuiltInTools(): string[] {
  try {
    return NamesSchema.parse(getSetting(DEFAULT_WORKSPACE_ID, 'disabled_built_in_tools'));
  } catch {
    return [];
  }
}

export function setBuiltInToolEnabled(name: string, enabled: boolean): void {
  const others = disabledBuiltInTools().filter((other) => other !== name);
  upsertSetting(
    DEFAULT_WORKSPACE_ID,
    'disabled_built_in_tools',
    JSON.stringify(enabled ? others : [...others, name]),
  );
}
