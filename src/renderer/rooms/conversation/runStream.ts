/*
 * Folds the snapshots and live events of one run into a state from which the reply text and the
 * trace of each attempt are read. Packets enter through reduceRoomRunStream, which drops those of
 * other runs and retired streams, and both kinds end in applyEvent for the attempt concerned. Two
 * counters guard the order: the revision covers the whole stream, the sequence a single attempt. A
 * gap in either one sets needsRefresh, and live events then wait until a snapshot has been taken.
 * The functions return new states and change none in place.
 */
import { initialTraceState, type ActivityState } from '#renderer/chat/model/activity/activityState.ts';
import { agentEventToTrace, type TraceEvent } from '#renderer/chat/model/activity/traceEvents.ts';
import { reduceTraceEvents } from '#renderer/chat/model/activity/traceReducer.ts';
import type {
  RoomRunAttempt,
  RoomRunEvent,
  RoomRunEventData,
  RoomRunInput,
  RoomRunPacket,
  RoomRunSnapshot,
} from '#shared/rooms/index.ts';
import { isFinalRunStatus, type RunStatus } from '#shared/schemas/runStatus.ts';

/**
 * Text beyond this is cut from the end, whereas the event list drops its oldest entries.
 */
const MAX_TEXT_CHARS = 64_000;
const MAX_EVENTS = 128;
const MAX_TRACE_CHARS = 512_000;
const MAX_RETIRED_STREAMS = 32;
/** The most that the trace keeps around one event, beside two copies of the event itself. */
const CHARS_AROUND_EVENT = 400;

export interface AttemptView {
  attempt: RoomRunAttempt;
  /** Of the last event applied. */
  sequence: number;
  /**
   * Prose since the last finished segment; earlier segments are told by the trace.
   */
  text: string;
  events: readonly TraceEvent[];
  trace: ActivityState;
  /** The trace's JSON form is no longer than this. */
  traceChars: number;
  /**
   * Once set, the trace stays as it was, while text and events go on.
   */
  traceCapped: boolean;
  /** Some live detail was lost. */
  truncated: boolean;
}

interface RoomRunStreamState {
  input: RoomRunInput;
  /** Its revision advances with every event that is taken. */
  snapshot: RoomRunSnapshot | undefined;
  /**
   * Keyed by attempt id.
   */
  attempts: Readonly<Record<string, AttemptView>>;
  /**
   * Streams that another has replaced, newest last. Their late packets are ignored.
   */
  retiredStreams: readonly string[];
  /** No event applies before a fresh snapshot has come. */
  needsRefresh: boolean;
  /**
   * Set from outside when the subscription fails, and cleared by the next snapshot that is taken.
   */
  disconnected: boolean;
}

export const initialRoomRunStreamState = (input: RoomRunInput): RoomRunStreamState => ({
  input,
  snapshot: undefined,
  attempts: {},
  retiredStreams: [],
  needsRefresh: false,
  disconnected: false,
});

const agreeIn =
  <Item>(...fields: (keyof Item)[]) =>
  (a: Item, b: Item): boolean =>
    fields.every((field) => a[field] === b[field]);

export const sameScope = agreeIn<RoomRunInput>('workspaceId', 'programId', 'requestId', 'runId');
/**
 * Looser than sameAttempt: an event need only match its listed attempt in these fields, beside the
 * id by which it was found.
 */
const samePlace = agreeIn<RoomRunAttempt>('runId', 'stepId', 'correlationId');
/**
 * The end time is left out on purpose, so that an attempt keeps its view when it ends.
 */
const sameAttempt = agreeIn<RoomRunAttempt>(
  'id',
  'runId',
  'stepId',
  'correlationId',
  'parentAttemptId',
  'attemptNumber',
  'agentId',
  'backend',
  'startedAt',
);

/**
 * The trace read here is the one before this event. With prose already in it, the content of a
 * closing event would appear twice, so the text becomes empty; otherwise that content replaces the
 * tokens.
 */
