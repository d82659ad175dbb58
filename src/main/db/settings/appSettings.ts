import { eq } from 'drizzle-orm';
import { getDb } from '../connection/current.ts';
import { appSettings } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';

/** A setting of the whole installation. */
export function getAppSetting(key: string): string | null {
  const row = getDb()
    .select({ value: appSettings.value })
    .from(appSettings)
    .where(eq(appSettings.key, key))
    .get();
  return row?.value ?? null;
}

export function setAppSetting(key: string, value: string): void {
  const updatedAt = timestamp();
  getDb()
    .insert(appSettings)
    .values({ key, value, updatedAt })
    .onConflictDoUpdate({ target: appSettings.key, set: { value, updatedAt } })
    .run();
}

/** Keeps the value that is there, if any; returns the one that is stored now. */
export function insertAppSettingOnce(key: string, value: string): string {
  getDb().insert(appSettings).values({ key, value, updatedAt: timestamp() }).onConflictDoNothing().run();
  return getAppSetting(key) ?? value;
}

export function deleteAppSetting(key: string): void {
  getDb().delete(appSettings).where(eq(appSettings.key, key)).run();
}
