/*
 * Follows one run and tells of its tool calls, as a single sentence or as a list. `useRunCalls` is
 * the shared source: it joins the live stream with the stored trace and reports whether the stream
 * is cut off or shortened. The three exported components differ in how much of that they show and
 * in how they word a call's state.
 */
import { useMemo } from 'react';
import type { ToolCallEntry } from '#renderer/chat/model/activity/activityState.ts';
import { getToolLabel } from '#renderer/chat/model/narration/toolWords.ts';
import { traceStateOf } from '#renderer/chat/session/sessionMessages.ts';
import type { RoomRunInput } from '#shared/rooms/index.ts';
import { asOneTurn } from '../../conversation/RoomReply.tsx';
import { rootViewOf } from '../../conversation/runStream.ts';
import { useRoomRunStream } from '../../conversation/useRoomRunStream.ts';
import { Note } from '../paneParts.tsx';
import { liveSentence, orderedCalls } from './activityWords.ts';

/**
 * Counted from the end: of 11 calls, `slice(-8)` leaves out the first three.
 */
const MAX_OBSERVED = 8;
const STATES = {
  done: 'Completed',
  error: 'Could not finish',
  requested: 'Requested',
  running: 'In progress',
};

/** A run's tool calls: those seen live, else those on record. */
function useRunCalls(input: RoomRunInput) {
  const stream = useRoomRunStream(input);
  const { snapshot } = stream;
  const root = rootViewOf(stream);
  const log = snapshot?.source.trace;
  // Converted again only when the stored trace is another object. Before the first snapshot `log`
  // is undefined, and `orderedCalls` makes an empty list of that.
  const persistedTrace = useMemo(() => log && traceStateOf({ executionTrace: asOneTurn(log) }), [log]);
  // One live call is enough to set the stored ones aside. The two lists are not merged, so a call
  // found in both does not appear twice.
  const live = orderedCalls(root?.trace);
  return {
    snapshot,
    calls: live.length > 0 ? live : orderedCalls(persistedTrace),
    isCutOff: stream.disconnected || Boolean(stream.error),
    isTruncated: Boolean(root?.truncated || snapshot?.replayTruncated),
  };
}

export function BackgroundLiveSummary(input: RoomRunInput) {
  const { snapshot, isCutOff, calls } = useRunCalls(input);
  return liveSentence(snapshot?.run.status, isCutOff, calls);
}

/**
 * A call without an id takes its place in the list as its key. An empty list is hidden by its
 * class, so the callers add their own note for that case.
 */
const ActionList = ({
  calls,
  lineOf,
}: {
  calls: readonly ToolCallEntry[];
  lineOf: (call: ToolCallEntry) => string;
}) => (
  <ol className="space-y-1 empty:hidden">
    {calls.map((call, place) => (
      <li key={call.id ?? place}>{lineOf(call)}</li>
    ))}
  </ol>
);

export function BackgroundCheckActions(input: RoomRunInput) {
  // The empty note depends on the snapshot: without one it is still unknown whether the run has
  // calls, so the text speaks of loading.
  const { snapshot, calls, isCutOff, isTruncated } = useRunCalls(input);
  return (
    <div className="space-y-1">
      <h4 className="kind">Observed actions</h4>
      <ActionList
        calls={calls.slice(-MAX_OBSERVED)}
        lineOf={({ tool, status }) => `${getToolLabel(tool)} · ${STATES[status]}`}
      />
      {calls.length === 0 && (
        <Note>{snapshot ? 'No tool actions recorded for this check yet.' : 'Loading activity…'}</Note>
      )}
      {isCutOff && <Note>Live activity is unavailable or reconnecting. Saved results remain available.</Note>}
      {isTruncated && <Note>Some action detail is unavailable; saved results remain available.</Note>}
    </div>
  );
}

export function LiveRoomActions(input: RoomRunInput) {
  const { calls } = useRunCalls(input);
  return (
    <div className="space-y-1">
      <h4 className="kind">Actions</h4>
      <TraceActions calls={calls} />
    </div>
  );
}

/**
 * Words a requested call as "In progress", where the observed actions say "Requested".
 * `LiveRoomActions` may name this constant above its definition because it reads it at render,
 * after the module has loaded.
 */
const TraceActions = ({ calls }: { calls: readonly ToolCallEntry[] }) =>
  calls.length === 0 ? (
    <Note>No tool actions recorded yet.</Note>
  ) : (
    <ActionList
      calls={calls}
      lineOf={({ tool, status }) =>
        `${getToolLabel(tool)} · ${STATES[status === 'requested' ? 'running' : status]}`
      }
    />
  );
