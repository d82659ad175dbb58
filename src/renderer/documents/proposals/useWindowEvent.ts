/*
 * Lets a component listen for a named window event while it is mounted.
 */
import { useEffect, useEffectEvent } from 'react';
import { isRecord } from '#shared/isRecord.ts';

/** Hands over the event's detail, or an empty one. */
export function useWindowEvent(name: string, onEvent: (detail: Record<string, unknown>) => void): void {
  // Calls the latest render's callback, so only a new name subscribes again.
  const handle = useEffectEvent(onEvent);
  useEffect(() => {
    const listener = (event: Event) => {
      const detail: unknown = event instanceof CustomEvent ? event.detail : undefined;
      handle(isRecord(detail) ? detail : {});
    };
    window.addEventListener(name, listener);
    return () => window.removeEventListener(name, listener);
  }, [name]);
}
