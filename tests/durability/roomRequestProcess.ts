// Loaded on first use, it would take up most of a life.
import '@anthropic-ai/sdk';
import { credentialVault } from '#main/contracts/credentials.ts';
import { provide } from '#main/contracts/service.ts';
import { openWorkspaceDatabase, upsertSetting } from '#main/db/index.ts';
import { startExecutionEngine, startOwnerGates } from '#main/engine/index.ts';
import { addRoom, WORKSPACE as workspaceId } from '#main/rooms/definitions/room.fixture.ts';
import { roomRow } from '#main/rooms/definitions/roomBinding.ts';
import { listProgramRoomRequests } from '#main/rooms/requests/servedRequest.ts';
import { resumeStoppedRoomRequest } from '#main/rooms/requests/stoppedRequests.ts';
import { submitProgramRoomRequest } from '#main/rooms/requests/submitRequest.ts';
import { provideRooms, recoverRooms } from '#main/rooms/startRooms.ts';
import { AgentRuntime, startAgentRuntime } from '#main/runtime/index.ts';
import { provideIdleAreas } from '#tests/support/idleAreas.ts';
import type { FromWorker, RoomCommand } from './protocol.ts';

/**
 * Does nothing when the process was started without a channel to a parent.
 */
const report = (message: FromWorker) => process.send?.(message);

/** Starts in the application's order, and then does what the owner says. */
export function start(dbPath: string): void {
  provideIdleAreas();
  // Holds a single key, for the model provider, and answers null for any other. Writes and
  // deletions are dropped, and nobody is signed in.
  provide(credentialVault, {
    readCredentialRow: (key) => (key === 'apikey:anthropic' ? 'key' : null),
    upsertCredentialRow() {},
    deleteCredentialRow() {},
    isSignedIn: () => false,
    ensureFreshAccessToken: async () => null,
    refreshAccessToken: async () => null,
  });
  // Settings, recovery and rooms all read this database, so it is opened before them.
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  upsertSetting(workspaceId, 'default_model', 'claude-sonnet-4-6');
  startAgentRuntime();
  startOwnerGates();
  provideRooms();
  startExecutionEngine({ createRuntime: () => new AgentRuntime() });
  recoverRooms();

  // The listener stands before readiness is reported, so a command sent in answer to that finds
  // it. `carryOut` runs to its end before "done" goes out; if it throws, no "done" is sent.
  process.on('message', (message: RoomCommand & { command: number }) => {
    carryOut(message);
    report({ kind: 'done', command: message.command });
  });
  report({ kind: 'ready' });
}

/**
 * Either submits a request or resumes what was interrupted. Both work on the stored room, which is
 * added only when the database does not have it from an earlier life.
 */
function carryOut(message: RoomCommand): void {
  const room = { workspaceId, programId: message.programId };
  if (!roomRow(workspaceId, room.programId)) addRoom(room);
  if (message.kind === 'ask') {
    // The message brings the objective and the client's request id, which stays the same when the
    // request is sent again. The kind stands last to replace "ask".
    submitProgramRoomRequest({ ...room, ...message, kind: 'conversation' });
    return;
  }
  for (const { id, state } of listProgramRoomRequests(workspaceId, room.programId)) {
    // Requests in other states are left alone, since they need no word from the owner.
    if (state === 'interrupted') resumeStoppedRoomRequest({ ...room, requestId: id });
  }
}
