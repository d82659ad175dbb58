/*
 * Keeps a room's model calls within its monthly budget by setting credits aside before a call and
 * closing the reservation afterwards. reserveForCall finds the request behind a run, estimates the
 * call's highest cost and reserves it, then hands back a callback that settles the real cost or
 * marks it unknown. An open or unknown reservation counts in full, a settled one at its actual
 * cost. Totals are read anew from the database for each reservation, so no balance is kept here.
 */
import { and, eq } from 'drizzle-orm';
import type { RoomBudgets } from '#main/contracts/models.ts';
import {
  getDb,
  programRoomBudgetReservations as reservations,
  programRoomRequests,
  timestamp,
} from '#main/db/index.ts';
import type { LlmMessage, LLMTool } from '#main/models/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ProgramRoomBudget, ProgramRoomExecutionScope } from '#shared/rooms/index.ts';
import { CREDITS_PER_DOLLAR } from '#shared/schemas/credits.ts';
import { getCatalogEntry } from '#shared/schemas/modelCatalog.ts';
import {
  resolveProgramRoomRequestScope,
  validateProgramRoomExecutionScope,
} from '../../requests/executionScope.ts';
import {
  microCredits,
  MIN_RESERVATION_CREDITS,
  PROGRAM_ROOM_MAX_OUTPUT_TOKENS,
  readRoomBudget,
} from './roomBudget.ts';

/** The engine pauses the run that meets it. */
export class ProgramRoomBudgetExceededError extends Error {
  override readonly name = 'ProgramRoomBudgetExceededError';
  readonly code = 'PROGRAM_ROOM_BUDGET_EXCEEDED';
  readonly budget: ProgramRoomBudget;
  readonly requestedCredits: number;

  constructor(budget: ProgramRoomBudget, requestedCredits: number) {
    super(
      `This room has ${(budget.remainingCredits ?? 0).toFixed(2)} credits left in its monthly budget; ` +
        `the next model call needs up to ${requestedCredits.toFixed(2)} credits.`,
    );
    this.budget = budget;
    this.requestedCredits = requestedCredits;
  }
}

/**
 * Thrown only where the caller has not allowed unpriced models; reserveForCall allows them and so
 * does not meet it.
 */
export class ProgramRoomBudgetPricingError extends Error {
  override readonly name = 'ProgramRoomBudgetPricingError';

  constructor(model: string) {
    super(
      `The price of "${model}" is not known, so this room cannot keep to its budget. Choose another model.`,
    );
  }
}

export const programRoomCreditsForUsd = (usd: number): number => usd * CREDITS_PER_DOLLAR;

/**
 * The most that a call can cost: every byte is priced as a token. It is rounded up to the two decimals that a
 * refusal names, so that a limit raised by what the owner was told is enough.
 */
export function estimateProgramRoomLlmReservation({
  model,
  messages,
  systemPrompt = '',
  tools = [],
  maxOutputTokens = PROGRAM_ROOM_MAX_OUTPUT_TOKENS,
  allowUnpriced = false,
}: {
  model: string;
  messages: readonly LlmMessage[];
  systemPrompt?: string | undefined;
  tools?: readonly LLMTool[] | undefined;
  maxOutputTokens?: number | undefined;
  allowUnpriced?: boolean;
}): number {
  const price = getCatalogEntry(model)?.price;
  if (!price) {
    if (allowUnpriced) return MIN_RESERVATION_CREDITS;
    throw new ProgramRoomBudgetPricingError(model);
  }
  // The whole JSON is measured, so keys, quotes and tool definitions count as well as the text.
  const size = Buffer.byteLength(JSON.stringify({ systemPrompt, messages, tools }));
  // Input may be billed at the cache-write rate, so the dearer of the two is assumed.
  const inputRate = Math.max(price.inputPer1M, price.cacheWriteInputPer1M ?? 0);
  const credits = programRoomCreditsForUsd(
    (size * inputRate + maxOutputTokens * price.outputPer1M) / 1_000_000,
  );
  // For example, 0.0312 credits are 31,200 millionths, or 3.12 hundredths, which round up to 0.04.
  // Rounding to whole millionths first keeps float noise from adding a hundredth.
  return Math.max(MIN_RESERVATION_CREDITS, Math.ceil(microCredits(credits) / 10_000) / 100);
}

