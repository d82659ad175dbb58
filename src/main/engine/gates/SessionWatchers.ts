/*
 * Keeps a number for each session id, raised by `watch` and lowered by the function it returns. An
 * id that reaches zero is removed, so being in the map means being watched.
 */
import type { SessionWatchers as SessionWatchersContract } from '#main/contracts/inputGates.ts';

/** Counts for each chat the windows that follow it. */
export class SessionWatchers implements SessionWatchersContract {
  private readonly counts = new Map<string, number>();

  watch(sessionId: string): () => void {
    this.counts.set(sessionId, (this.counts.get(sessionId) ?? 0) + 1);
    let isOver = false;
    return () => {
      // A repeated release must not take away another window's count.
      if (isOver) return;
      isOver = true;
      const left = (this.counts.get(sessionId) ?? 1) - 1;
      if (left > 0) this.counts.set(sessionId, left);
      else this.counts.delete(sessionId);
    };
  }

  isWatched(sessionId: string): boolean {
    return this.counts.has(sessionId);
  }
}

export const sessionWatchers = new SessionWatchers();
