import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, projects, timestamp } from '#main/db/index.ts';
import type { CodingAgentsSection } from '#shared/schemas/codingAgentsSection.ts';
import { ORG_ARM_LIMITS, type OrgArmPayload } from '#shared/schemas/orgArmPayload.ts';
import { armOriginsFor, hasLegacyArmImports } from './armOrigins.ts';
import { ArmSnapshotJobError } from './snapshotJob.ts';
import type { ReportingDeps } from './reportingDeps.ts';
import {
  reportingPolicy,
  reportingState,
  type ReportingPolicy,
  type ReportingState,
} from './reportingRecords.ts';
import { ReportingError, requestReporting } from './requestReporting.ts';

const MINUTE = 60_000;
const FIRST_RETRY_MS = 5 * MINUTE;
const LONGEST_RETRY_MS = 6 * 60 * MINUTE;

/** Failures that no later attempt mends: the owner has to connect again, or has too much to report. */
const NEEDS_OWNER: ReadonlySet<string> = new Set([
  'connection_changed',
  'reporting_disabled',
  'source_replaced',
  'snapshot_limit',
  'snapshot_invalid',
]);

/** The work began for an account, a consent or a workspace that is no longer the same. */
export class StaleReportingError extends ReportingError {}

export interface CycleRun {
  deps: ReportingDeps;
  workspaceId: string;
  signal: AbortSignal;
  /** Fails once the reporter stopped, or this run was overtaken. */
  assertWanted(): void;
  readCoding(policy: ReportingPolicy): Promise<CodingAgentsSection | undefined>;
}

/** When the next report is due, in milliseconds since the epoch; 0 for at once. */
export function nextDueAt({ lastReportAsOf, lastReceivedAt, jitterMs }: ReportingState): number {
  if (!lastReportAsOf) return 0;
  const last = Math.min(Date.parse(lastReportAsOf), Date.parse(lastReceivedAt ?? lastReportAsOf));
  return last + ORG_ARM_LIMITS.dailyIntervalMs + jitterMs;
}

/** One step further with a workspace: disconnects it, introduces it or sends its report, whatever is due. */
export async function runReportingCycle(run: CycleRun): Promise<void> {
  const { deps, workspaceId } = run;
  const policy = reportingPolicy.read(workspaceId);
  const state = reportingState.read(workspaceId);
  if (!policy || !state || !isBound(deps, policy)) return;
  if (state.paused !== null || deps.now() < state.retryNotBefore) return;

  const assertCurrent = currencyCheck(run, policy);
  try {
    if (state.disconnectPending) await disconnectSource(run, policy, assertCurrent);
    else if (policy.enabled) await reportWhatIsDue(run, policy, assertCurrent);
  } catch (error) {
    // Work that was overtaken writes nothing over what came after it.
    if (error instanceof StaleReportingError || run.signal.aborted) throw error;
    assertCurrent();
    recordFailure(run, error);
    throw error;
  }
}

/** Whether a consent was given by this account on this installation. */
export const isBound = (
  deps: ReportingDeps,
  { userId, installationId }: { userId: string; installationId: string },
): boolean => userId === deps.userId() && installationId === deps.installationId();

function currencyCheck({ deps, workspaceId, assertWanted }: CycleRun, policy: ReportingPolicy): () => void {
  const session = deps.sessionGeneration();
  return () => {
    assertWanted();
    if (deps.sessionGeneration() !== session || deps.userId() !== policy.userId) {
      throw new StaleReportingError('session_changed');
    }
    const current = reportingPolicy.read(workspaceId);
    if (current?.sourceId !== policy.sourceId || current.enabled !== policy.enabled) {
      throw new StaleReportingError('connection_changed');
    }
    if (!workspaceNameOf(workspaceId)) throw new StaleReportingError('workspace_closed');
  };
}

export const workspaceNameOf = (workspaceId: string): string | null =>
  getDb().select({ name: projects.name }).from(projects).where(eq(projects.id, workspaceId)).get()?.name ??
  null;

function requireState(workspaceId: string): ReportingState {
  const state = reportingState.read(workspaceId);
  if (!state) throw new StaleReportingError('connection_changed');
  return state;
}