/**
 * Throws when the scope is not valid, the amount is not positive or the remainder is too small; in
 * each case no reservation is stored.
 */
export function reserveProgramRoomBudget({
  workspaceId,
  scope,
  amountCredits,
  runId,
}: {
  workspaceId: string;
  scope: ProgramRoomExecutionScope;
  amountCredits: number;
  runId?: string;
}): { reservationId: string; amountCredits: number } {
  const { roomId, programId, requestId } = validateProgramRoomExecutionScope(workspaceId, scope);
  if (!Number.isFinite(amountCredits) || amountCredits <= 0) {
    throw new Error('Room budget reservation must be positive');
  }
  // The remainder is read and the reservation inserted in one transaction, so that two calls
  // cannot both claim the same credits.
  return getDb().transaction((db) => {
    const budget = readRoomBudget({ workspaceId, programId, roomId });
    const { remainingCredits, periodStart } = budget;
    // A null remainder means no limit. An amount too small for a millionth still counts as one, or
    // it would pass when nothing is left.
    if (
      remainingCredits !== null &&
      Math.max(1, microCredits(amountCredits)) > microCredits(remainingCredits)
    ) {
      throw new ProgramRoomBudgetExceededError(budget, amountCredits);
    }
    const id = generateId();
    // The period start is fixed here, so a call that ends after the turn of the month is still
    // charged to the month in which it began.
    db.insert(reservations)
      .values({
        id,
        workspaceId,
        roomId,
        requestId,
        runId,
        periodStart,
        reservedCredits: amountCredits,
        createdAt: timestamp(),
      })
      .run();
    return { reservationId: id, amountCredits };
  });
}

/**
 * The status is part of the condition, so the first close wins and a second one changes no row and
 * returns false.
 */
const closeReservation = (workspaceId: string, id: string, end: Partial<typeof reservations.$inferInsert>) =>
  getDb()
    .update(reservations)
    .set({ ...end, settledAt: timestamp() })
    .where(
      and(
        eq(reservations.id, id),
        eq(reservations.workspaceId, workspaceId),
        eq(reservations.status, 'reserved'),
      ),
    )
    .run().changes === 1;

/** False when the reservation was no longer open. */
export function settleProgramRoomBudget(
  workspaceId: string,
  reservationId: string,
  actualCredits: number,
): boolean {
  if (!Number.isFinite(actualCredits) || actualCredits < 0) {
    throw new Error('Room budget settlement must be non-negative');
  }
  // The actual cost replaces the reserved amount in the totals. It may also be higher than what
  // was reserved; nothing caps it here.
  return closeReservation(workspaceId, reservationId, { status: 'settled', settledCredits: actualCredits });
}

/** The reservation counts in full until its month ends. */
export const markProgramRoomBudgetUnknown = (workspaceId: string, reservationId: string): boolean =>
  closeReservation(workspaceId, reservationId, { status: 'unknown' });

/** What the gateway asks before each model call that serves a room's run. */
export const reserveForCall: RoomBudgets['reserveForCall'] = (runId, call) => {
  const request = getDb()
    .select({ workspaceId: programRoomRequests.workspaceId })
    .from(programRoomRequests)
    .where(eq(programRoomRequests.runId, runId))
    .get();
  const scope = request && resolveProgramRoomRequestScope(request.workspaceId, runId);
  // A run without a room request behind it gets no reservation and no callback.
  if (!scope) return undefined;
  const { workspaceId } = request;
  const { model, messages, systemPrompt, tools, maxTokens: maxOutputTokens } = call;
  // A model without a price is still charged what it is thought to have cost, so the limit holds but for one call.
  const amountCredits = estimateProgramRoomLlmReservation({
    model,
    messages,
    systemPrompt,
    tools,
    maxOutputTokens,
    allowUnpriced: true,
  });
  // Throws when the amount does not fit, so the caller gets no callback to settle with.
  const { reservationId } = reserveProgramRoomBudget({ workspaceId, scope, amountCredits, runId });
  return (costUsd) => {
    // Null means the cost is not known, and the full amount stays held. Zero is a known cost and
    // frees all of it.
    if (costUsd === null) markProgramRoomBudgetUnknown(workspaceId, reservationId);
    else settleProgramRoomBudget(workspaceId, reservationId, programRoomCreditsForUsd(costUsd));
  };
};
