import { timestamp } from '#main/db/index.ts';
import type { AuthoringEvent } from '#shared/schemas/authoringEvent.ts';
import { onAuthoringEvent } from './channel.ts';
import { oldestRetainedSequence, readEvents } from './eventLog.ts';

/** Never stored. */
function makeReplayRequiredEvent(sessionId: string): AuthoringEvent {
  return {
    type: 'error',
    sessionId,
    eventId: `replay-required-${sessionId}-${Date.now()}`,
    sequence: 0,
    ts: timestamp(),
    payload: {
      code: 'replay_required',
      message: 'event-log truncation; re-hydrate via authoring.get and resubscribe',
    },
  };
}

/** What is stored after `since` (-1: all that is kept), then every new event. */
export async function* followAuthoringEvents(
  sessionId: string,
  since = -1,
  signal?: AbortSignal,
): AsyncGenerator<AuthoringEvent> {
  const oldest = oldestRetainedSequence(sessionId);
  if (oldest !== null && since !== -1 && since < oldest - 1) {
    yield makeReplayRequiredEvent(sessionId);
    return;
  }
  // Read and listen in one stretch, so that no event falls between the two or comes twice.
  const waiting = readEvents(sessionId, since);
  let wake = () => {};
  const stop = onAuthoringEvent(sessionId, (event) => {
    if (event.sequence > since) waiting.push(event);
    wake();
  });
  const onAbort = () => {
    stop();
    wake();
  };
  signal?.addEventListener('abort', onAbort);
  try {
    while (!signal?.aborted) {
      const next = waiting.shift();
      if (next) yield next;
      else await new Promise<void>((resolve) => (wake = resolve));
    }
  } finally {
    stop();
    signal?.removeEventListener('abort', onAbort);
  }
}
