import { and, between, eq, gte, inArray, isNull, ne, sql, sum, type SQL } from 'drizzle-orm';
import type { ReportedRoom } from '#main/contracts/usageSources.ts';
import {
  getDb,
  llmUsage,
  perConnection,
  programRoomBudgetReservations as reservations,
  programRoomBudgets,
  programRoomBudgets as budgets,
  programRoomInstances,
  programRoomInstances as rooms,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  MAX_ROOM_BUDGET_CREDITS,
  MIN_ROOM_BUDGET_CREDITS,
  type ProgramRoomBudget,
} from '#shared/rooms/index.ts';
import { CREDITS_PER_DOLLAR } from '#shared/schemas/credits.ts';
import { registeredProgramModule } from '../../definitions/programModules.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { packProvenance, resolveProgramIdForPlaybook } from '../../workspace/crew/playbookPrograms.ts';

/** Roomy, because a call holds about four times its cost while it runs: a long context takes 30 credits. */
export const DEFAULT_PROGRAM_ROOM_MONTHLY_BUDGET_CREDITS = 500;

/** What is set aside for the answer of a call that names no cap. */
export const PROGRAM_ROOM_MAX_OUTPUT_TOKENS = 16_000;

export const MIN_RESERVATION_CREDITS = 0.01;

interface Room {
  workspaceId: string;
  programId: string;
  roomId: string;
}

const MICRO = 1_000_000;
/** Between the two ends of the earth's time zones. */
const ZONES_APART_MS = 26 * 60 * 60_000;

/** Credits are added and compared as whole millionths: as floats, 0.1 + 0.2 does not fit into 0.3. */
export const microCredits = (credits: number): number => Math.round(credits * MICRO);

/** The start of the owner's calendar month, written like the times of usage rows. */
export const currentRoomBudgetPeriod = (now = new Date()): string =>
  new Date(now.getFullYear(), now.getMonth(), 1).toISOString();

function findRoom(workspaceId: string, programId: string): Room | undefined {
  const row = getDb()
    .select({ roomId: programRoomInstances.id })
    .from(programRoomInstances)
    .where(
      and(eq(programRoomInstances.workspaceId, workspaceId), eq(programRoomInstances.programId, programId)),
    )
    .get();
  return row && { workspaceId, programId, ...row };
}

function roomOf(workspaceId: string, programId: string): Room {
  const room = findRoom(workspaceId, programId);
  if (!room) throw new ServiceError('PRECONDITION_FAILED', 'Open this room before configuring its budget');
  return room;
}

function ensureBudget({ workspaceId, roomId }: Room) {
  const read = () =>
    getDb()
      .select()
      .from(programRoomBudgets)
      .where(and(eq(programRoomBudgets.roomId, roomId), eq(programRoomBudgets.workspaceId, workspaceId)))
      .get();
  const stored = read();
  if (stored) return stored;
  const monthlyLimitCredits = DEFAULT_PROGRAM_ROOM_MONTHLY_BUDGET_CREDITS;
  getDb()
    .insert(programRoomBudgets)
    .values({ roomId, workspaceId, monthlyLimitCredits, updatedAt: timestamp() })
    .onConflictDoNothing()
    .run();
  const written = read();
  if (!written) throw new Error('Room budget could not be initialized');
  return written;
}

const totalsQuery = perConnection(() => {
  const { roomId, periodStart, status, settledCredits, reservedCredits } = reservations;
  const total = (condition: SQL) =>
    sql<number>`total(round(coalesce(${settledCredits}, ${reservedCredits}) * ${sql.raw(String(MICRO))})) FILTER (WHERE ${condition})`;
  return getDb()
    .select({ spent: total(eq(status, 'settled')), reserved: total(ne(status, 'settled')) })
    .from(reservations)
    .where(
      and(
        eq(roomId, sql.placeholder('roomId')),
        between(periodStart, sql.placeholder('from'), sql.placeholder('to')),
      ),
    )
    .prepare();
});

/** In micro-credits. A computer that has travelled wrote the start of the same month as another moment. */
function readTotals(roomId: string, periodStart: string): { spent: number; reserved: number } {
  const start = Date.parse(periodStart);
  const [from, to] = [timestamp(start - ZONES_APART_MS), timestamp(start + ZONES_APART_MS)];
  return totalsQuery().get({ roomId, from, to }) ?? { spent: 0, reserved: 0 };
}

