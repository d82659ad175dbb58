/*
 * Gathers a snapshot of the installation from the model gateway, the database and the size of the
 * database file. The counts come from separate queries run one after the other, with no filter on
 * the workspace. A query that fails makes the whole call fail, but a file that cannot be measured
 * does not.
 */
import { statSync } from 'node:fs';
import { and, eq, gte, inArray } from 'drizzle-orm';
import { getAppConfig } from '#main/config/index.ts';
import { analyticsEvents, connections, hooks, rowCount, timestamp, workflowRuns } from '#main/db/index.ts';
import { llmGateway, type ProviderState } from '#main/models/index.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** What support asks about an installation, over all workspaces. */
export interface InstallationStatus {
  providers: Record<'anthropic' | 'google' | 'openai', { state: ProviderState }>;
  activeRuns: number;
  scheduledHooks: number;
  connectedMcp: number;
  dbSizeBytes: number;
  /**
   * A rolling 24 hours, not the calendar day.
   */
  recentErrors24h: number;
}

/**
 * Runs that await input are left out of the active ones, and schedules that are switched off out
 * of the hooks.
 */
export function getInstallationStatus(): InstallationStatus {
  const { anthropic, google, openai } = llmGateway.getProviderStatus();
  return {
    providers: { anthropic: { state: anthropic }, google: { state: google }, openai: { state: openai } },
    activeRuns: rowCount(
      workflowRuns,
      inArray(workflowRuns.status, ['running', 'step_running', 'awaiting_approval']),
    ),
    scheduledHooks: rowCount(hooks, and(eq(hooks.type, 'schedule'), eq(hooks.active, true))),
    connectedMcp: rowCount(connections, eq(connections.status, 'connected')),
    dbSizeBytes: sizeOf(getAppConfig().dbPath),
    recentErrors24h: rowCount(
      analyticsEvents,
      and(
        eq(analyticsEvents.eventType, 'error'),
        gte(analyticsEvents.createdAt, timestamp(Date.now() - DAY_MS)),
      ),
    ),
  };
}

function sizeOf(file: string): number {
  try {
    return statSync(file).size;
  } catch {
    // A missing or unreadable file counts as 0 bytes, the same as an empty one.
    return 0;
  }
}
