/*
 * Keeps one reporting connection per workspace and drives its cycles. Enrolling, disconnecting and
 * the coding choices change the stored policy and state, make the running cycle stale and start a
 * new one behind it; the background job and a retry timer start cycles too. The stored records
 * carry consent and progress, while the maps in memory hold only running cycles, timers and
 * generation counters. Records must be written after the old cycle is invalidated, and localStatus
 * can be read at any time because it works from the records alone.
 */
import { randomInt, randomUUID } from 'node:crypto';
import { getDb, timestamp, workspacesWith } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ORG_ARM_LIMITS } from '#shared/schemas/orgArmPayload.ts';
import { reportedAgents } from '../reports/buildArmCloudSnapshot.ts';
import { registerBackgroundJob } from './backgroundJobs.ts';
import {
  boundCodingPolicy,
  codingStatus,
  disableCodingPolicy,
  enableCodingPolicy,
  readCoding,
  type CodingStatus,
} from './codingReporting.ts';
import type { CodingPreview, ReportingDeps } from './reportingDeps.ts';
import {
  isBound,
  nextDueAt,
  runReportingCycle,
  StaleReportingError,
  workspaceNameOf,
} from './reportingCycle.ts';
import {
  ARM_POLICY_KEY,
  armRegistrationSchema,
  reportingPolicy,
  reportingState,
  unlessDamaged,
  type ReportingPolicy,
  type ReportingState,
} from './reportingRecords.ts';
import { fetchAvailability, type OrganizationStatus } from './requestReporting.ts';

const log = createLogger('org-reporting');

const MAX_JITTER_MS = 120_000;
/** A timer takes no longer wait, and would fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;
/**
 * Sources in other states are ignored during enrollment: they can neither be replaced nor block a
 * new connection.
 */
const CONNECTED_STATES: ReadonlySet<string> = new Set(['enabled', 'disconnected']);

export interface LocalReportingStatus {
  workspaceName: string | null;
  agentNames: string[];
  inventoryOverLimit: boolean;
  enabled: boolean;
  sourceId: string | null;
  orgId: string | null;
  lastReceivedAt: string | null;
  lastReportAsOf: string | null;
  /** A code that says why nothing is reported. */
  paused: string | null;
  /**
   * True while something still has to get through: a built report, a disconnect, or the
   * registration of an enabled connection.
   */
  pending: boolean;
  nextDueAt: string | null;
  busy: boolean;
}

export interface ArmReporter {
  availability(): Promise<OrganizationStatus>;
  localStatus(workspaceId: string): LocalReportingStatus;
  enroll(
    workspaceId: string,
    replaceSourceId?: string,
    expectedOrgId?: string,
  ): Promise<LocalReportingStatus>;
  disconnect(workspaceId: string): Promise<void>;
  cycle(workspaceId: string): Promise<void>;
  checkDue(): Promise<void>;
  start(): void;
  stop(): void;
  codingStatus(workspaceId: string): CodingStatus;
  codingPreview(): Promise<CodingPreview>;
  codingEnable(workspaceId: string, orgId: string, allowedOwners: string[]): Promise<CodingStatus>;
  codingDisable(workspaceId: string): CodingStatus;
}

interface RunningCycle {
  controller: AbortController;
  promise: Promise<void>;
}

