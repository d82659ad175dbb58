import type { AuthoringEvent } from '#shared/schemas/authoringEvent.ts';

/** Less than one replay can hold, so that a replay always reaches the present. */
export const EVENT_BUFFER_CAP = 400;
const RECOMPUTING_MS = 4000;
/** Events that come together are drawn together, and cause one read. */
const DRAW_MS = 16;
const REREAD_MS = 150;
const RECONNECT_MS = 3000;

interface SessionStream {
  /** The oldest comes first. */
  events: readonly AuthoringEvent[];
  /** Events were missed, and are being fetched. */
  syncPending: boolean;
  graphRecomputing: boolean;
}

export const EMPTY_STREAM: SessionStream = { events: [], syncPending: false, graphRecomputing: false };

interface SessionFollower {
  readLastSequence: () => Promise<number>;
  /** Returns what ends the subscription. */
  subscribe: (since: number, onData: (event: AuthoringEvent) => void, onError: () => void) => () => void;
  onChange: (stream: SessionStream) => void;
  invalidateReadModel: () => void;
}

type Timer = ReturnType<typeof setTimeout> | undefined;

/**
 * Replays the newest events of a session and follows it. The log is thinned, so a hole among the events that were
 * stored before subscribing means nothing; a hole after them means that something was missed, and is fetched once.
 */
export function followSession(follower: SessionFollower): () => void {
  const events: AuthoringEvent[] = [];
  const flags = { syncPending: false, graphRecomputing: false };
  const timers: Partial<Record<'draw' | 'reread' | 'recomputing' | 'reconnect', Timer>> = {};
  let cursor = -1;
  let storedThrough = -1;
  /** Rises with every subscription: what an earlier one still delivers is dropped. */
  let round = 0;
  let unsubscribe: (() => void) | undefined;

  function once(name: 'draw' | 'reread', delay: number, act: () => void): void {
    timers[name] ??= setTimeout(() => {
      timers[name] = undefined;
      act();
    }, delay);
  }
  const draw = () => once('draw', DRAW_MS, () => follower.onChange({ ...flags, events: [...events] }));
  const reread = () => once('reread', REREAD_MS, follower.invalidateReadModel);

  function setRecomputing(isOn: boolean): void {
    flags.graphRecomputing = isOn;
    clearTimeout(timers.recomputing);
    if (isOn) timers.recomputing = setTimeout(setRecomputing, RECOMPUTING_MS, false);
    draw();
  }

  function apply(event: AuthoringEvent): void {
    const { type, sequence } = event;
    if (type === 'error' && event.payload.code === 'replay_required') return resync({ isTrimmed: true });
    if (sequence <= cursor) return;
    const isLive = sequence > storedThrough;
    if (isLive && type !== 'error' && cursor >= 0 && sequence > cursor + 1) return resync();

    if (isLive && type === 'chain_rehearsal_stale') setRecomputing(true);
    if (isLive && type === 'compile_complete' && (event.payload.outdated || event.payload.ok)) {
      setRecomputing(event.payload.outdated);
    }
    cursor = sequence;
    if (events.push(event) > EVENT_BUFFER_CAP) events.shift();
    draw();
    if (type !== 'chat_message' && type !== 'compile_progress') reread();
  }

  function leave(): void {
    round++;
    unsubscribe?.();
    unsubscribe = undefined;
  }

  function resync({ isTrimmed = false, delay = 0 } = {}): void {
    leave();
    flags.syncPending = true;
    draw();
    timers.reconnect = setTimeout(() => void connect(isTrimmed), delay);
  }

  async function connect(isTrimmed: boolean): Promise<void> {
    const mine = round;
    const onError = () => mine === round && resync({ delay: RECONNECT_MS });
    const last = await follower.readLastSequence().catch(() => void onError());
    if (last === undefined || mine !== round) return;
    storedThrough = last;
    const since = isTrimmed ? -1 : Math.max(cursor, last - EVENT_BUFFER_CAP);
    unsubscribe = follower.subscribe(since, (event) => mine === round && apply(event), onError);
    if (!flags.syncPending) return;
    flags.syncPending = false;
    draw();
    reread();
  }

  void connect(false);
  return () => {
    leave();
    Object.values(timers).forEach(clearTimeout);
  };
}
