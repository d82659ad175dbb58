/** A controller of one's own that aborts with another signal, for the same reason. */
export function followSignal(signal: AbortSignal | undefined): {
  abort: AbortController;
  unfollow: () => void;
} {
  const abort = new AbortController();
  const follow = () => abort.abort(signal?.reason);
  signal?.addEventListener('abort', follow, { once: true });
  return { abort, unfollow: () => signal?.removeEventListener('abort', follow) };
}
