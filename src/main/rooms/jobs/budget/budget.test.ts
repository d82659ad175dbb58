import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { roomBudgets } from '#main/contracts/models.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, programRoomRequests, timestamp, workflowRuns } from '#main/db/index.ts';
import { callLLMForText, computeCost, llmGateway, withUsageAttribution } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { generateId } from '#shared/ids.ts';
import type { ProgramRoomExecutionScope } from '#shared/rooms/index.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { registerProgramModule, type ProgramModule } from '../../definitions/programModules.ts';
import { addRoom } from '../../definitions/room.fixture.ts';
import { resolveProgramRoomRequestScope } from '../../requests/executionScope.ts';
import {
  estimateProgramRoomLlmReservation,
  markProgramRoomBudgetUnknown,
  reserveForCall,
  reserveProgramRoomBudget,
  settleProgramRoomBudget,
} from './reservations.ts';
import { getProgramRoomBudget, listReportedRooms, setProgramRoomBudget } from './roomBudget.ts';

const MODEL = 'claude-sonnet-5';
const workspaceId = 'default';
const runId = 'run';

useTestDatabase();
const { models } = useModelStandIns();

let scope: ProgramRoomExecutionScope;
// The run and the request that names it must be stored before the scope can be resolved. Vitest
// takes a function returned from here as the teardown.
beforeEach(() => {
  const { roomId, agentId } = addRoom();
  const now = timestamp();
  getDb().insert(workflowRuns).values({ id: runId, workspaceId, roomId, agentId, startTime: now }).run();
  const request = {
    id: generateId(),
    clientRequestId: generateId(),
    kind: 'conversation',
    objective: 'Work',
  };
  getDb()
    .insert(programRoomRequests)
    .values({ ...request, workspaceId, roomId, runId, requesterKind: 'local_user', acceptedAt: now })
    .run();
  scope = resolveProgramRoomRequestScope(workspaceId, runId)!;
  return provide(roomBudgets, { reserveForCall });
});
afterEach(() => void vi.useRealTimers());

const limitTo = (credits: number | null) => setProgramRoomBudget(workspaceId, 'orders', credits);
const budget = () => getProgramRoomBudget(workspaceId, 'orders');
const reserve = (amountCredits: number) =>
  reserveProgramRoomBudget({ workspaceId, scope, amountCredits }).reservationId;
/**
 * Goes through the gateway with the run attributed, so reserveForCall is asked first. The usage
 * type decides whether the room is charged, as the memory extraction below shows.
 */
const ask = (usageType = 'judge') =>
  withUsageAttribution({ runId, roomId: scope.roomId }, () =>
    callLLMForText(MODEL, 'Judge.', 'Is it good?', { workspaceId, usageType, maxTokens: 1000 }),
  );

it('fills the limit exactly, counting what is open, unknown and spent by the program itself', () => {
  limitTo(0.3);
  const [first, second] = [reserve(0.1), reserve(0.2)];
  // 1e-9 credits round to zero millionths, but a reservation is compared as at least one, so a
  // full budget refuses even this.
  expect(() => reserve(1e-9)).toThrow('This room has 0.00 credits left');
  // The wrong workspace matches no row, and the reservation stays open for the next line.
  expect(settleProgramRoomBudget('another', first, 0)).toBe(false);
  expect(settleProgramRoomBudget(workspaceId, first, 0.04)).toBe(true);
  expect(markProgramRoomBudgetUnknown(workspaceId, second)).toBe(true);
  // Both are closed by now, one settled and one unknown, and a closed reservation cannot be
  // settled again.
  expect([first, second].map((id) => settleProgramRoomBudget(workspaceId, id, 0))).toEqual([false, false]);

  onTestFinished(
    registerProgramModule({ programId: 'orders', spentCredits: () => 0.01 } as unknown as ProgramModule),
  );
  // Spent is 0.04 settled plus 0.01 from the module, and the unknown 0.2 still counts in full: 0.3
  // - 0.05 - 0.2 leaves 0.05.
  expect(() => reserve(0.06)).toThrow(
    'This room has 0.05 credits left in its monthly budget; the next model call needs up to 0.06 credits.',
  );
  expect(budget()).toMatchObject({ spentCredits: 0.05, reservedCredits: 0.2, remainingCredits: 0.05 });
  expect(listReportedRooms(workspaceId)).toMatchObject([{ id: scope.roomId, limitCredits: 0.3 }]);
});

it('starts anew with the month, and never refuses without a limit', () => {
  // Only Date is faked, so real timers keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2031, 0, 31, 23, 59) });
  limitTo(10);
  const lastMonth = reserve(10);
  vi.setSystemTime(new Date(2031, 1, 1));
  // Settled in February, but the reservation keeps the period start of January, when it was made.
  // February therefore still has all 10 credits.
  settleProgramRoomBudget(workspaceId, lastMonth, 10);
  expect(budget().remainingCredits).toBe(10);
  expect(limitTo(null)).toMatchObject({ monthlyLimitCredits: null, remainingCredits: null });
  // Without a limit the remainder is null and the comparison is skipped, whatever the amount.
  reserve(5_000_000);
});

