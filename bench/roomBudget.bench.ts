/*
 * Measures two steps that precede a model call in a room: reading the room's budget and estimating
 * what a call will reserve. A recursive query writes 100,000 settled reservations straight into a
 * throwaway database, spread over five rooms and two periods. Both reads are then timed for 21
 * rounds each. The database is closed before its folder is removed.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { estimateProgramRoomLlmReservation } from '#main/rooms/jobs/budget/reservations.ts';
import { currentRoomBudgetPeriod, readRoomBudget } from '#main/rooms/jobs/budget/roomBudget.ts';
import { timed, type Figure } from './measuring.ts';

/** The measured room made a tenth of all calls this month: more than the default budget pays for. */
const RESERVATIONS = 100_000;
const ROUNDS = 21;

/** What every model call of a room waits for. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    // Rows go to 'room-0' to 'room-4' by i % 5, and odd ones fall in the current period. 'room-1'
    // therefore gets 20,000 rows, of which the 10,000 with i = 1, 11, 21 and so on count for this
    // month. The period is bound as a parameter, so it matches what the budget code itself calls
    // current.
    getSqlite()
      .prepare(
        `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${RESERVATIONS})
         INSERT INTO program_room_budget_reservations
           (id, workspace_id, room_id, request_id, period_start, reserved_credits, settled_credits, status, created_at)
         SELECT i, 'default', 'room-' || (i % 5), 'request', iif(i % 2, ?, '2020-01'), 2.5, 0.0713, 'settled', '' FROM n`,
      )
      .run(currentRoomBudgetPeriod());
    const room = { workspaceId: 'default', programId: 'orders', roomId: 'room-1' };
    // 200 messages of 4,000 characters make the 800 KB in the figure's name.
    const messages = Array.from({ length: 200 }, () => ({
      role: 'user' as const,
      content: 'word '.repeat(800),
    }));
    const estimate = () => estimateProgramRoomLlmReservation({ model: 'claude-sonnet-5', messages });
    return [
      await timed('totals of a room with 10,000 calls this month', 3, () => readRoomBudget(room), ROUNDS),
      await timed('estimate for a context of 800 KB', 10, estimate, ROUNDS),
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
