import type { RoomScope } from '#main/contracts/agents.ts';
import { redactTraceForPersistence } from '#main/runtime/index.ts';
import type { AttemptOptions } from '../attempts/executeAgentTask.ts';
import { roomStreamEvents } from './RoomStreamEvents.ts';

/** What shows the events of a run's agents in its room; undefined for a run that no request of a room has started. */
export function roomPublisher(
  workspaceId: string,
  runId: string,
  roomScope: RoomScope | null | undefined,
  secrets: ReadonlyMap<string, string> | undefined,
): AttemptOptions['onEvent'] {
  if (!roomScope?.requestId) return undefined;
  const { roomId, programId, requestId } = roomScope;
  const scope = { workspaceId, programId, roomId, requestId, runId };
  return (attempt, envelope) => {
    const [event = envelope.event] = redactTraceForPersistence([envelope.event], secrets);
    roomStreamEvents.publish(scope, attempt, { ...envelope, event });
  };
}