it('keeps to the limit when the computer travels to another time zone', () => {
  const home = process.env.TZ;
  // Registered before the zone is changed, so that a failing assertion cannot leak it into other
  // tests.
  onTestFinished(() => void vi.stubEnv('TZ', home));
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-03-15T12:00:00Z') });
  vi.stubEnv('TZ', 'America/New_York');
  limitTo(10);
  reserve(10);
  // March now starts at 15:00 UTC on 28 February, where in New York it started at 05:00 UTC on 1
  // March. The 14 hours between them lie within the tolerance of readTotals, so the reservation is
  // still counted.
  vi.stubEnv('TZ', 'Asia/Tokyo');
  expect(budget().remainingCredits).toBe(0);
});

it('refuses amounts that would undo the limit, and work that no request backs', () => {
  // NaN fails every comparison, so the check must ask whether the limit is within the range, not
  // whether it is outside.
  for (const limit of [0, 0.005, 1_000_000.01, Number.NaN])
    expect(() => limitTo(limit)).toThrow('must be between');
  for (const amount of [0, -5, Number.NaN]) expect(() => reserve(amount)).toThrow('must be positive');
  expect(() => settleProgramRoomBudget(workspaceId, reserve(1), -1)).toThrow('non-negative');
  // The new id belongs to no stored request, though the room and program still match.
  scope = { ...scope, requestId: generateId() };
  expect(() => reserve(1)).toThrow('not backed by a durable request');
});

it('prices bytes, not characters, and no model whose price is unknown', () => {
  const estimate = (content: string, model = MODEL, allowUnpriced = false) =>
    estimateProgramRoomLlmReservation({
      model,
      messages: [{ role: 'user', content }],
      maxOutputTokens: 0,
      allowUnpriced,
    });
  // The JSON around an empty message costs a little too, but less than the smallest reservation.
  expect(estimate('')).toBe(0.01);
  // The euro sign takes three bytes in UTF-8, so 50,000 of them are priced as 150,000 tokens. One
  // decimal of precision leaves room for the JSON wrapping and the rounding up.
  expect(estimate('€'.repeat(50_000))).toBeCloseTo(computeCost(MODEL, 0, 0, 150_000) * 10, 1);
  expect(() => estimate('', 'nameless')).toThrow('"nameless"');
  expect(estimate('', 'nameless', true)).toBe(0.01);
});

it('charges a call what it cost, and does not make one that does not fit', async () => {
  models.reply('Yes', { usage: { inputTokens: 2000, outputTokens: 100, cacheReadInputTokens: 500 } });
  await ask();
  const { spentCredits, reservedCredits } = budget();
  expect(spentCredits).toBeCloseTo(computeCost(MODEL, 2000, 100, 0, 500) * 10, 6);
  expect(reservedCredits).toBe(0);

  // Leaves 0.01 credits, less than what is set aside for an answer of up to 1000 tokens. The call
  // is refused before a request goes out, so the count stays at one.
  limitTo(spentCredits + 0.01);
  await expect(ask()).rejects.toMatchObject({ code: 'PROGRAM_ROOM_BUDGET_EXCEEDED' });
  expect(models.requests).toHaveLength(1);

  models.reply('Remembered');
  // Goes through although the judge call was just refused, and adds nothing to what the room has
  // spent.
  await ask('memory_extraction');
  expect(budget().spentCredits).toBe(spentCredits);
});

// The three ways a failed call can end: settled at zero, settled at the reported usage, or left
// unknown with its reservation counting in full.
it.each<[string, Part[], { isSpent: boolean; isHeld: boolean }]>([
  ['that the vendor turns away costs nothing', [{ fail: 'invalidKey' }], { isSpent: false, isHeld: false }],
  [
    'that breaks off costs what was reported',
    ['Ye', { pause: 50 }, { drop: true }],
    { isSpent: true, isHeld: false },
  ],
  ['that is given up without a word stays held', [{ stall: true }], { isSpent: false, isHeld: true }],
])('a call %s', async (_what, parts, expected) => {
  models.reply(...parts);
  const stop = new AbortController();
  const request = { model: MODEL, messages: [{ role: 'user' as const, content: 'Hi' }] };
  // The stream has to be drained, because a failure may come only after the first parts.
  const call = withUsageAttribution({ runId, roomId: scope.roomId }, () =>
    Array.fromAsync(llmGateway.stream({ ...request, signal: stop.signal })),
  ).catch(() => 'failed');
  if (expected.isHeld) {
    // Aborting before the request has reached the model would test a call that was never made.
    await vi.waitFor(() => expect(models.requests).toHaveLength(1), 20_000);
    stop.abort();
  }
  expect(await call).toBe('failed');
  const { spentCredits, reservedCredits } = budget();
  expect({ isSpent: spentCredits > 0, isHeld: reservedCredits > 0 }).toEqual(expected);
});
