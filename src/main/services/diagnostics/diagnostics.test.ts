/*
 * Checks the installation-wide counts, the cost totals and the opening of the logs with real rows
 * and files. The clock stands still at a local noon and rows are dated a number of hours before
 * it, so the side of a time limit on which a row falls does not depend on when the tests run.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import {
  analyticsEvents,
  connections,
  getDb,
  hooks,
  llmUsage,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useDataFolder } from '../dataFolder.fixture.ts';
import { getInstallationCosts, getInstallationStatus, revealLogsFolder } from './diagnostics.ts';

// One temporary folder serves the whole file, so what a test writes there is still there for the
// next.
useDataFolder();
useTestDatabase();

const HOUR = 3_600_000;
/**
 * Built from local date parts because today's costs start at local midnight, exactly twelve hours
 * earlier.
 */
const noon = new Date(2026, 5, 15, 12).getTime();
const hoursAgo = (hours: number) => timestamp(noon - hours * HOUR);
// Only Date is faked. Real timers keep running, so awaited work cannot hang on a stopped clock.
beforeEach(() => void vi.useFakeTimers({ now: noon, toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

it('counts what runs, what is planned and what went wrong in all workspaces', () => {
  const row = { workspaceId: 'w', createdAt: hoursAgo(1), name: 'N' };
  // A run that awaits input does not count as active, nor does a completed one, so five rows give
  // 3.
  getDb()
    .insert(workflowRuns)
    .values(
      (['running', 'step_running', 'awaiting_approval', 'awaiting_input', 'completed'] as const).map(
        (status) => ({
          id: status,
          workspaceId: status,
          agentId: 'a',
          startTime: hoursAgo(1),
          status,
        }),
      ),
    )
    .run();
  getDb()
    .insert(hooks)
    .values([
      { ...row, id: '1', type: 'schedule' },
      { ...row, id: '2', type: 'schedule', active: false },
      { ...row, id: '3', type: 'webhook' },
    ])
    .run();
  const connection = { ...row, type: 't', config: {} as ConnectionConfig };
  getDb()
    .insert(connections)
    .values([
      { ...connection, id: '1', status: 'connected' },
      { ...connection, id: '2' },
    ])
    .run();
  // The day's limit lies between the errors of 23 and 25 hours ago. The navigation event is recent
  // but no error, which leaves 1.
  const error = { eventType: 'error', eventName: 'error.uncaught', sessionId: 's' };
  getDb()
    .insert(analyticsEvents)
    .values([
      { ...error, id: '1', createdAt: hoursAgo(23) },
      { ...error, id: '2', createdAt: hoursAgo(25) },
      { ...error, id: '3', eventType: 'navigation', createdAt: hoursAgo(1) },
    ])
    .run();
  const counts = { activeRuns: 3, scheduledHooks: 1, connectedMcp: 1, recentErrors24h: 1 };
  const providers = {
    anthropic: { state: 'not_configured' },
    google: { state: 'not_configured' },
    openai: { state: 'not_configured' },
  };
  expect(getInstallationStatus()).toEqual({ ...counts, providers, dbSizeBytes: 0 });
  // The size was 0 before this write; the text is twelve ASCII characters, so twelve bytes.
  writeFileSync(getAppConfig().dbPath, 'twelve bytes');
  expect(getInstallationStatus().dbSizeBytes).toBe(12);
});

it('sums up costs from midnight, a week, a month and ever', () => {
  expect(getInstallationCosts()).toEqual({ today: 0, week: 0, month: 0, all: 0 });
  const call = { model: 'm', inputTokens: 1, outputTokens: 1 };
  // Costs of 1, 10, 100 and 1000 make each total show which rows went into it. The call of 13
  // hours ago was yesterday, so it is missing from today but part of the week: 1 + 10 = 11.
  getDb()
    .insert(llmUsage)
    .values(
      [11, 13, 8 * 24, 31 * 24].map((hours, i) => ({
        ...call,
        id: `${i}`,
        workspaceId: `${i}`,
        cost: 10 ** i,
        createdAt: hoursAgo(hours),
      })),
    )
    .run();
  expect(getInstallationCosts()).toEqual({ today: 1, week: 11, month: 111, all: 1111 });
});

it('shows the log file, or its folder while there is none', async () => {
  const shown: string[] = [];
  // Both ways of showing write to one list, so the final check covers the order as well as the
  // paths.
  const show = async (item: string) => void shown.push(item);
  onTestFinished(provide(desktop, { showItemInFolder: show, openPath: show } as Partial<Desktop> as Desktop));
  const { logsDir } = getAppConfig();
  expect(await revealLogsFolder()).toEqual({ logsDir });
  mkdirSync(logsDir, { recursive: true });
  writeFileSync(path.join(logsDir, 'app.log'), '');
  await revealLogsFolder();
  expect(shown).toEqual([logsDir, path.join(logsDir, 'app.log')]);
});
