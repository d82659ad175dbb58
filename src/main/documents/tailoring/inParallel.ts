const CALLS_AT_ONCE = 4;

/** Works on a few items at a time and yields each outcome as it comes. Nothing new starts once the reader stops. */
export async function* inParallel<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): AsyncGenerator<{ index: number; result?: Result; error?: unknown }> {
  const running = new Map<number, Promise<{ index: number; result?: Result; error?: unknown }>>();
  const next = async () => {
    const outcome = await Promise.race(running.values());
    running.delete(outcome.index);
    return outcome;
  };
  for (const [index, item] of items.entries()) {
    if (running.size === CALLS_AT_ONCE) yield await next();
    running.set(
      index,
      work(item).then(
        (result) => ({ index, result }),
        (error: unknown) => ({ index, error }),
      ),
    );
  }
  while (running.size > 0) yield await next();
}
