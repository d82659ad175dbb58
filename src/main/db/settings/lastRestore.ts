import Database from 'better-sqlite3';
import { z } from 'zod';
import { parseJson } from '#shared/parseJson.ts';
import { timestamp } from '../timestamp.ts';
import { getAppSetting } from './appSettings.ts';

const KEY = 'restored_from_copy';

const RestoreSchema = z.object({ copiedAt: z.string(), restoredAt: z.string() });

/** Into the copy, before it takes the place of the database: it then knows of it whenever the process ends. */
export function noteRestore(copyPath: string, copiedAt: string): void {
  const restoredAt = timestamp();
  const sqlite = new Database(copyPath, { fileMustExist: true });
  try {
    sqlite
      .prepare('INSERT OR REPLACE INTO app_settings (key, value, updated_at) VALUES (?, ?, ?)')
      .run(KEY, JSON.stringify({ copiedAt, restoredAt }), restoredAt);
  } finally {
    sqlite.close();
  }
}

/** When a safety copy last took the place of the database, and what it knows of ends. */
export const lastRestore = (): z.infer<typeof RestoreSchema> | undefined =>
  RestoreSchema.safeParse(parseJson(getAppSetting(KEY) ?? '')).data;

/** Whether something that is still to be done came with a safety copy: it may have been done since the copy was made. */
export function isFromSafetyCopy(since: string | null | undefined): boolean {
  const restoredAt = lastRestore()?.restoredAt;
  return restoredAt !== undefined && (since ?? '') <= restoredAt;
}