/** Reports what workspaces use to their organization, once a day and only with the owner's consent. */
export function createArmReporter(deps: ReportingDeps): ArmReporter {
  const running = new Map<string, RunningCycle>();
  const retryTimers = new Map<string, NodeJS.Timeout>();
  /** Raised by every change of consent: a cycle that began before it stops at its next step. */
  const generations = new Map<string, number>();
  let unregister: (() => void) | null = null;
  let stopped = false;

  const generationOf = (workspaceId: string): number => generations.get(workspaceId) ?? 0;
  function clearRetry(workspaceId: string): void {
    clearTimeout(retryTimers.get(workspaceId));
    retryTimers.delete(workspaceId);
  }

  // Three things could carry old consent on: the running cycle, its later steps and a waiting
  // retry. The abort reaches work that listens to the signal, the raised generation is caught by
  // assertWanted, and the timer is removed. Callers do this before they write new records.
  function invalidate(workspaceId: string): void {
    generations.set(workspaceId, generationOf(workspaceId) + 1);
    running.get(workspaceId)?.controller.abort();
    clearRetry(workspaceId);
  }

  // One cycle per workspace at a time: a second caller gets the promise of the first, so it also
  // sees how that one fails.
  function cycle(workspaceId: string): Promise<void> {
    const current = running.get(workspaceId);
    if (current) return current.promise;
    const controller = new AbortController();
    const { signal } = controller;
    // Taken once at the start. If it is 2 here and consent changes, the map says 3 and the next
    // assertWanted throws.
    const generation = generationOf(workspaceId);
    const work = runReportingCycle({
      deps,
      workspaceId,
      signal,
      readCoding: () => readCoding(deps, workspaceId, signal),
      assertWanted() {
        if (stopped || signal.aborted || generationOf(workspaceId) !== generation) {
          throw new StaleReportingError('session_changed');
        }
      },
    });
    // Callers get the promise after this cleanup, not the bare work. Whoever waits for it
    // therefore finds the running entry gone and can start a fresh cycle instead of being handed
    // the finished one. The callback runs in a later microtask at the earliest, so the entry set
    // below is already there.
    const promise = work.finally(() => {
      if (running.get(workspaceId)?.controller === controller) running.delete(workspaceId);
      scheduleRetry(workspaceId);
    });
    running.set(workspaceId, { controller, promise });
    return promise;
  }

  function scheduleRetry(workspaceId: string): void {
    clearRetry(workspaceId);
    // No timer is set after stop, for a paused connection or when the retry time has passed. The
    // shared background job still comes by in those cases, as long as it is registered.
    const state = stopped ? null : unlessDamaged(() => reportingState.read(workspaceId));
    if (!state || state.paused !== null || state.retryNotBefore <= deps.now()) return;
    const wait = Math.min(state.retryNotBefore - deps.now(), MAX_TIMER_MS);
    const timer = setTimeout(() => runInBackground(workspaceId), wait);
    // The timer is unreferenced, so a waiting retry does not keep the process alive.
    retryTimers.set(workspaceId, timer.unref());
  }

  /** Local work never depends on reporting: what fails here is tried again later. */
  function runInBackground(workspaceId: string): void {
    cycle(workspaceId).catch((err: unknown) =>
      log.debug({ err, workspaceId }, 'Reporting did not get through'),
    );
  }

  /** Behind the cycle that is running, which was told to stop. */
  function cycleSoon(workspaceId: string): void {
    // Calling cycle directly would return the old, aborted promise while it is still winding down.
    // Its failure is swallowed here because only its end matters.
    const earlier = running.get(workspaceId)?.promise ?? Promise.resolve();
    void earlier.catch(() => {}).then(() => runInBackground(workspaceId));
  }

  // For a change in what a report contains. A report that is built but not yet sent reflects the
  // earlier choice, so it is dropped and the new cycle starts without it. With a disconnect
  // outstanding the state is left as it is.
  function rebuildSoon(workspaceId: string): void {
    invalidate(workspaceId);
    const state = unlessDamaged(() => reportingState.read(workspaceId));
    if (state && !state.disconnectPending) reportingState.write(workspaceId, { ...state, pending: null });
    cycleSoon(workspaceId);
  }

  function localStatus(workspaceId: string): LocalReportingStatus {
    const policy = unlessDamaged(() => reportingPolicy.read(workspaceId));
    const state = unlessDamaged(() => reportingState.read(workspaceId));
    // The reads above do not tell a damaged record from a missing one, so the plain reads are
    // tried once more to see whether they throw.
    const isDamaged =
      isUnreadable(() => reportingPolicy.read(workspaceId)) ||
      isUnreadable(() => reportingState.read(workspaceId));
    const bound = policy && isBound(deps, policy) ? policy : null;
    // One name beyond the limit is requested, which is enough to tell that there are too many.
    // With a limit of 50, a list of 51 sets inventoryOverLimit, however many more exist.
    const names = reportedAgents(workspaceId, ORG_ARM_LIMITS.inventoryAgents + 1).map(({ name }) => name);
    return {
      workspaceName: workspaceNameOf(workspaceId),
      agentNames: names,
      inventoryOverLimit: names.length > ORG_ARM_LIMITS.inventoryAgents,
      enabled: !isDamaged && bound?.enabled === true,
      sourceId: bound?.sourceId ?? null,
      orgId: bound?.orgId ?? null,
      paused: pausedCode(isDamaged, policy, bound, state),
      busy: running.has(workspaceId),
      ...progressOf(bound, state),
    };
  }

  async function enroll(workspaceId: string, replaceSourceId?: string, expectedOrgId?: string) {
    const userId = deps.userId();
    if (!userId) throw new Error('Sign in before connecting organization reporting.');
    // The request below takes time, and the user may sign out or switch accounts meanwhile. Both
    // the session and the user must be unchanged afterwards, or consent would be stored for the
    // wrong account. From that check to the end of the transaction nothing is awaited, so the
    // checks still hold when the records are written.
    const session = deps.sessionGeneration();
    const { org, enabled, sources } = await fetchAvailability(deps);
    if (deps.sessionGeneration() !== session || deps.userId() !== userId) {
      throw new Error('Your account changed. Try again.');
    }
    if (!enabled || !org) throw new Error('Reporting is not enabled for your organization.');
    // The caller can pass the organization that was shown when consent was given; a different one
    // now means that consent does not apply.
    if (expectedOrgId !== undefined && expectedOrgId !== org.id) {
      throw new Error('Your organization changed. Review the reporting disclosure and consent again.');
    }
    const workspaceName = workspaceNameOf(workspaceId);
    if (workspaceName === null) throw new Error('Workspace no longer exists.');

    const installationId = deps.installationId();
    const before = unlessDamaged(() => reportingPolicy.read(workspaceId));
    const stateBefore = unlessDamaged(() => reportingState.read(workspaceId));
    // Enrolling again with a healthy connection to the same organization changes nothing and keeps
    // its source. A paused or unreadable state goes on to a new enrollment.
    const isSame = before?.enabled && isBound(deps, before) && before.orgId === org.id;
    if (isSame && stateBefore?.paused === null) return localStatus(workspaceId);

    const connected = sources.filter(({ state }) => CONNECTED_STATES.has(state));
    if (replaceSourceId !== undefined && !connected.some(({ sourceId }) => sourceId === replaceSourceId)) {
      throw new Error('Choose an existing reporting connection to replace.');
    }
    // A connected source of this same installation and workspace must be the one named for
    // replacement. Without this check one workspace could end up with two connections.
    const own = connected.find(
      (source) => source.installationId === installationId && source.localWorkspaceId === workspaceId,
    );
    if (own && own.sourceId !== replaceSourceId) {
      throw new Error('This installation already has a reporting connection. Select it for replacement.');
    }

    invalidate(workspaceId);
    // A UUID without its 4 hyphens has 32 characters, so the whole id has 36. Each enrollment gets
    // a new one.
    const sourceId = `arm_${randomUUID().replaceAll('-', '')}`;
    // Parsing comes before the transaction, so a registration that does not fit the schema throws
    // and leaves both stored records as they were.
    const registration = armRegistrationSchema.parse({
      sourceId,
      installationId,
      localWorkspaceId: workspaceId,
      workspaceName,
      ...(replaceSourceId !== undefined && { replaceSourceId }),
    });
    const consentAt = timestamp(deps.now());
    // Policy and state are replaced together, so a new source never stands beside the progress of
    // an old one. Registration itself is left to the cycle: registered starts as false, and
    // localStatus shows the connection as pending until that changes.
    getDb().transaction(() => {
      reportingPolicy.write(workspaceId, {
        version: 1,
        enabled: true,
        orgId: org.id,
        userId,
        installationId,
        sourceId,
        consentAt,
      });
      reportingState.write(workspaceId, {
        version: 1,
        registration,
        registered: false,
        revision: 0,
        pending: null,
        lastReceivedAt: null,
        lastReportAsOf: null,
        retryNotBefore: 0,
        failures: 0,
        paused: null,
        disconnectPending: false,
        jitterMs: randomInt(MAX_JITTER_MS + 1),
      });
    });
    cycleSoon(workspaceId);
    return localStatus(workspaceId);
  }

  // Consent ends locally at once, and the organization is told afterwards by a background cycle.
  // The promise therefore resolves before that message has got through; disconnectPending keeps it
  // on record. Nothing happens without both records or when another account gave the consent.
  async function disconnect(workspaceId: string): Promise<void> {
    const policy = reportingPolicy.read(workspaceId);
    const state = reportingState.read(workspaceId);
    if (!policy || !state || policy.userId !== deps.userId()) return;
    invalidate(workspaceId);
    getDb().transaction(() => {
      disableCodingPolicy(workspaceId, deps.now());
      reportingPolicy.write(workspaceId, { ...policy, enabled: false });
      // Clearing pending drops the unsent report, and clearing paused and retryNotBefore lets the
      // disconnect go out without waiting for an earlier pause or delay.
      reportingState.write(workspaceId, {
        ...state,
        pending: null,
        disconnectPending: true,
        retryNotBefore: 0,
        paused: null,
      });
    });
    // It was stopped on purpose just now, so how it ends says nothing about the disconnect.
    await running.get(workspaceId)?.promise.catch(() => {});
    runInBackground(workspaceId);
  }

  // Workspaces take their turn one after another. Each failure is caught inside the loop, so one
  // workspace cannot keep the rest from being checked.
  async function checkDue(): Promise<void> {
    for (const workspaceId of workspacesWith(ARM_POLICY_KEY)) {
      await cycle(workspaceId).catch((err: unknown) =>
        log.debug({ err, workspaceId }, 'Reporting did not get through'),
      );
    }
  }

  async function codingEnable(workspaceId: string, orgId: string, allowedOwners: string[]) {
    const userId = deps.userId();
    if (!userId) throw new Error('Sign in before including Claude Code and Codex usage.');
    // Coding usage travels inside the workspace's report, so an enabled, unpaused connection to
    // the same organization has to exist first. These local checks come before the network
    // request.
    const { enabled, paused, orgId: reportsTo } = localStatus(workspaceId);
    if (!enabled || paused !== null || reportsTo !== orgId) {
      throw new Error('Connect this workspace to organization reporting first.');
    }
    const { org, capabilities } = await fetchAvailability(deps);
    if (org?.id !== orgId) {
      throw new Error('Your organization changed. Review the disclosure and consent again.');
    }
    if (!capabilities.codingAgents) {
      throw new Error(`${org.name} reporting does not accept Claude Code and Codex usage yet.`);
    }
    const installationId = deps.installationId();
    enableCodingPolicy(workspaceId, { orgId, userId, installationId, allowedOwners }, deps.now());
    rebuildSoon(workspaceId);
    return codingStatus(deps, workspaceId);
  }

  return {
    availability: () => fetchAvailability(deps),
    localStatus,
    enroll,
    disconnect,
    cycle,
    checkDue,
    start() {
      stopped = false;
      // Starting twice registers the job once, because unregister is already set the second time.
      unregister ??= registerBackgroundJob(checkDue);
    },
    stop() {
      // Set before the aborts: the cycles that end because of them call scheduleRetry, which would
      // otherwise set new timers.
      stopped = true;
      unregister?.();
      unregister = null;
      for (const { controller } of running.values()) controller.abort();
      for (const workspaceId of retryTimers.keys()) clearRetry(workspaceId);
    },
    codingStatus: (workspaceId) => codingStatus(deps, workspaceId),
    async codingPreview() {
      if (!deps.previewCodingAgents) {
        throw new Error('Claude Code and Codex reporting is not available in this build.');
      }
      return deps.previewCodingAgents();
    },
    codingEnable,
    codingDisable(workspaceId) {
      // Must be read before the policy is disabled, since afterwards it would be false in every
      // case. A rebuild is needed only if the usage was included and the workspace still reports.
      const wasIncluded = boundCodingPolicy(deps, workspaceId)?.enabled === true;
      disableCodingPolicy(workspaceId, deps.now());
      if (wasIncluded && localStatus(workspaceId).enabled) rebuildSoon(workspaceId);
      return codingStatus(deps, workspaceId);
    },
  };
}

