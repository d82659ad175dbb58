/*
 * Reads the staging mode of a workspace, which may be stored as a boolean or as a mode's name.
 */
import { readJsonSetting } from './readFlag.ts';

const STAGING_MODES = ['off', 'log'] as const;
export type StagingMode = (typeof STAGING_MODES)[number];

const DEFAULT_MODE: StagingMode = 'off';

/** What the critic audit does with what it finds. */
export function getStagingMode(workspaceId: string): StagingMode {
  const value = readJsonSetting(workspaceId, 'staging.criticAudit');
  if (typeof value === 'boolean') return value ? 'log' : 'off';
  // An unknown name, another type or a missing setting gives "off".
  return STAGING_MODES.find((mode) => mode === value) ?? DEFAULT_MODE;
}
