/*
 * Manages the separate consent to add coding agent usage to a workspace's report, and reads that
 * usage when a report is built. The policy record holds the consent and the allowed owners, the
 * state record how the last read went. A policy counts only while it matches the workspace's
 * reporting policy, so status and reading both go through the same check.
 */
import { getDb, timestamp, workspacesWith } from '#main/db/index.ts';
import type { CodingAgentsSection } from '#shared/schemas/codingAgentsSection.ts';
import { CodingAgentsJobError } from './codingJob.ts';
import type { ReportingDeps } from './reportingDeps.ts';
import {
  CODING_POLICY_KEY,
  codingPolicy,
  codingState,
  reportingPolicy,
  unlessDamaged,
  type CodingPolicy,
  type CodingState,
} from './reportingRecords.ts';
import { isBound } from './reportingCycle.ts';

/** A host, a slash and an owner. */
const OWNER = /^[a-z0-9.-]+\/[a-z0-9_.~-]+$/;

export interface CodingStatus {
  enabled: boolean;
  allowedOwners: string[];
  consentAt: string | null;
  state: CodingState | null;
  includedInOtherWorkspace: boolean;
  /** This build can read the logs of coding agents. */
  readerAvailable: boolean;
}

/** The consent to include coding agents, as long as it belongs to the workspace's consent to report. */
export function boundCodingPolicy(deps: ReportingDeps, workspaceId: string): CodingPolicy | null {
  const policy = unlessDamaged(() => codingPolicy.read(workspaceId));
  const reporting = unlessDamaged(() => reportingPolicy.read(workspaceId));
  // If the workspace is later connected for another organization or user, the old coding consent
  // stops counting without being rewritten.
  const isSame = policy && reporting?.userId === policy.userId && reporting.orgId === policy.orgId;
  return isSame && isBound(deps, policy) ? policy : null;
}

export function codingStatus(deps: ReportingDeps, workspaceId: string): CodingStatus {
  const policy = boundCodingPolicy(deps, workspaceId);
  // Without a matching policy the stored state is withheld too, so figures from an earlier consent
  // are not shown.
  return {
    enabled: policy?.enabled ?? false,
    allowedOwners: policy?.allowedOwners ?? [],
    consentAt: policy?.consentAt ?? null,
    state: policy && unlessDamaged(() => codingState.read(workspaceId)),
    includedInOtherWorkspace: enabledCodingPolicies().some(([id]) => id !== workspaceId),
    readerAvailable: deps.readCodingAgents !== undefined,
  };
}

function enabledCodingPolicies(): [string, CodingPolicy][] {
  return workspacesWith(CODING_POLICY_KEY).flatMap((id): [string, CodingPolicy][] => {
    const policy = unlessDamaged(() => codingPolicy.read(id));
    return policy?.enabled ? [[id, policy]] : [];
  });
}

/** The logs are the computer's, so they are part of one workspace's reports at most. */
export function enableCodingPolicy(
  workspaceId: string,
  consent: Pick<CodingPolicy, 'orgId' | 'userId' | 'installationId' | 'allowedOwners'>,
  now: number,
): void {
  // Trimming and lowercasing come before the Set, so " GitHub.com/Acme" and "github.com/acme"
  // become one entry. Blank entries are dropped, and a list of nothing else is refused.
  const allowedOwners = [...new Set(consent.allowedOwners.map((owner) => owner.trim().toLowerCase()))].filter(
    Boolean,
  );
  if (allowedOwners.length === 0) {
    throw new Error('Choose at least one repository owner whose sessions count as company work.');
  }
  // "acme" alone fails for want of a host, and "github.com/acme/app" fails because a second slash
  // is not allowed.
  const wrong = allowedOwners.find((owner) => !OWNER.test(owner));
  if (wrong) throw new Error(`Write "${wrong}" as host/owner, for example github.com/acme.`);

  const changedAt = timestamp(now);
  // Turning the others off and this one on happens in one transaction, so a failure cannot leave
  // two workspaces enabled or none.
  getDb().transaction(() => {
    for (const [id, policy] of enabledCodingPolicies()) {
      if (id !== workspaceId) codingPolicy.write(id, { ...policy, enabled: false, changedAt });
    }
    // The cleaned allowedOwners must come after the spread, or the list as typed would be stored.
    codingPolicy.write(workspaceId, {
      ...consent,
      version: 1,
      enabled: true,
      allowedOwners,
      consentAt: changedAt,
      changedAt,
    });
  });
}

export function disableCodingPolicy(workspaceId: string, now: number): void {
  const policy = unlessDamaged(() => codingPolicy.read(workspaceId));
  if (policy?.enabled)
    codingPolicy.write(workspaceId, { ...policy, enabled: false, changedAt: timestamp(now) });
}

const NOTHING_READ = {
  sessions: 0,
  excludedSessions: 0,
  unpricedTokens: 0,
  filesUnrecognized: 0,
  windowStart: null,
};

/** The section for a report. Without one that can be read, the report goes without it. */
export async function readCoding(
  deps: ReportingDeps,
  workspaceId: string,
  signal: AbortSignal,
): Promise<CodingAgentsSection | undefined> {
  const policy = boundCodingPolicy(deps, workspaceId);
  if (!policy?.enabled || !deps.readCodingAgents) return undefined;
  const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
  // Taken before the read and stored on failure as well, so it tells when the last attempt began,
  // not when one last succeeded.
  const lastReadAt = timestamp(deps.now());
  try {
    const section = await deps.readCodingAgents(policy.allowedOwners, { signal });
    codingState.write(workspaceId, {
      lastReadAt,
      lastError: null,
      sessions: sum(section.days.map(({ sessions }) => sessions)),
      excludedSessions: section.excludedSessions,
      unpricedTokens: sum(section.days.map(({ unpricedTokens }) => unpricedTokens)),
      filesUnrecognized: sum(section.tools.map(({ filesUnrecognized }) => filesUnrecognized)),
      windowStart: section.windowStart,
    });
    return section;
  } catch (error) {
    // A cancelled read must end the cycle. Returning undefined here would let it go on with a
    // report that lacks the section.
    if (signal.aborted) throw error;
    const lastError = error instanceof CodingAgentsJobError ? error.code : 'read_failed';
    // The counts of the last successful read are kept and only the time and error change; zeros
    // are used if there was none.
    const earlier = unlessDamaged(() => codingState.read(workspaceId)) ?? NOTHING_READ;
    codingState.write(workspaceId, { ...earlier, lastReadAt, lastError });
    return undefined;
  }
}
