import Database from 'better-sqlite3';
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { parseJson } from '#shared/parseJson.ts';
import { timestamp } from '../timestamp.ts';
import { getAppSetting, setAppSetting } from './appSettings.ts';

const log = createLogger('database-backup');

const KEY = 'restored_from_copy';

const RestoreSchema = z.object({
  /** None where a damaged database only lost what could not be read. */
  copiedAt: z.string().optional(),
  restoredAt: z.string(),
  /** What the owner has not been told of it yet. */
  untold: z.string().optional(),
});

/** What the owner has allowed for good. He may have taken it back after the copy was made, so he is asked again. */
const WITHDRAWALS = [
  'UPDATE connections SET auto_approval_tools = NULL',
  "UPDATE program_room_action_grants SET status = 'revoked', revoked_at = @now WHERE status = 'active'",
  "UPDATE playbooks SET task_config = json_remove(task_config, '$.allowedMessages') WHERE task_config LIKE '%\"allowedMessages\"%'",
];

function withdrawApprovals(sqlite: Database.Database, now: string): void {
  for (const statement of WITHDRAWALS) {
    try {
      const prepared = sqlite.prepare(statement);
      if (statement.includes('@now')) prepared.run({ now });
      else prepared.run();
    } catch (err) {
      // A copy of an earlier version has no such approvals yet.
      log.info({ err }, 'Approvals in a restored copy could not be withdrawn');
    }
  }
}

/** Into the copy, before it takes the place of the database: it then knows of it whenever the process ends. */
export function noteRestore(copyPath: string, copiedAt: string | undefined, untold: string): void {
  const restoredAt = timestamp();
  const sqlite = new Database(copyPath, { fileMustExist: true });
  try {
    sqlite
      .prepare('INSERT OR REPLACE INTO app_settings (key, value, updated_at) VALUES (?, ?, ?)')
      .run(KEY, JSON.stringify({ copiedAt, restoredAt, untold }), restoredAt);
    withdrawApprovals(sqlite, restoredAt);
  } finally {
    sqlite.close();
  }
}

/** When a safety copy last took the place of the database, and what it knows of ends. */
export const lastRestore = (): z.infer<typeof RestoreSchema> | undefined =>
  RestoreSchema.safeParse(parseJson(getAppSetting(KEY) ?? '')).data;

export function untoldRestore(): { restoredAt: string; untold: string } | undefined {
  const { restoredAt, untold } = lastRestore() ?? {};
  return restoredAt !== undefined && untold !== undefined ? { restoredAt, untold } : undefined;
}

/** Once the owner is sure to hear of it. */
export function withdrawUntoldRestore(): void {
  const { untold: _told, ...restore } = lastRestore() ?? {};
  setAppSetting(KEY, JSON.stringify(restore));
}

/** Whether something that is still to be done came with a safety copy: it may have been done since the copy was made. */
export function isFromSafetyCopy(since: string | null | undefined): boolean {
  const restoredAt = lastRestore()?.restoredAt;
  return restoredAt !== undefined && (since ?? '') <= restoredAt;
}
