import { afterEach, beforeEach, vi } from 'vitest';
import { upsertSetting } from '#main/db/index.ts';
import { startExecutionEngine } from '#main/engine/index.ts';
import { startRealEngine } from '#main/engine/realEngine.fixture.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { AgentRuntime } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { generateId } from '#shared/ids.ts';
import type { ProgramRoomRequest, ProgramRoomRequestState } from '#shared/rooms/index.ts';
import { WORKSPACE } from '../definitions/room.fixture.ts';
import { provideRooms, recoverRooms } from '../startRooms.ts';
import { listProgramRoomRequests } from './servedRequest.ts';
import { submitProgramRoomRequest, type RoomSubmission } from './submitRequest.ts';

interface Room {
  workspaceId: string;
  programId: string;
}

/** Sends the owner's message to a room (`addRoom()`), and answers the accepted request. */
export const askRoom = (
  { workspaceId, programId }: Room,
  objective: string,
  more: Partial<RoomSubmission> = {},
) =>
  submitProgramRoomRequest({
    workspaceId,
    programId,
    objective,
    clientRequestId: generateId(),
    kind: 'conversation',
    ...more,
  }).request;

/** The request as the window gets it, once it is in that state. */
export const requestReaches = (
  { workspaceId, programId }: Room,
  { id }: { id: string },
  state: ProgramRoomRequestState = 'completed',
): Promise<ProgramRoomRequest> =>
  vi.waitFor(() => {
    const request = listProgramRoomRequests(workspaceId, programId).find((listed) => listed.id === id);
    if (request?.state !== state) throw new Error(`The request is ${request?.state}: ${request?.error}`);
    return request;
  }, 15_000);

/** A tool that rooms may use and that answers only when it is released: it holds a run in the middle of its work. */
export function useHoldingTool() {
  const name = 'search_workspace';
  const reached = Promise.withResolvers<void>();
  const released = Promise.withResolvers<object>();
  useTool({
    name,
    execute(_input, { signal }) {
      reached.resolve();
      signal?.addEventListener('abort', () => released.reject(new Error('Stopped')));
      return released.promise;
    },
  });
  return {
    call: { calls: [{ name, input: {} }] },
    reached: reached.promise,
    release: () => released.resolve({ found: 'order 17' }),
  };
}

/**
 * The real rooms, engine and agents for the tests of a file; only the model is scripted (`models.reply`).
 * Call it after `useTestDatabase()`. No tool is registered: add those that a test needs with `useTool`.
 */
export function useRoomRuns(options?: Parameters<typeof useModelStandIns>[0]) {
  const { models } = useModelStandIns(options);
  const stops: (() => unknown)[] = [];
  const start = () => {
    stops.push(provideRooms(), startRealEngine().stop);
  };
  const stop = async () => {
    for (const undo of stops.splice(0).toReversed()) await undo();
  };
  beforeEach(() => {
    upsertSetting(WORKSPACE, 'default_model', 'claude-sonnet-4-6');
    start();
  });
  afterEach(stop);
  return {
    models,
    /** Quits, and starts again in the application's order. */
    async restart(whileClosed?: () => void): Promise<void> {
      await stop();
      whileClosed?.();
      start();
      stops.push(startExecutionEngine({ createRuntime: () => new AgentRuntime() }));
      recoverRooms();
    },
  };
}
