/** What a scan spends is set aside before the work and settled after it. */
import { and, eq } from 'drizzle-orm';
import { getDb, rfpScanBudgetReservations as reservations, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { scanRow } from './scanRows.ts';

export const RFP_SCAN_MAX_COST_MICROS = 3_000_000;
/** Searches and crawled pages have limits of their own, which leave the greater part to the assessment. */
export const RFP_SCAN_MAX_CALLS = 240;

/** For the turns of one collector's model. Three of them leave the greater part to the assessment. */
export const RFP_COLLECTOR_MAX_COST_MICROS = 400_000;

type Reservation = typeof reservations.$inferSelect;

export class RfpScanBudgetExceededError extends Error {
  override readonly name = 'RfpScanBudgetExceededError';
  readonly code = 'RFP_SCAN_BUDGET_EXCEEDED';
  readonly dimension: 'cost' | 'calls';

  constructor(dimension: 'cost' | 'calls') {
    super(`This search has reached its limit on ${dimension}.`);
    this.dimension = dimension;
  }
}

const isAmount = (value: number | undefined): boolean => Number.isSafeInteger(value) && Number(value) >= 0;

interface BudgetRequest extends Pick<
  Reservation,
  'workspaceId' | 'scanId' | 'runId' | 'phase' | 'workUnitKey' | 'attempt'
> {
  costMicros: number;
  calls: number;
  maxCostMicros: number;
  maxCalls: number;
  now?: number;
}

/** The same request again is neither charged nor refused. */
export function reserveRfpScanBudget(input: BudgetRequest): {
  id: string;
  created: boolean;
  status: Reservation['chargeStatus'];
} {
  const { workspaceId, scanId, runId, phase, workUnitKey, attempt, costMicros, calls } = input;
  for (const field of ['attempt', 'costMicros', 'calls', 'maxCostMicros', 'maxCalls'] as const) {
    if (!isAmount(input[field]) || (field === 'attempt' && attempt === 0))
      throw new Error(`Invalid RFP budget ${field}`);
  }
  if (!workUnitKey.trim()) throw new Error('RFP budget work unit is required');

  return getDb().transaction((tx) => {
    if (!scanRow(workspaceId, scanId)) throw new Error('RFP budget scan is not in this workspace');
    const known = tx
      .select()
      .from(reservations)
      .where(
        and(
          eq(reservations.scanId, scanId),
          eq(reservations.runId, runId),
          eq(reservations.phase, phase),
          eq(reservations.workUnitKey, workUnitKey),
          eq(reservations.attempt, attempt),
        ),
      )
      .get();
    if (known) return { id: known.id, created: false, status: known.chargeStatus };

    const used = rfpScanBudgetUsed(workspaceId, scanId);
    if (used.costMicros + costMicros > input.maxCostMicros) throw new RfpScanBudgetExceededError('cost');
    if (used.calls + calls > input.maxCalls) throw new RfpScanBudgetExceededError('calls');
    const id = generateId();
    const now = timestamp(input.now);
    tx.insert(reservations)
      .values({
        id,
        workspaceId,
        scanId,
        runId,
        phase,
        workUnitKey,
        attempt,
        reservedCostMicros: costMicros,
        reservedCalls: calls,
        chargeStatus: 'reserved',
        createdAt: now,
        updatedAt: now,
      })
      .run();
    return { id, created: true, status: 'reserved' };
  });
}

/** False when it was settled just so before. */
export function settleRfpScanBudget(input: {
  workspaceId: string;
  reservationId: string;
  status: 'settled' | 'unknown';
  costMicros?: number;
  calls?: number;
  usage?: Record<string, unknown>;
  now?: number;
}): boolean {
  const { workspaceId, reservationId, status } = input;
  const isSettled = status === 'settled';
  for (const field of ['costMicros', 'calls'] as const) {
    if (isSettled && !isAmount(input[field])) throw new Error(`Invalid settled RFP usage ${field}`);
  }
  const isThis = and(eq(reservations.id, reservationId), eq(reservations.workspaceId, workspaceId));
  const known = getDb().select().from(reservations).where(isThis).get();
  if (!known) throw new Error('RFP budget reservation not found in this workspace');
  const settledCostMicros = isSettled ? (input.costMicros ?? null) : null;
  const settledCalls = isSettled ? (input.calls ?? null) : null;
  if (known.chargeStatus !== 'reserved') {
    const isSame =
      known.chargeStatus === status &&
      known.settledCostMicros === settledCostMicros &&
      known.settledCalls === settledCalls;
    if (isSame) return false;
    throw new Error('RFP budget reservation is already settled');
  }
  const { changes } = getDb()
    .update(reservations)
    .set({
      chargeStatus: status,
      settledCostMicros,
      settledCalls,
      usage: input.usage ?? null,
      updatedAt: timestamp(input.now),
    })
    .where(and(isThis, eq(reservations.chargeStatus, 'reserved')))
    .run();
  return changes === 1;
}

/** For what is known only once it has been spent, and so cannot be refused. */
export function recordRfpScanSpending(
  spent: Pick<BudgetRequest, 'workspaceId' | 'scanId' | 'runId' | 'phase' | 'costMicros'>,
): void {
  const { workspaceId, costMicros } = spent;
  const unlimited = { maxCostMicros: Number.MAX_SAFE_INTEGER, maxCalls: Number.MAX_SAFE_INTEGER };
  getDb().transaction(() => {
    const { id } = reserveRfpScanBudget({
      ...spent,
      ...unlimited,
      workUnitKey: generateId(),
      attempt: 1,
      calls: 0,
    });
    settleRfpScanBudget({ workspaceId, reservationId: id, status: 'settled', costMicros, calls: 0 });
  });
}

export function rfpScanBudgetSummary(workspaceId: string, scanId: string, runId?: string) {
  const rows = getDb()
    .select()
    .from(reservations)
    .where(
      and(
        eq(reservations.workspaceId, workspaceId),
        eq(reservations.scanId, scanId),
        runId ? eq(reservations.runId, runId) : undefined,
      ),
    )
    .all();
  const sum = (
    status: Reservation['chargeStatus'],
    field: `${'reserved' | 'settled'}${'CostMicros' | 'Calls'}`,
  ) => rows.reduce((total, row) => total + (row.chargeStatus === status ? (row[field] ?? 0) : 0), 0);
  return {
    reservedCostMicros: sum('reserved', 'reservedCostMicros'),
    settledCostMicros: sum('settled', 'settledCostMicros'),
    unknownCostMicros: sum('unknown', 'reservedCostMicros'),
    reservedCalls: sum('reserved', 'reservedCalls'),
    settledCalls: sum('settled', 'settledCalls'),
    unknownCalls: sum('unknown', 'reservedCalls'),
  };
}

/** Work whose outcome was lost is never taken to have been free. */
export function rfpScanBudgetUsed(
  workspaceId: string,
  scanId: string,
): { costMicros: number; calls: number } {
  const all = rfpScanBudgetSummary(workspaceId, scanId);
  return {
    costMicros: all.reservedCostMicros + all.settledCostMicros + all.unknownCostMicros,
    calls: all.reservedCalls + all.settledCalls + all.unknownCalls,
  };
}
