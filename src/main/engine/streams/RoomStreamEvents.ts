import type { RoomScope } from '#main/contracts/agents.ts';
import { redactTraceForPersistence } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { AttemptRow, EventEnvelope } from '../attempts/attempts.ts';
import type { AttemptOptions } from '../attempts/executeAgentTask.ts';
import { MAX_EVENT_CHARS, MAX_EVENTS, MAX_REPLAY_CHARS, MAX_RUNS } from '../constants.ts';

/** The room run that a stream belongs to, as the room screens name it. */
export interface RoomRunScope {
  workspaceId: string;
  programId: string;
  roomId: string;
  requestId: string;
  runId: string;
}

/** What the agent did, or a notice that something too long to keep was left out. */
export type StreamedEvent = AgentEvent | { type: 'log_truncated'; message: string };

export interface ReplayEntry {
  attempt: AttemptRow;
  sequence: number;
  event: StreamedEvent;
}

export type StreamNotice =
  | { kind: 'changed' }
  /** A revision other than the last one plus 1, or another stream, means that something was missed. */
  | { kind: 'agent_event'; scope: RoomRunScope; streamId: string; revision: number; data: ReplayEntry };

interface Stream {
  scope: RoomRunScope;
  streamId: string;
  revision: number;
  replay: ReplayEntry[];
  /** The characters that each entry of the replay counts. */
  sizes: number[];
  chars: number;
  truncated: boolean;
  /** By attempt: the highest number taken. */
  sequences: Map<string, number>;
}

const OMITTED = {
  type: 'log_truncated',
  message: 'Live event omitted; inspect the saved run trace.',
} as const;
const OMITTED_CHARS = 100;

const keyOf = ({ workspaceId, programId, roomId, requestId, runId }: RoomRunScope) =>
  JSON.stringify([workspaceId, programId, roomId, requestId, runId]);

/** What the agents of room runs do, live and as a bounded replay. All of it stands in memory only. */
export class RoomStreamEvents {
  /** The least recently used first. */
  readonly #streams = new Map<string, Stream>();
  readonly #listeners = new Map<string, Set<(notice: StreamNotice) => void>>();

  read(scope: RoomRunScope) {
    const { streamId, revision, replay, truncated } = this.#ensure(scope);
    return { streamId, revision, replay: structuredClone(replay), replayTruncated: truncated };
  }

  /** Something has changed that the events do not show. */
  changed(scope: RoomRunScope): void {
    this.#ensure(scope).revision++;
    this.#notify(scope, { kind: 'changed' });
  }

  invalidateRun(runId: string): void {
    const scopes = Array.from(this.#streams.values(), ({ scope }) => scope);
    for (const scope of scopes) if (scope.runId === runId) this.changed(scope);
  }

  /** Drops repeats and whatever does not belong to the run and the attempt. */
  publish(
    scope: RoomRunScope,
    attempt: AttemptRow,
    envelope: EventEnvelope,
    redact: (text: string) => string = (text) => text,
  ): void {
    if (!belongs(scope, attempt, envelope)) return;
    const stream = this.#ensure(scope);
    const { sequence } = envelope;
    const previous = stream.sequences.get(attempt.id) ?? 0;
    if (sequence <= previous) return;
    if (sequence > previous + 1) stream.truncated = true;
    stream.sequences.set(attempt.id, sequence);

    const json = JSON.stringify(envelope.event, (_key, value: unknown) =>
      typeof value === 'string' ? redact(value) : value,
    );
    const isTooLong = json.length > MAX_EVENT_CHARS;
    if (isTooLong) stream.truncated = true;
    const event = isTooLong ? OMITTED : (JSON.parse(json) as AgentEvent);
    const entry = { attempt: { ...attempt }, sequence, event };
    keep(stream, entry, isTooLong ? OMITTED_CHARS : json.length);

    stream.revision++;
    this.#notify(scope, {
      kind: 'agent_event',
      scope,
      streamId: stream.streamId,
      revision: stream.revision,
      data: structuredClone(entry),
    });
  }

  /** Returns what ends the subscription. Listeners must not throw. */
  subscribe(scope: RoomRunScope, listener: (notice: StreamNotice) => void): () => void {
    const key = keyOf(scope);
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.#listeners.get(key) === listeners) this.#listeners.delete(key);
    };
  }

  clear(): void {
    this.#streams.clear();
  }

  #ensure(scope: RoomRunScope): Stream {
    const key = keyOf(scope);
    const stream = this.#streams.get(key) ?? {
      scope,
      streamId: generateId(),
      revision: 0,
      replay: [],
      sizes: [],
      chars: 0,
      truncated: false,
      sequences: new Map(),
    };
    this.#streams.delete(key);
    this.#streams.set(key, stream);
    for (const oldest of this.#streams.keys()) {
      if (this.#streams.size <= MAX_RUNS) break;
      this.#streams.delete(oldest);
    }
    return stream;
  }

  #notify(scope: RoomRunScope, notice: StreamNotice): void {
    // A listener may end its subscription while it is called.
    this.#listeners.get(keyOf(scope))?.forEach((listener) => listener(notice));
  }
}

const belongs = (scope: RoomRunScope, attempt: AttemptRow, envelope: EventEnvelope): boolean =>
  !attempt.endedAt &&
  envelope.attemptId === attempt.id &&
  attempt.runId === scope.runId &&
  envelope.runId === scope.runId &&
  envelope.stepId === attempt.stepId &&
  envelope.correlationId === attempt.correlationId;

function keep(stream: Stream, entry: ReplayEntry, size: number): void {
  const { replay, sizes, sequences } = stream;
  replay.push(entry);
  sizes.push(size);
  stream.chars += size;
  while (replay.length > MAX_EVENTS || stream.chars > MAX_REPLAY_CHARS) {
    replay.shift();
    stream.chars -= sizes.shift() ?? 0;
    stream.truncated = true;
  }
  if (sequences.size <= MAX_EVENTS) return;
  const shown = new Set(replay.map(({ attempt }) => attempt.id));
  for (const id of sequences.keys()) if (!shown.has(id)) sequences.delete(id);
}

export const roomStreamEvents = new RoomStreamEvents();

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
