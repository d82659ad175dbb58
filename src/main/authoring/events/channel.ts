import { EventEmitter } from 'node:events';
import { createLogger } from '#main/log/index.ts';
import type { AuthoringEvent } from '#shared/schemas/authoringEvent.ts';

const log = createLogger('authoring-events');

const emitter = new EventEmitter().setMaxListeners(0);
const authoringChannel = (sessionId: string): string => `authoring:${sessionId}`;
const EVERY_SESSION = 'authoring';

export function publish(event: AuthoringEvent): void {
  emitter.emit(authoringChannel(event.sessionId), event);
  emitter.emit(EVERY_SESSION, event);
}

type Listener = (event: AuthoringEvent) => void;

function listen(channel: string, listener: Listener): () => void {
  // The change is stored by then, and must not look to its writer as if it had failed.
  const guarded = (event: AuthoringEvent) => {
    try {
      listener(event);
    } catch (err) {
      const { sessionId, type } = event;
      log.warn({ err, sessionId, type }, 'a listener of authoring events failed (non-fatal)');
    }
  };
  emitter.on(channel, guarded);
  return () => void emitter.off(channel, guarded);
}

/** Hears a session's events after their commit, until the returned function is called. */
export const onAuthoringEvent = (sessionId: string, listener: Listener): (() => void) =>
  listen(authoringChannel(sessionId), listener);

export const onEveryAuthoringEvent = (listener: Listener): (() => void) => listen(EVERY_SESSION, listener);