function update(workspaceId: string, changes: Partial<ReportingState>): ReportingState {
  const next = { ...requireState(workspaceId), ...changes };
  reportingState.write(workspaceId, next);
  return next;
}

const SUCCEEDED = { failures: 0, retryNotBefore: 0 };

async function disconnectSource(
  { deps, workspaceId, signal }: CycleRun,
  { sourceId }: ReportingPolicy,
  assertCurrent: () => void,
): Promise<void> {
  const path = `/sources/${encodeURIComponent(sourceId)}`;
  try {
    await requestReporting(deps, path, { method: 'DELETE', signal, assertCurrent });
  } catch (error) {
    // One that the service does not know is as good as disconnected.
    if (!(error instanceof ReportingError) || error.status !== 404) throw error;
  }
  update(workspaceId, { ...SUCCEEDED, disconnectPending: false, registered: false });
}

async function reportWhatIsDue(
  run: CycleRun,
  policy: ReportingPolicy,
  assertCurrent: () => void,
): Promise<void> {
  const { deps, workspaceId, signal } = run;
  const send = (path: string, body: unknown) =>
    requestReporting(deps, path, { method: 'POST', body, signal, assertCurrent });

  let state = requireState(workspaceId);
  if (!state.registered) {
    await send('/sources', state.registration);
    state = update(workspaceId, { ...SUCCEEDED, registered: true });
  }
  if (!state.pending && deps.now() < nextDueAt(state)) return;

  // Kept before it is sent: after a crash the same report goes out under the same number.
  const pending = state.pending ?? (await build(run, policy, assertCurrent));
  if (!state.pending) state = update(workspaceId, { pending, revision: state.revision + 1 });
  await send('/reports', { sourceId: policy.sourceId, revision: state.revision, report: pending });
  update(workspaceId, {
    ...SUCCEEDED,
    pending: null,
    lastReceivedAt: timestamp(deps.now()),
    lastReportAsOf: pending.reportAsOf,
  });
}

async function build(
  run: CycleRun,
  policy: ReportingPolicy,
  assertCurrent: () => void,
): Promise<OrgArmPayload> {
  const { deps, workspaceId, signal } = run;
  const catalog = hasLegacyArmImports(workspaceId) ? await fetchSharedItems(run, assertCurrent) : [];
  const codingAgents = await run.readCoding(policy);
  assertCurrent();
  const origins = armOriginsFor(workspaceId, policy.orgId, policy.userId, catalog);
  return deps.buildSnapshot(
    {
      databasePath: deps.databasePath,
      workspaceId,
      context: { origins: Object.fromEntries(origins), ...(codingAgents && { codingAgents }) },
      now: deps.now(),
    },
    { assertCurrent, signal },
  );
}

const SharedItemsSchema = z.object({ docs: z.array(z.object({ id: z.string(), kind: z.string() })) });

/** Tells where agents came from that were added long ago; a report can do without. */
async function fetchSharedItems({ deps, signal }: CycleRun, assertCurrent: () => void) {
  const response = await deps.fetch('/shared-docs', { signal, assertCurrent });
  const answer = SharedItemsSchema.safeParse(response?.ok ? await response.json().catch(() => null) : null);
  return answer.success ? answer.data.docs : [];
}

function recordFailure({ deps, workspaceId }: CycleRun, error: unknown): void {
  const state = reportingState.read(workspaceId);
  if (!state) return;
  const code = error instanceof ReportingError || error instanceof ArmSnapshotJobError ? error.code : null;
  const wait = Math.min(FIRST_RETRY_MS * 2 ** state.failures, LONGEST_RETRY_MS);
  const { retryAfterMs: asked = 0, status = 0 } = error instanceof ReportingError ? error : {};
  // A service that is busy, or wants a newer sign-in, has not refused the report.
  const isRefused = status !== 401 && status !== 429;
  reportingState.write(workspaceId, {
    ...state,
    failures: state.failures + 1,
    retryNotBefore: deps.now() + Math.max(wait, asked),
    paused: isRefused && code !== null && NEEDS_OWNER.has(code) ? code : null,
  });
}