function isUnreadable(read: () => unknown): boolean {
  try {
    read();
    return false;
  } catch {
    return true;
  }
}

/**
 * The order decides which reason is shown. Damage comes first because the records cannot be relied
 * on then; a policy that no longer fits this account or installation comes next, ahead of any
 * pause stored for it.
 */
function pausedCode(
  isDamaged: boolean,
  policy: ReportingPolicy | null,
  bound: ReportingPolicy | null,
  state: ReportingState | null,
): string | null {
  if (isDamaged) return 'saved_state_invalid';
  if (policy && !bound) return 'connection_changed';
  return state?.paused ?? null;
}

function progressOf(bound: ReportingPolicy | null, state: ReportingState | null) {
  if (!bound || !state)
    return { lastReceivedAt: null, lastReportAsOf: null, pending: false, nextDueAt: null };
  const { lastReceivedAt, lastReportAsOf, pending, disconnectPending, registered } = state;
  // Right after enrollment there is no built report and no disconnect, but registered is false, so
  // pending is true. nextDueAt stays null until a first report exists.
  return {
    lastReceivedAt,
    lastReportAsOf,
    pending: pending !== null || disconnectPending || (bound.enabled && !registered),
    nextDueAt: lastReportAsOf && timestamp(nextDueAt(state)),
  };
}
