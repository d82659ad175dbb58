/** What a workspace remembers of the organization: JSON objects among its settings. A damaged one counts as empty. */
import { z } from 'zod';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { parseStored } from '#main/models/index.ts';

export const readMap = (workspaceId: string, setting: string): Record<string, unknown> =>
  parseStored(z.record(z.string(), z.unknown()), getSetting(workspaceId, setting)) ?? {};

export const writeEntry = (workspaceId: string, setting: string, key: string, entry: unknown): void =>
  upsertSetting(workspaceId, setting, JSON.stringify({ ...readMap(workspaceId, setting), [key]: entry }));
