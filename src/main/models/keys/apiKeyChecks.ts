import { z } from 'zod';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { ApiKeyProvider } from './apiKeys.ts';

const ApiKeyCheckSchema = z.object({
  ok: z.boolean(),
  /** ISO time of the test. */
  at: z.string(),
  error: z.string().optional(),
});

/** How the last test of a key went. */
export type ApiKeyCheck = z.infer<typeof ApiKeyCheckSchema>;

const settingOf = (provider: ApiKeyProvider) => `apikey_check:${provider}`;

/** Null when the key was not tested yet, or the record can't be read. */
export function readApiKeyCheck(provider: ApiKeyProvider): ApiKeyCheck | null {
  try {
    const record: unknown = JSON.parse(getSetting(DEFAULT_WORKSPACE_ID, settingOf(provider)) ?? 'null');
    return ApiKeyCheckSchema.parse(record);
  } catch {
    return null;
  }
}

export function recordApiKeyCheck(provider: ApiKeyProvider, check: ApiKeyCheck): void {
  upsertSetting(DEFAULT_WORKSPACE_ID, settingOf(provider), JSON.stringify(check));
}
