/*
 * Chooses the next tool call of a build from the latest result alone: test first, then finalize on
 * success or escalate otherwise.
 */
import type { Part } from '../script.ts';

const call = (reason: string, name: string, input: object = {}): Part[] => [
  `REASON: ${reason}`,
  { calls: [{ name, input }] },
];

/** Follows the briefing of a build: tests the step, then offers it or hands it back. */
export function answerAsCompileAgent(results: readonly string[]): Part[] {
  // A result may be JSON inside a JSON string. Without its backslashes, `\"status\":\"succeeded\"`
  // matches the plain text sought below.
  const latest = results.at(-1)?.replaceAll('\\', '');
  if (latest === undefined) return call('The step has not been tested yet.', 'test_step');
  if (latest.includes('"status":"succeeded"')) {
    const offer = { summary: 'The step ran and gave a result.', recommendedAction: 'accept' };
    return call('The test passed.', 'finalize_step_candidate', offer);
  }
  return call('The step cannot work as it is planned.', 'request_escalation', {
    failureClass: 'wrong_input',
    observation: /"error":"(.*?)"[,}]/.exec(latest)?.[1] ?? 'The test did not pass.',
    recommendedChange: "Correct the step's inputs.",
  });
}