function textAfter({ text, trace }: AttemptView, { type, content }: RoomRunEventData['event']): string {
  if (type === 'text_segment' || type === 'superseded_text_segment') return '';
  if (typeof content !== 'string') return text;
  if (type === 'token') return text + content;
  if (type !== 'complete') return text;
  return trace.narration.some(({ kind }) => kind === 'prose') ? '' : content;
}

/** The trace is measured only when what its events may have added up to passes the cap. */
function withTraceEvent(view: AttemptView, event: TraceEvent): AttemptView {
  // slice(-127) and the new event make at most 128.
  const noted = { ...view, events: [...view.events.slice(1 - MAX_EVENTS), event] };
  if (view.traceCapped) return noted;
  const trace = reduceTraceEvents([event], view.trace);
  // The same object back means that the event changed nothing, so the estimate must not grow.
  if (trace === view.trace) return noted;
  // An event of 1,000 JSON characters raises the estimate by 2,400. Past 512,000 the real length
  // is measured and, if it still fits, becomes the new base, which saves a full stringify on every
  // token.
  const atMost = view.traceChars + 2 * JSON.stringify(event).length + CHARS_AROUND_EVENT;
  const traceChars = atMost > MAX_TRACE_CHARS ? JSON.stringify(trace).length : atMost;
  // The trace that would be too long is thrown away and the previous one stays.
  return traceChars > MAX_TRACE_CHARS ? { ...noted, traceCapped: true } : { ...noted, trace, traceChars };
}

/**
 * Callers in the reducer pass the attempt as the snapshot lists it, which is fresher than the copy
 * inside the event.
 */
export function applyEvent(
  known: AttemptView | undefined,
  data: RoomRunEventData,
  attempt = data.attempt,
): AttemptView {
  const view = known ?? {
    attempt,
    sequence: 0,
    text: '',
    events: [],
    trace: initialTraceState,
    traceChars: CHARS_AROUND_EVENT,
    traceCapped: false,
    truncated: false,
  };
  const { sequence, event } = data;
  // A repeat returns the very same view, so replaying a token can't double it.
  if (sequence <= view.sequence) return view;
  const text = textAfter(view, event);
  // What the run waits for is shown as a gate.
  const traced = event.type === 'ui_panel' && event.blocking ? undefined : agentEventToTrace(event);
  const next = traced ? withTraceEvent(view, traced) : view;
  // A first event with sequence 3 also counts as a loss, because a new view stands at 0. The flag
  // is never taken back within a view.
  const hasLost =
    sequence !== view.sequence + 1 ||
    text.length > MAX_TEXT_CHARS ||
    next.traceCapped ||
    event.type === 'log_truncated';
  return {
    ...next,
    attempt,
    sequence,
    text: text.slice(0, MAX_TEXT_CHARS),
    truncated: view.truncated || hasLost,
  };
}

/**
 * An equal revision is accepted, since after a gap the answer may carry the revision already held.
 * Views survive only within the same stream and for attempts still listed unchanged; the replay is
 * then laid over them.
 */
function withSnapshot(state: RoomRunStreamState, snapshot: RoomRunSnapshot): RoomRunStreamState {
  const previous = state.snapshot;
  const isSameStream = previous?.streamId === snapshot.streamId;
  if (isSameStream && snapshot.revision < previous.revision) return state;
  const listed = new Map(snapshot.attempts.map((attempt) => [attempt.id, attempt]));
  const attempts: Record<string, AttemptView> = {};
  for (const attempt of isSameStream ? snapshot.attempts : []) {
    const view = state.attempts[attempt.id];
    if (view && sameAttempt(view.attempt, attempt)) attempts[attempt.id] = { ...view, attempt };
  }
  for (const item of snapshot.replay) {
    const attempt = listed.get(item.attempt.id);
    if (attempt?.runId !== snapshot.scope.runId || !sameAttempt(attempt, item.attempt)) continue;
    // With the view at 3, items up to 4 continue it. An item at 6 starts a new view, as joining
    // the pieces would hide the hole.
    const view = attempts[attempt.id];
    attempts[attempt.id] = applyEvent(
      view && item.sequence <= view.sequence + 1 ? view : undefined,
      item,
      attempt,
    );
  }
  const retiredStreams =
    previous && !isSameStream
      ? [...state.retiredStreams, previous.streamId].slice(-MAX_RETIRED_STREAMS)
      : state.retiredStreams;
  return { ...state, snapshot, attempts, retiredStreams, needsRefresh: false, disconnected: false };
}

