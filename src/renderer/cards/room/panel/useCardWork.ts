import { useRef, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';

/** Reads again everything that a change of a card shows in. */
export function useRefreshCards(room: { workspaceId: string; programId: string }) {
  const { programs, todos, home, feed } = api.useUtils();
  return () =>
    Promise.all([
      programs.roomResults.invalidate(room),
      programs.workSessions.invalidate(room),
      programs.roomRequests.invalidate(room),
      programs.roomSenderCards.invalidate(room),
      todos.list.invalidate(),
      todos.queueItems.invalidate(),
      home.decisionStack.invalidate(),
      feed.listItems.invalidate(),
    ]);
}

/** Runs the operations of one card: each once at a time, its failure shown, the room read again afterwards. */
export function useCardWork(room: { workspaceId: string; programId: string }) {
  const refresh = useRefreshCards(room);
  // Two clicks can come before the next drawing.
  const running = useRef(new Set<string>());
  const [pending, setPending] = useState<readonly string[]>([]);
  const [error, setError] = useState<string>();

  /** Whether it succeeded. */
  async function run(
    name: string,
    operation: () => Promise<unknown>,
    fallback = 'That did not work. Try again.',
  ) {
    if (running.current.has(name)) return false;
    running.current.add(name);
    setPending([...running.current]);
    setError(undefined);
    try {
      await operation();
      return true;
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || fallback);
      return false;
    } finally {
      // Also after a refusal, which mostly means that the card has moved on.
      void refresh();
      running.current.delete(name);
      setPending([...running.current]);
    }
  }
  return {
    run,
    refresh,
    error,
    setError,
    isDoing: (...names: string[]) => names.some((name) => pending.includes(name)),
  };
}
