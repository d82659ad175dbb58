/*
 * Posts recorded events and usage totals to a configured address, provided that the owner has
 * opted in. Address and consent are looked up on each call, so a change to either takes effect at
 * the next one. Events are read in a batch, sent, and flagged as synced only after a successful
 * answer, so a failed attempt leaves them for a later call. The time of the last success is kept
 * as a setting and becomes the start of the next summary.
 */
import { randomUUID } from 'node:crypto';
import { and, asc, eq, gte, inArray, sum } from 'drizzle-orm';
import {
  analyticsEvents,
  chatMessages,
  chatSessions,
  connections,
  getAppSetting,
  getDb,
  insertAppSettingOnce,
  llmUsage,
  rowCount,
  setAppSetting,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { appVersion } from '#main/config/index.ts';

const log = createLogger('analytics');

const DEVICE_KEY = 'analytics_device_id';
const LAST_SYNC_KEY = 'analytics_last_sync';
/**
 * The oldest go first and the rest wait for later syncs: 1200 waiting events take three, of 500,
 * 500 and 200.
 */
const MAX_EVENTS_PER_SYNC = 500;
const REQUEST_TIMEOUT_MS = 30_000;
export const CONSENTS = ['opted_in', 'opted_out'] as const;
const CONSENT_KEY = 'analytics_consent';

/** It is null before the first upload. */
export const getLastSync = (): string | null => getAppSetting(LAST_SYNC_KEY);

/** Whoever offers Tavrin to others can say where to. Without an address nothing is uploaded. */
const ingestUrl = () => process.env.TAVRIN_ANALYTICS_URL?.trim() || null;

/** Uploads what happened since the last time if the owner agreed to it. Never fails. */
export async function syncIfConsented(signal?: AbortSignal): Promise<void> {
  try {
    const url = ingestUrl();
    if (url && getAnalyticsConsent() === 'opted_in') await sync(url, signal);
  } catch (err) {
    // A refused connection, a timeout and a stop through `signal` all end here, before any event
    // has been flagged.
    log.warn({ err }, 'Analytics sync error (non-fatal)');
  }
}

type AnalyticsConsent = (typeof CONSENTS)[number];

/** Nothing leaves the computer until the owner agrees. */
export const getAnalyticsConsent = (): AnalyticsConsent =>
  getAppSetting(CONSENT_KEY) === 'opted_in' ? 'opted_in' : 'opted_out';

export const setAnalyticsConsent = (consent: AnalyticsConsent): void => setAppSetting(CONSENT_KEY, consent);

async function sync(url: string, signal?: AbortSignal): Promise<void> {
  const deviceId = insertAppSettingOnce(DEVICE_KEY, randomUUID());
  // Taken before the request, because the next summary starts here: a message written while the
  // upload runs is then counted next time instead of being missed.
  const periodEnd = timestamp();
  const batch = getDb()
    .select()
    .from(analyticsEvents)
    .where(eq(analyticsEvents.synced, false))
    .orderBy(asc(analyticsEvents.createdAt))
    .limit(MAX_EVENTS_PER_SYNC)
    .all();
  // Whichever signal fires first makes `fetch` reject, so a server that never answers cannot hold
  // up the caller for good.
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
  // Only the status is of use, and cancelling the unread body lets go of the connection.
  await response.body?.cancel();
  if (!response.ok) {
    log.warn({ status: response.status }, 'Analytics sync failed');
    return;
  }
  // The flags and the time change together or not at all. The ids are those of the whole batch,
  // withheld errors included; otherwise the same errors would come up in every sync and use up its
  // limit. Of 10 events with 3 errors, 7 are sent and 10 are flagged.
  getDb().transaction(() => {
    const ids = batch.map(({ id }) => id);
    getDb().update(analyticsEvents).set({ synced: true }).where(inArray(analyticsEvents.id, ids)).run();
    setAppSetting(LAST_SYNC_KEY, periodEnd);
  });
  log.info({ events: batch.length }, 'Analytics sync completed');
}

/** How much Tavrin was used in all workspaces since `start`. Both are ISO-8601. */
function buildSummary(start: string, end: string) {
  const started = gte(workflowRuns.startTime, start);
  // A sum over no rows is null, which the `?? 0` below turn into 0.
  const usage = getDb()
    .select({
      cost: sum(llmUsage.cost).mapWith(Number),
      input: sum(llmUsage.inputTokens).mapWith(Number),
      output: sum(llmUsage.outputTokens).mapWith(Number),
    })
    .from(llmUsage)
    .where(gte(llmUsage.createdAt, start))
    .get();
  return {
    period_start: start,
    period_end: end,
    chat_messages_sent: rowCount(
      chatMessages,
      and(
        // By way of the chats there is an index; otherwise every message would be read.
        inArray(chatMessages.sessionId, getDb().select({ id: chatSessions.id }).from(chatSessions)),
        gte(chatMessages.createdAt, start),
        eq(chatMessages.role, 'user'),
      ),
    ),
    playbook_runs_started: rowCount(workflowRuns, started),
    playbook_runs_completed: rowCount(workflowRuns, and(started, eq(workflowRuns.status, 'completed'))),
    playbook_runs_failed: rowCount(workflowRuns, and(started, eq(workflowRuns.status, 'failed'))),
    connections_connected: rowCount(connections, eq(connections.status, 'connected')),
    llm_cost_usd: usage?.cost ?? 0,
    llm_tokens_total: (usage?.input ?? 0) + (usage?.output ?? 0),
  };
}
