import { useEffect, useRef, useState } from 'react';
import { nextFrame } from '#renderer/chat/session/nextFrame.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { RoomRunInput, RoomRunPacket } from '#shared/rooms/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { initialRoomRunStreamState, reduceRoomRunStream, sameScope } from './runStream.ts';

const SNAPSHOT_POLL_MS = 5000;

/** One run of a room, as it goes on. */
export function useRoomRunStream({ workspaceId, programId, requestId, runId }: RoomRunInput) {
  const input = { workspaceId, programId, requestId, runId };
  const [state, setState] = useState(() => initialRoomRunStreamState(input));
  const isCurrent = sameScope(state.input, input);
  if (!isCurrent) setState(initialRoomRunStreamState(input));

  const { data, dataUpdatedAt, error, refetch } = api.programs.roomRunSnapshot.useQuery(input, {
    // A snapshot from an earlier visit may belong to a stream that has gone since.
    gcTime: 0,
    structuralSharing: false,
    refetchInterval: ({ state: { data: last } }) =>
      last && isFinalRunStatus(last.run.status) ? false : SNAPSHOT_POLL_MS,
  });
  useEffect(() => {
    // eslint-disable-next-line react/set-state-in-effect -- each answer is one packet of the stream
    if (data) setState((known) => reduceRoomRunStream(known, data));
  }, [data, dataUpdatedAt]);
  useEffect(() => {
    if (state.needsRefresh) void refetch();
  }, [state.needsRefresh, state.snapshot, refetch]);

  // Tokens come faster than frames.
  const waiting = useRef<{ packets: RoomRunPacket[]; cancel: () => void }>(undefined);
  const flush = () => {
    const packets = waiting.current?.packets ?? [];
    waiting.current = undefined;
    setState((known) => packets.reduce(reduceRoomRunStream, known));
  };
  useEffect(
    () => () => {
      waiting.current?.cancel();
      waiting.current = undefined;
    },
    [],
  );
  const { status, reset } = api.programs.onRoomRunProgress.useSubscription(input, {
    onData(packet) {
      waiting.current ??= { packets: [], cancel: nextFrame(flush) };
      waiting.current.packets.push(packet);
    },
    onError: () => setState((known) => ({ ...known, disconnected: true, needsRefresh: true })),
  });
  // A watch that failed is over: without a new one the reply would move only with the polls.
  useEffect(() => {
    if (status !== 'error') return undefined;
    const timer = setTimeout(reset, SNAPSHOT_POLL_MS);
    return () => clearTimeout(timer);
  }, [status, reset]);

  return { ...(isCurrent ? state : initialRoomRunStreamState(input)), error, refresh: refetch };
}
