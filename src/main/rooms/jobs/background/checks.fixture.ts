import { afterEach, beforeEach, vi } from 'vitest';
import { hookScheduler, keepHeldWork, readRun, startHooks } from '#main/engine/index.ts';
import { hookExecutor } from '#main/engine/triggers/hooks/HookExecutor.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { keepRoomsGoing } from '../keepRoomsGoing.ts';
import { verifyEmailSource } from '../../definitions/emailSource.ts';
import { addRoom } from '../../definitions/room.fixture.ts';
import { useRoomRuns } from '../../requests/roomRuns.fixture.ts';
import { recentSessions } from '../../reviews/sessionRows.ts';
import { roomTools } from '../../roomTools.ts';
import type { RoomKey } from './policy.ts';
import { resumeWaitingChecks } from './schedule.ts';
import { getRoomBackground } from './view.ts';

export const viewOf = ({ workspaceId, programId }: RoomKey) => getRoomBackground(workspaceId, programId);

export const call = (name: string, input: Record<string, unknown> = {}) => ({ calls: [{ name, input }] });

/** A value of a scripted call that exists only by the time the model makes the call. */
export const byThen = (read: () => unknown) => ({ toJSON: read });

export const verifyGmail = (room: RoomKey) => verifyEmailSource({ ...room, connectionId: GMAIL_CONNECTION });

/** The inbox room, whose verified account has switched its checks on. */
export async function addInbox() {
  const room = addRoom({ programId: 'inbox' });
  await verifyGmail(room);
  return room;
}

/** The latest check's run, once it has ended. */
export const lastCheckEnds = (room: RoomKey) =>
  vi.waitFor(() => {
    const run = readRun(viewOf(room).lastRunId ?? '');
    if (!run || !isFinalRunStatus(run.status)) throw new Error(`The check is ${run?.status}`);
    return run;
  }, 20_000);

/** Real scheduler, hooks, engine, tools and Google server, under a clock that the test turns. After `useTestDatabase()`. */
export function useBackgroundChecks(options?: Parameters<typeof useRoomRuns>[0]) {
  const gmail = useGmail();
  const { models, restart } = useRoomRuns(options);
  let stops: (() => void)[] = [];
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date().setMinutes(1), shouldAdvanceTime: true });
    stops = [startHooks(), hookScheduler.start(), resumeWaitingChecks(), keepHeldWork(), keepRoomsGoing()];
    for (const tool of roomTools) useTool(tool);
  });
  afterEach(() => {
    for (const stop of stops) stop();
    vi.useRealTimers();
  });

  /** Lets so much time pass, and waits for the checks that the scheduler fires then; not for their runs. */
  async function pass(minutes = 30): Promise<void> {
    const fired = vi.spyOn(hookExecutor, 'triggerHook');
    vi.setSystemTime(Date.now() + minutes * 60_000);
    hookScheduler.reload();
    await Promise.all(fired.mock.results.map(({ value }) => value));
    fired.mockRestore();
  }

  /** Scripts a whole review; `between` are the calls after the scan. */
  function scriptReview(
    room: RoomKey,
    classifications: object[],
    between: ReturnType<typeof call>[] = [],
  ): void {
    const workSessionId = byThen(() => [...recentSessions(room.workspaceId, room.programId, 1)][0]?.id);
    const batch = { workSessionId, batchKey: 'page-1', classifications };
    for (const step of [
      call('begin_program_work_session'),
      call('scan_source', { scanMode: 'full' }),
      ...between,
      call('commit_program_work_batch', batch),
      call('complete_program_work_session', { workSessionId, sourceExhausted: true }),
      'Nothing new since the last check.',
    ]) {
      models.reply(step);
    }
  }

  return { gmail, models, restart, pass, scriptReview };
}

export const cleared = ({ id }: { id: string }) => ({
  sourceItemId: id,
  disposition: 'cleared',
  reasonKey: 'newsletter',
});
