import { runInSandbox } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';

export const runCode: ToolDefinition = {
  name: 'run_code',
  description: `Run a short JavaScript snippet for calculations, data transformations and formatting. The snippet is the body of a function: it receives your data as \`args\` and must use \`return\`.
It runs in a sandboxed worker thread: no input or output, no network, no module loading.
A \`utils\` object is in scope: formatDate(d, "yyyy-MM-dd" | "yyyy-MM-dd HH:mm"), addDays(d, n), diffDays(a, b), startOfWeek(d), endOfWeek(d), groupBy(arr, fn), sortBy(arr, fn), sumBy(arr, fn), countBy(arr, fn), uniqBy(arr, fn), roundTo(n, decimals), parseCSV(text, delimiter?).`,
  inputSchema: {
    type: 'object',
    properties: {
      code: {
        type: 'string',
        description: 'The function body. The input is reachable as `args`; it must return its result.',
      },
      args: { type: 'object', description: 'The data passed in as `args`' },
    },
    required: ['code'],
  },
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
  async execute({ code, args }) {
    const answer = await runInSandbox(typeof code === 'string' ? code : '', isRecord(args) ? args : {});
    const { durationMs } = answer;
    return answer.ok ? { output: answer.result, durationMs } : { error: answer.error, durationMs };
  },
};
