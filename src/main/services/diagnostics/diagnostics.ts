/*
 * Answers questions about the installation as a whole: where its logs are, what the models cost,
 * and what state it is in. Costs and counts are read afresh from the database at each call,
 * without a filter on the workspace, and nothing is cached. A logs folder that cannot be shown or
 * a database file that cannot be measured does not make the call fail, while errors from the
 * queries reach the caller.
 */
import { existsSync, statSync } from 'node:fs';
import path from 'node:path';
import { and, eq, gte, inArray, sum } from 'drizzle-orm';
import { getAppConfig } from '#main/config/index.ts';
import { desktop } from '#main/contracts/desktop.ts';
import {
  analyticsEvents,
  connections,
  getDb,
  hooks,
  llmUsage,
  rowCount,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { llmGateway, type ProviderState } from '#main/models/index.ts';

const log = createLogger('diagnostics');
const DAY_MS = 24 * 60 * 60 * 1000;

/** Shows the owner the log file, or its folder while there is none, and answers where the folder is. */
export async function revealLogsFolder(): Promise<{ logsDir: string }> {
  const { logsDir } = getAppConfig();
  const logFile = path.join(logsDir, 'app.log');
  try {
    // The await has to stay inside the try, or a rejected promise would escape the catch.
    await (existsSync(logFile) ? desktop.showItemInFolder(logFile) : desktop.openPath(logsDir));
  } catch (err) {
    log.warn({ err }, 'The logs folder could not be shown');
  }
  // Returned after a failure too, so the caller can still tell the owner where to look.
  return { logsDir };
}

/**
 * The start itself is included. A sum over no rows is null in SQL, which becomes 0 here, and
 * Number turns the text that the sum comes back as into a number.
 */
const costSince = (start: string): number =>
  Number(
    getDb()
      .select({ cost: sum(llmUsage.cost) })
      .from(llmUsage)
      .where(gte(llmUsage.createdAt, start))
      .get()?.cost ?? 0,
  );

/** What the models cost in all workspaces, in US dollars. */
export function getInstallationCosts(): Record<'today' | 'week' | 'month' | 'all', number> {
  // Today begins at local midnight, while week and month are rolling spans of 7 and 30 times 24
  // hours. The spans overlap: a call from an hour ago at noon counts in all four, so they must not
  // be added up.
  return {
    today: costSince(timestamp(new Date().setHours(0, 0, 0, 0))),
    week: costSince(timestamp(Date.now() - 7 * DAY_MS)),
    month: costSince(timestamp(Date.now() - 30 * DAY_MS)),
    all: costSince(timestamp(0)),
  };
}

/** What support asks about an installation, over all workspaces. */
interface InstallationStatus {
  providers: Record<'anthropic' | 'google' | 'openai', { state: ProviderState }>;
  activeRuns: number;
  scheduledHooks: number;
  connectedMcp: number;
  dbSizeBytes: number;
  recentErrors24h: number;
}

export function getInstallationStatus(): InstallationStatus {
  // The gateway gives a bare state for each provider, which is wrapped in an object below.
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

/**
 * Gives 0 when the file is missing or cannot be read, so the other figures still arrive. An empty
 * file gives 0 as well.
 */
function sizeOf(file: string): number {
  try {
    return statSync(file).size;
  } catch {
    return 0;
  }
}
