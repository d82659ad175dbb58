import { setImmediate as nextTurn } from 'node:timers/promises';

/** Less than an owner could feel, since the last call takes its own time. */
const LONGEST_MS = 12;

let last: Promise<void> = Promise.resolve();
let begunAt: number | undefined;

/** For how long calls have been answered since the loop last looked for other work. */
function heldUpFor(): number {
  if (begunAt === undefined) {
    begunAt = performance.now();
    setImmediate(() => (begunAt = undefined));
  }
  return performance.now() - begunAt;
}

/**
 * Answers calls one after another. A screen asks for all that it shows at once, and most answers come from the database
 * without a pause: together they would hold up everything else, such as the page's own files. What waits for something
 * outside does not hold up the next.
 */
export async function inTurn<Answer>(answer: () => Promise<Answer>): Promise<Answer> {
  const before = last;
  const { promise, resolve: goOn } = Promise.withResolvers<void>();
  last = promise;
  await before;
  if (heldUpFor() > LONGEST_MS) await nextTurn();
  setImmediate(goOn);
  return answer().finally(goOn);
}