/** What the program's own code spent in the room, outside of runs; also if it has been switched off since. */
const moduleSpentCredits = ({ workspaceId, programId, roomId }: Room, periodStart: string): number =>
  registeredProgramModule(programId)?.spentCredits?.(workspaceId, roomId, periodStart) ?? 0;

/** What the workflows of the program's packs spent. They run outside the room's queue, and are its work all the same. */
function packSpentCredits({ workspaceId, programId }: Room, periodStart: string): number {
  const program = localProgramDefinition(workspaceId, programId);
  const playbookIds = program ? [...packProvenance(workspaceId, program).keys()] : [];
  if (playbookIds.length === 0) return 0;
  const spent = getDb()
    .select({ usd: sum(llmUsage.cost).mapWith(Number) })
    .from(workflowRuns)
    .innerJoin(llmUsage, eq(llmUsage.runId, workflowRuns.id))
    .where(
      and(
        inArray(workflowRuns.playbookId, playbookIds),
        gte(workflowRuns.startTime, periodStart),
        eq(sql`+${workflowRuns.workspaceId}`, workspaceId),
        // What a room's request has spent is in its reservations.
        isNull(llmUsage.roomId),
      ),
    )
    .get();
  return (spent?.usd ?? 0) * CREDITS_PER_DOLLAR;
}

export function readRoomBudget(room: Room): ProgramRoomBudget {
  const { monthlyLimitCredits: limit, updatedAt } = ensureBudget(room);
  const periodStart = currentRoomBudgetPeriod();
  const { spent: settled, reserved } = readTotals(room.roomId, periodStart);
  const outside = moduleSpentCredits(room, periodStart) + packSpentCredits(room, periodStart);
  const spent = settled + microCredits(outside);
  return {
    roomId: room.roomId,
    programId: room.programId,
    monthlyLimitCredits: limit > 0 ? limit : null,
    spentCredits: spent / MICRO,
    reservedCredits: reserved / MICRO,
    remainingCredits: limit > 0 ? Math.max(0, microCredits(limit) - spent - reserved) / MICRO : null,
    periodStart,
    updatedAt,
  };
}

export const getProgramRoomBudget = (workspaceId: string, programId: string): ProgramRoomBudget =>
  readRoomBudget(roomOf(workspaceId, programId));

/** A pack's workflow starts nothing by itself once its room has spent the month's budget. */
export function isPackWorkBeyondBudget(workspaceId: string, playbookId: string): boolean {
  const programId = resolveProgramIdForPlaybook(workspaceId, playbookId);
  const program = programId && localProgramDefinition(workspaceId, programId);
  if (!program || !packProvenance(workspaceId, program).has(playbookId)) return false;
  const room = findRoom(workspaceId, program.id);
  return room !== undefined && readRoomBudget(room).remainingCredits === 0;
}

/** Null takes the limit away. */
export function setProgramRoomBudget(
  workspaceId: string,
  programId: string,
  limit: number | null,
): ProgramRoomBudget {
  if (limit !== null && !(limit >= MIN_ROOM_BUDGET_CREDITS && limit <= MAX_ROOM_BUDGET_CREDITS)) {
    throw new ServiceError('BAD_REQUEST', 'Room monthly budget must be between 0.01 and 1,000,000 credits');
  }
  const room = roomOf(workspaceId, programId);
  const set = { monthlyLimitCredits: limit ?? 0, updatedAt: timestamp(), updatedByKind: 'local_owner' };
  getDb()
    .insert(programRoomBudgets)
    .values({ roomId: room.roomId, workspaceId, ...set })
    .onConflictDoUpdate({ target: programRoomBudgets.roomId, set })
    .run();
  return readRoomBudget(room);
}

/** The workspace's rooms as the usage reports name them. */
export const listReportedRooms = (workspaceId: string): ReportedRoom[] =>
  getDb()
    .select({
      id: rooms.id,
      programId: rooms.programId,
      executorAgentId: rooms.executorAgentId,
      limit: budgets.monthlyLimitCredits,
    })
    .from(rooms)
    .leftJoin(budgets, eq(budgets.roomId, rooms.id))
    .where(eq(rooms.workspaceId, workspaceId))
    .all()
    .map(({ limit, ...room }) => {
      const { name = room.programId, outcomeSources = [] } =
        localProgramDefinition(workspaceId, room.programId) ?? {};
      return { ...room, name, limitCredits: limit ?? 0, outcomeSources };
    });