/**
 * Applies to root attempts alone: a later try of the same step silences the earlier one.
 */
const isReplaced = (attempt: RoomRunAttempt, all: readonly RoomRunAttempt[]): boolean =>
  !attempt.parentAttemptId &&
  all.some(
    (other) =>
      !other.parentAttemptId &&
      other.stepId === attempt.stepId &&
      other.attemptNumber > attempt.attemptNumber,
  );

function withEvent(
  state: RoomRunStreamState,
  { streamId, revision, data }: RoomRunEvent,
): RoomRunStreamState {
  const { snapshot } = state;
  // Keeps the same object when a refresh is already wanted, so further stray events cause no new
  // state.
  const outOfStep = state.needsRefresh ? state : { ...state, needsRefresh: true };
  if (snapshot?.streamId !== streamId) return outOfStep;
  if (revision <= snapshot.revision) return state;
  const attempt = snapshot.attempts.find(({ id }) => id === data.attempt.id);
  if (state.needsRefresh || revision !== snapshot.revision + 1 || !attempt) return outOfStep;
  // The revision moves on even for an event whose content is ignored; otherwise the next one would
  // look like a gap.
  const advanced = { ...state, snapshot: { ...snapshot, revision } };
  if (attempt.endedAt || !samePlace(attempt, data.attempt) || isReplaced(attempt, snapshot.attempts))
    return advanced;
  const view = state.attempts[attempt.id];
  // Returns without the advanced revision, so the lost event isn't counted as taken. An attempt
  // without a view must begin at 1.
  if (data.sequence > (view?.sequence ?? 0) + 1) return outOfStep;
  return { ...advanced, attempts: { ...state.attempts, [attempt.id]: applyEvent(view, data, attempt) } };
}

/** Polled snapshots and pushed events may come in any order: none applies twice, and a gap asks for a snapshot. */
export function reduceRoomRunStream(state: RoomRunStreamState, packet: RoomRunPacket): RoomRunStreamState {
  if (!sameScope(state.input, packet.scope) || state.retiredStreams.includes(packet.streamId)) return state;
  return packet.kind === 'snapshot' ? withSnapshot(state, packet) : withEvent(state, packet);
}

/** Of the newest attempt that no other has started. */
export function rootViewOf({ snapshot, attempts }: RoomRunStreamState): AttemptView | undefined {
  // Takes the first root in the list, so it relies on the snapshot listing the newest attempt
  // first.
  const root = snapshot?.attempts.find(({ parentAttemptId }) => !parentAttemptId);
  return root && attempts[root.id];
}

/**
 * States in which nothing is being written, though the run may still go on later.
 */
const AT_REST: ReadonlySet<RunStatus> = new Set([
  'interrupted',
  'paused',
  'awaiting_input',
  'awaiting_approval',
]);

/**
 * Live text is used only while the run is moving; without a view for the root attempt, the saved
 * content stands in.
 */
export function roomRunReplyText(state: RoomRunStreamState): string {
  if (!state.snapshot) return '';
  const { run, source } = state.snapshot;
  if (isFinalRunStatus(run.status) || AT_REST.has(run.status)) return source.content;
  return rootViewOf(state)?.text ?? source.content;
}
