import type { Part, ToolCall } from './script.ts';

/** An agent's work as a program: it yields the calls of one answer, gets their results, and returns its last words. */
export type Work<Outcome = string> = Generator<ToolCall[], Outcome, string[]>;

/** What the agent says next. A model remembers nothing, so the work begins anew and gets the results so far. */
export function replay(work: Work, results: readonly string[]): Part[] {
  const left = [...results];
  let step = work.next();
  while (!step.done && left.length >= step.value.length) step = work.next(left.splice(0, step.value.length));
  return [step.done ? step.value : { calls: step.value }];
}
