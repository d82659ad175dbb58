import { randomUUID } from 'node:crypto';
import { asc, eq, inArray } from 'drizzle-orm';
import {
  analyticsEvents,
  getAppSetting,
  getDb,
  insertAppSettingOnce,
  setAppSetting,
  timestamp,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { appVersion } from '#main/config/index.ts';
import { buildSummary } from './buildSummary.ts';
import { getAnalyticsConsent } from './consent.ts';

const log = createLogger('analytics');

const DEVICE_KEY = 'analytics_device_id';
const LAST_SYNC_KEY = 'analytics_last_sync';
const MAX_EVENTS_PER_SYNC = 500;
const REQUEST_TIMEOUT_MS = 30_000;

/** Null before the first upload. */
export const getLastSync = (): string | null => getAppSetting(LAST_SYNC_KEY);

/** Whoever offers Tavrin to others can say where to. Without an address nothing is uploaded. */
const ingestUrl = () => process.env.TAVRIN_ANALYTICS_URL?.trim() || null;

/** Uploads what happened since the last time if the owner agreed to it. Never fails. */
export async function syncIfConsented(signal?: AbortSignal): Promise<void> {
  try {
    const url = ingestUrl();
    if (url && getAnalyticsConsent() === 'opted_in') await sync(url, signal);
  } catch (err) {
    log.warn({ err }, 'Analytics sync error (non-fatal)');
  }
}

async function sync(url: string, signal?: AbortSignal): Promise<void> {
  const deviceId = insertAppSettingOnce(DEVICE_KEY, randomUUID());
  const periodEnd = timestamp();
  const batch = getDb()
    .select()
    .from(analyticsEvents)
    .where(eq(analyticsEvents.synced, false))
    .orderBy(asc(analyticsEvents.createdAt))
    .limit(MAX_EVENTS_PER_SYNC)
    .all();
  const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({
      device_id: deviceId,
      app_version: appVersion,
      platform: `${process.platform}-${process.arch}`,
      // Errors can hold more than the owner agreed to: they stay here.
      events: batch
        .filter(({ eventType }) => eventType !== 'error')
        .map((event) => ({
          id: event.id,
          event_type: event.eventType,
          event_name: event.eventName,
          properties: event.properties,
          session_id: event.sessionId,
          created_at: event.createdAt,
        })),
      summary: buildSummary(getLastSync() ?? timestamp(0), periodEnd),
    }),
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
  await response.body?.cancel();
  if (!response.ok) {
    log.warn({ status: response.status }, 'Analytics sync failed');
    return;
  }
  getDb().transaction(() => {
    const ids = batch.map(({ id }) => id);
    getDb().update(analyticsEvents).set({ synced: true }).where(inArray(analyticsEvents.id, ids)).run();
    setAppSetting(LAST_SYNC_KEY, periodEnd);
  });
  log.info({ events: batch.length }, 'Analytics sync completed');
}
