/*
 * Hands a snippet of JavaScript and its data to the sandbox and returns either its result or its
 * error. The tool itself does not interpret the code; it declares to the registry how failures are
 * classed and repaired, and run only reshapes the sandbox's answer.
 */
import { z } from 'zod';
import { runInSandbox } from '#main/lib/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import { anyObject } from '../support/parseInput.ts';

/**
 * The codes under failureModes are repeated under repairStrategies, so a renamed one has to change
 * in both. None is marked retryable: parse and runtime errors lead to a new plan for the step, a
 * timeout to a question to the user, with one attempt each.
 */
export const runCode = defineTool({
  name: 'run_code',
  description:
    'Calculate, or reshape and format data, with JavaScript. The code is a function body that must `return` its result; it cannot reach files, modules or the network. `utils` has formatDate(d, "yyyy-MM-dd HH:mm"), addDays(d, n), diffDays(a, b), startOfWeek(d), endOfWeek(d), roundTo(n, decimals), parseCSV(text, delimiter?), and groupBy, sortBy, sumBy, countBy and uniqBy(list, fn).',
  input: z.object({
    code: z.string(),
    args: anyObject.optional().describe('Your data, which the code sees as `args`'),
  }),
  permissionCategory: 'execute_playbooks',
  reliability: 'idempotent_read',
  sideEffects: 'none',
  riskLevel: 'low',
  userOnlyInputs: [],
  failureModes: [
    { code: 'timeout', description: 'Sandbox exceeded execution time budget', retryable: false },
    { code: 'syntax_error', description: 'Code did not parse', retryable: false },
    { code: 'runtime_error', description: 'Uncaught exception during execution', retryable: false },
  ],
  repairStrategies: [
    {
      failureMode: 'syntax_error',
      failureClass: 'logic',
      mode: 'replan',
      strategy: 'replan_step',
      maxAttempts: 1,
      userPrompt: 'Code failed to parse. Revise the snippet?',
    },
    {
      failureMode: 'timeout',
      failureClass: 'api',
      mode: 'assisted',
      strategy: 'ask_user_for_input',
      maxAttempts: 1,
      userPrompt: 'Code timed out. Reduce input size or increase the budget?',
    },
    {
      failureMode: 'runtime_error',
      failureClass: 'logic',
      mode: 'replan',
      strategy: 'replan_step',
      maxAttempts: 1,
      userPrompt: 'Runtime error during execution. Revise the snippet?',
    },
  ],
  // Without data the code still sees an empty object as args, so reading a field of it gives
  // undefined instead of throwing.
  async run({ code, args = {} }) {
    const answer = await runInSandbox(code, args);
    const { durationMs } = answer;
    // A failure in the snippet is returned as a value, and the duration goes along in both cases.
    return answer.ok ? { output: answer.result, durationMs } : { error: answer.error, durationMs };
  },
});
