/*
 * Connects the reporter to the desktop app: its database, its installation id, its clock and the
 * two workers. One reporter exists between start and stop, and armReporter throws outside that
 * time. Readers of coding logs pass through readLogs, which adds the log paths and the current
 * time to each request.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { getSqlite } from '#main/db/index.ts';
import { codingAgentsSectionSchema } from '#shared/schemas/codingAgentsSection.ts';
import { armInstallationId } from './armInstallationId.ts';
import { createArmReporter, type ArmReporter } from './armReporter.ts';
import { runCodingWorker } from './codingJob.ts';
import type { CodingPreview, ReportingDeps } from './reportingDeps.ts';
import { buildArmSnapshotInWorker } from './snapshotJob.ts';

/** Who is signed in, and the way to their organization. */
export type ReportingAccount = Pick<ReportingDeps, 'userId' | 'sessionGeneration' | 'fetch'>;

let reporter: ArmReporter | undefined;

/** The reporter of this installation. */
export function armReporter(): ArmReporter {
  if (!reporter) throw new Error('Organization reporting is still starting. Try again in a moment.');
  return reporter;
}

const snapshotWorker = new URL('../../workers/arm-snapshot-worker.ts', import.meta.url);
const codingWorker = new URL('../../workers/coding-agents-worker.ts', import.meta.url);

function initializeDesktopArmReporting(account: ReportingAccount): ArmReporter {
  if (reporter) return reporter;
  let installationId: string | undefined;
  const readLogs = (request: object, signal?: AbortSignal) =>
    runCodingWorker(codingWorker, { ...request, paths: codingLogPaths(), now: Date.now() }, { signal });
  reporter = createArmReporter({
    ...account,
    databasePath: getSqlite().name,
    // Looked up on first use and then remembered for as long as this reporter exists.
    installationId: () => (installationId ??= armInstallationId(getAppConfig().userDataDir)),
    now: Date.now,
    buildSnapshot: (request, options) =>
      buildArmSnapshotInWorker(request, { ...options, workerPath: snapshotWorker }),
    // Text that is not JSON or does not fit the schema throws here, which readCoding records as
    // read_failed.
    readCodingAgents: async (allowedOwners, { signal }) =>
      codingAgentsSectionSchema.parse(JSON.parse(await readLogs({ mode: 'report', allowedOwners }, signal))),
    previewCodingAgents: async () => JSON.parse(await readLogs({ mode: 'preview' })) as CodingPreview,
  });
  return reporter;
}

/** Starts the reports of all workspaces; the returned function ends them. */
export function startDesktopArmReporting(account: ReportingAccount): () => void {
  const started = initializeDesktopArmReporting(account);
  started.start();
  // Stopping comes before the reference is dropped, so the next start builds a new reporter with
  // the account it is given.
  return () => {
    started.stop();
    reporter = undefined;
  };
}

/** Where Claude Code and Codex keep the logs of their sessions. */
export function codingLogPaths(
  userDataDir: string = getAppConfig().userDataDir,
  env: Readonly<Record<string, string | undefined>> = process.env,
) {
  // With || an empty variable counts as unset, so the folder in the home directory is used.
  // CODEX_HOME=/data/codex gives /data/codex/sessions and /data/codex/archived_sessions.
  const codexHome = env.CODEX_HOME || join(homedir(), '.codex');
  return {
    claudeProjectsDir: join(env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), 'projects'),
    codexDirs: [join(codexHome, 'sessions'), join(codexHome, 'archived_sessions')],
    cachePath: join(userDataDir, 'coding-agents', 'usage-cache.json'),
  };
}
