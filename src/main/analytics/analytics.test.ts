/*
 * Exercises recording, consent and upload against a test database and a local web service that
 * takes the place of the upload address. The clock stands at a fixed date unless a test advances
 * it, so timestamps can be compared exactly. Rows are inserted directly where the summary needs
 * something to count.
 */
import { homedir } from 'node:os';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  analyticsEvents,
  chatMessages,
  chatSessions,
  closeDb,
  connections,
  getAppSetting,
  getDb,
  llmUsage,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { startWebService } from '#tests/support/webService.ts';
import { initSession, track, trackError } from './recorder.ts';
import { getLastSync, setAnalyticsConsent, syncIfConsented } from './syncIfConsented.ts';

useTestDatabase();

/**
 * Months count from 0, so this is midnight UTC on 1 June 2026.
 */
const start = Date.UTC(2026, 5, 1);
const DAY = 24 * 60 * 60 * 1000;
// Only `Date` is faked, so real timers keep running while requests go to the local service.
beforeEach(() => void vi.useFakeTimers({ now: start, toFake: ['Date'] }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const events = () => getDb().select().from(analyticsEvents).all();

it('keeps the events of 90 days, under the session of the start that recorded them', () => {
  track('navigation', 'view.open', { view: 'early' });
  const old = { eventType: 'navigation', eventName: 'old', sessionId: 'old' };
  // One day on either side of the limit: the row of 89 days must survive `initSession`, that of 91
  // must not.
  getDb()
    .insert(analyticsEvents)
    .values([89, 91].map((days) => ({ ...old, id: `${days}`, createdAt: timestamp(start - days * DAY) })))
    .run();
  initSession();
  track('navigation', 'view.open', { view: 'home' });
  // The query sets no order, so this relies on rows coming back as they were inserted.
  const [early, kept, first, later] = events();
  expect([early?.eventName, kept?.id, first?.eventName, later?.properties]).toEqual([
    'view.open',
    '89',
    'session.start',
    { view: 'home' },
  ]);
  expect(first?.sessionId).toBe(later?.sessionId);
  expect(first?.sessionId).not.toBe(early?.sessionId);
});

it('records errors without secrets and paths of the owner, and never fails itself', () => {
  trackError({ message: `No file ${homedir()}/a, token=abc123456`, stack: 'x'.repeat(9999) });
  expect(events()[0]?.properties).toEqual({
    message: 'No file ~/a, token=[redacted]',
    stack: 'x'.repeat(4000),
  });
  closeDb();
  // The database is closed and the error is empty here; a throw would fail the test.
  trackError({});
});

async function ingest(status = 200) {
  // The service answers with this same object each time, so a test can change the status between
  // two uploads.
  const answer = { status };
  const service = await startWebService(() => answer);
  vi.stubEnv('TAVRIN_ANALYTICS_URL', service.url);
  return { ...service, answer };
}

it('uploads nothing and makes no device id before the owner agrees', async () => {
  const { requests } = await ingest();
  // No choice is stored yet; the second call covers an explicit refusal.
  await syncIfConsented();
  setAnalyticsConsent('opted_out');
  await syncIfConsented();
  expect([requests, getAppSetting('analytics_device_id')]).toEqual([[], null]);
});

it('uploads events but no errors, and after a refusal all of it again', async () => {
  const { requests, answer } = await ingest(503);
  setAnalyticsConsent('opted_in');
  trackError({ message: 'Broken' });
  track('navigation', 'view.open', { view: 'home' });
  const row = { workspaceId: 'w', createdAt: timestamp(), updatedAt: timestamp(), name: 'N', type: 't' };
  getDb()
    .insert(chatSessions)
    .values({ ...row, id: 's' })
    .run();
  getDb()
    .insert(chatMessages)
    .values([
      { ...row, id: '1', sessionId: 's', role: 'user' },
      { ...row, id: '2', sessionId: 's', role: 'assistant' },
    ])
    .run();
  // One run per status: the summary below must show 3 started, 1 completed and 1 failed, as the
  // running one counts only as started.
  getDb()
    .insert(workflowRuns)
    .values(
      (['completed', 'failed', 'running'] as const).map((status) => ({
        ...row,
        id: status,
        status,
        agentId: 'a',
        startTime: timestamp(),
      })),
    )
    .run();
  getDb()
    .insert(connections)
    .values({ ...row, id: 'c', status: 'connected', config: {} as ConnectionConfig })
    .run();
  getDb()
    .insert(llmUsage)
    .values({ ...row, id: 'u', model: 'm', inputTokens: 5, outputTokens: 7, cost: 0.5 })
    .run();

  await syncIfConsented();
  // After the 503 neither the time of the last sync nor the `synced` marks may change, or the next
  // upload would leave these events out.
  expect([getLastSync(), events().map(({ synced }) => synced)]).toEqual([null, [false, false]]);
  vi.advanceTimersByTime(1000);
  answer.status = 200;
  await syncIfConsented();
  const end = '2026-06-01T00:00:01.000Z';
  // The error is marked as synced too, although the upload checked below holds only `view.open`.
  expect([getLastSync(), events().map(({ synced }) => synced)]).toEqual([end, [true, true]]);

  const [refused, taken] = requests.map(({ body }) => body as Record<string, unknown>);
  expect(taken).toEqual({
    device_id: expect.stringMatching(/^[\da-f-]{36}$/),
    app_version: expect.stringMatching(/^\d+\.\d+\.\d+/),
    platform: `${process.platform}-${process.arch}`,
    events: [expect.objectContaining({ event_name: 'view.open', properties: { view: 'home' } })],
    summary: {
      period_start: '1970-01-01T00:00:00.000Z',
      period_end: end,
      chat_messages_sent: 1,
      playbook_runs_started: 3,
      playbook_runs_completed: 1,
      playbook_runs_failed: 1,
      connections_connected: 1,
      llm_cost_usd: 0.5,
      llm_tokens_total: 12,
    },
  });
  expect(refused?.device_id).toBe(taken?.device_id);

  vi.advanceTimersByTime(1000);
  await syncIfConsented();
  // The new period starts where the last one ended, one second after the time that the rows carry,
  // so nothing is counted twice.
  expect(requests[2]?.body).toMatchObject({
    events: [],
    summary: { period_start: end, chat_messages_sent: 0, llm_cost_usd: 0, llm_tokens_total: 0 },
  });
});
