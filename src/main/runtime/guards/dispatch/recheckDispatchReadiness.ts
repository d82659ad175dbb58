/*
 * Decides, just before a tool of a connection runs, whether the call still fits what was found
 * when its run was prepared. The connection id read from the tool name is compared with the
 * connections settled in the run's newest receipt, then the receipt's age is looked at, and only
 * for an expired one the connection's present health. A consequential call on a connection outside
 * a non-empty settled set is refused; all other paths let the call go on, and the reason code
 * tells which path it was. Departures are also recorded as contract events.
 */
import { desc, eq } from 'drizzle-orm';
import { mcpBridge, parseConnectionId } from '#main/connections/index.ts';
import { dependencyReceipts, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { recordContractEvent, type ContractEvent } from '#main/oversight/index.ts';

const log = createLogger('dispatch-readiness');

/** Their subject is no connection: none was settled on. */
const UNSETTLED: ReadonlySet<unknown> = new Set(['ambiguous', 'missing']);

/**
 * Carries a reason code for calls that go on too, so the paths can be told apart; `message` is set
 * only on a refusal.
 */
export interface DispatchVerdict {
  action: 'proceed' | 'refuse';
  reasonCode: string;
  /** Told to the model in place of the tool's result. */
  message?: string;
}

export interface DispatchCheck {
  toolName: string;
  workspaceId: string;
  runId?: string | undefined;
  /** The tool changes something outside, for good. */
  consequential: boolean;
  /**
   * This and the next two fields replace the database, the clock and the health check; left out,
   * the real ones are used.
   */
  loadReceipt?: (runId: string) => DependencyReceipt | undefined;
  now?: Date;
  connectionHealth?: (connectionId: string) => string | undefined;
}

const proceed = (reasonCode: string): DispatchVerdict => ({ action: 'proceed', reasonCode });

/** Compares a call of a connection's tool with what was checked when its run was prepared. */
export function recheckDispatchReadiness(input: DispatchCheck): DispatchVerdict {
  const { toolName, runId, loadReceipt = getReceiptForRun, now = new Date() } = input;
  try {
    const connectionId = parseConnectionId(toolName);
    if (connectionId === undefined) return proceed('not_mcp');
    if (runId === undefined) return proceed('no_run');
    const receipt = loadReceipt(runId);
    if (!receipt) return proceed('no_receipt');
    const cleared = clearedConnectionIds(receipt);
    // An empty set gives nothing to compare with, so such a call goes on to the age check. With
    // {a} settled, a call on b is a substitution; with nothing settled it is not.
    if (cleared.size > 0 && !cleared.has(connectionId)) {
      return handleSubstitution(input, connectionId, cleared);
    }
    // The moment of expiry still counts as fresh. A date that cannot be parsed gives NaN, the
    // comparison is false, and the connection's health is asked instead.
    if (now.getTime() <= Date.parse(receipt.expiresAt)) return proceed('evidence_fresh');
    return observeStaleEvidence(input, connectionId, receipt);
  } catch (err) {
    log.warn({ err, tool: toolName }, 'The readiness of a connection could not be checked again');
    return proceed('recheck_failed');
  }
}

function handleSubstitution(
  input: DispatchCheck,
  dispatchConnectionId: string,
  cleared: ReadonlySet<string>,
): DispatchVerdict {
  const { toolName, consequential } = input;
  const detail = { toolName, dispatchConnectionId, clearedConnectionIds: [...cleared], consequential };
  // Reading through another connection changes nothing outside, so it is only recorded as
  // something that would have been blocked.
  if (!consequential) {
    const reasonCode = 'connection_substituted_read';
    record(input, {
      kind: 'dependency_would_block',
      mode: 'log_only',
      outcome: 'degraded',
      reasonCode,
      detail,
    });
    return proceed(reasonCode);
  }
  const reasonCode = 'connection_substituted';
  record(input, { kind: 'dependency_blocked', mode: 'enforced', outcome: 'invalid', reasonCode, detail });
  log.warn(detail, 'A call on a connection that its run was not checked against was refused');
  return {
    action: 'refuse',
    reasonCode,
    message:
      `"${toolName}" is about to run on a connection this run was not checked against. This action has external ` +
      'consequences, so it will not proceed on an account that changed mid-run. Ask the user which connection to use ' +
      'and call the fully-qualified tool name, or start the run again so its dependencies are re-checked.',
  };
}

/** Old evidence never holds a call back, but what is wrong by now is recorded. */
function observeStaleEvidence(
  input: DispatchCheck,
  connectionId: string,
  { checkedAt, expiresAt }: DependencyReceipt,
): DispatchVerdict {
  const { consequential, now = new Date(), connectionHealth = healthOf } = input;
  const health = connectionHealth(connectionId);
  if (health === 'healthy') return proceed('evidence_refreshed');
  // Evidence that expired at 10:00 and is used at 10:05 gives a `stalenessMs` of 300000.
  const detail = {
    connectionId,
    checkedAt,
    expiredAt: expiresAt,
    stalenessMs: now.getTime() - Date.parse(expiresAt),
    consequential,
  };
  // The event names the state found, while the verdict below has one code for all of them. No
  // status at all becomes `connection_health_unknown`.
  const reasonCode = health ? `connection_${health}` : 'connection_health_unknown';
  record(input, {
    kind: 'dependency_would_block',
    mode: 'log_only',
    outcome: 'degraded',
    reasonCode,
    detail,
  });
  log.info({ ...detail, reasonCode }, 'A run uses a connection that is no longer well');
  return proceed('stale_evidence_unhealthy');
}

type DependencyReceipt = Pick<
  typeof dependencyReceipts.$inferSelect,
  'checkedAt' | 'expiresAt' | 'resolutionsJson'
>;

/** The newest record of what was there when the run was prepared. */
const getReceiptForRun = (runId: string): DependencyReceipt | undefined =>
  getDb()
    .select({
      checkedAt: dependencyReceipts.checkedAt,
      expiresAt: dependencyReceipts.expiresAt,
      resolutionsJson: dependencyReceipts.resolutionsJson,
    })
    .from(dependencyReceipts)
    .where(eq(dependencyReceipts.runId, runId))
    .orderBy(desc(dependencyReceipts.checkedAt))
    .get();

/**
 * `flatMap` keeps a string whole and drops the empty array, so each entry gives one id or none,
 * and the set merges repeated ones.
 */
const clearedConnectionIds = ({ resolutionsJson }: DependencyReceipt): ReadonlySet<string> =>
  new Set(
    resolutionsJson.flatMap(({ kind, severity, status, subject }) =>
      kind === 'connection' &&
      severity !== 'blocking' &&
      !UNSETTLED.has(status) &&
      typeof subject === 'string'
        ? subject
        : [],
    ),
  );

/**
 * A connection that the check does not list gives undefined, which counts as not healthy.
 */
const healthOf = (connectionId: string): string | undefined =>
  mcpBridge.preflightCheck().connections.find(({ id }) => id === connectionId)?.status;

function record(
  { workspaceId, runId, toolName }: DispatchCheck,
  event: Omit<ContractEvent, 'workspaceId'>,
): void {
  recordContractEvent({ workspaceId, runId, toolName, ...event });
}
