import type { BridgeState } from './bridgeState.ts';

/** A disconnect or the end of the application came before the connection was ready. */
export class ConnectCancelledError extends Error {
  override readonly name = 'ConnectCancelledError';

  constructor() {
    super('The connection was closed before it was ready.');
  }
}

/** Aborted when the connection is disconnected or the application quits. */
export function lifetimeOf(state: BridgeState, connectionId: string): AbortSignal {
  let lifetime = state.lifetimes.get(connectionId);
  if (!lifetime) {
    lifetime = new AbortController();
    if (state.running.signal.aborted) lifetime.abort(new ConnectCancelledError());
    else state.lifetimes.set(connectionId, lifetime);
  }
  return lifetime.signal;
}

/** Ends every attempt, wait and retry that was begun for the connection. */
export function endLifetime(state: BridgeState, connectionId: string): void {
  state.lifetimes.get(connectionId)?.abort(new ConnectCancelledError());
  state.lifetimes.delete(connectionId);
}

/** For steps that know no signal of their own: the caller goes on at once when it is aborted. */
export async function orAborted<Result>(step: Promise<Result>, signal: AbortSignal): Promise<Result> {
  const abort = Promise.withResolvers<never>();
  const onAbort = () => abort.reject(signal.reason as Error);
  if (signal.aborted) onAbort();
  else signal.addEventListener('abort', onAbort);
  try {
    return await Promise.race([step, abort.promise]);
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}
