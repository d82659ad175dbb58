/*
 * Supplies the repair operations for a turn in which the model itself makes the next call.
 * `buildAgentLoopStrategies` closes over one failed call and returns an object of operations, from
 * which the engine runs the one that fits the selected strategy. The operations that instruct the
 * model go through `direct`, which pushes a three-line notice; replanning is handed straight to
 * the caller's advisor, and escalation pushes nothing. Error text is cut to a headline before it
 * enters a notice.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { StrategyImplementations, StrategyOperation, StrategyResult } from './RepairEngine.ts';

export const MAX_BACKOFF_MS = 10_000;
const DEFAULT_BACKOFF_MS = 1000;
const HEADLINE_CHARS = 300;

export interface AgentLoopStrategyContext {
  failedTool: string;
  errorMessage?: string | undefined;
  /** Says something to the model before its next call. */
  pushNotice: (text: string) => void;
  /** Nobody is there to answer. */
  unattended: boolean;
  /** Plans the step anew. */
  advisor?: StrategyOperation | undefined;
  /** Ends a wait early. */
  signal?: AbortSignal | undefined;
  sleep?: ((ms: number) => Promise<unknown>) | undefined;
}

/**
 * The ellipsis counts towards `max`: with 300, a text of 301 characters becomes 299 and the
 * ellipsis, while one of exactly 300 is left as it is.
 */
export const shorten = (text: string, max: number): string =>
  text.length > max ? `${text.slice(0, max - 1)}…` : text;

/** The first line of an error, fit for a notice. */
export function errorHeadline(raw: string | undefined, max = HEADLINE_CHARS): string {
  const [line = ''] = (raw ?? '').split(/[\r\n]/, 1);
  // Drops a bare prefix only: "Error: timed out" becomes "timed out", but "TypeError: x is
  // undefined" keeps its name, because the pattern is anchored to the start.
  const headline = line.replace(/^\s*(?:error|exception)\s*:/i, '').trim();
  return headline ? shorten(headline, max) : 'no error detail was captured';
}

/**
 * In a turn the model does the repairing: each strategy tells it what to do next. Whether that helped shows only at
 * its next call, so none of them reports success.
 */
export function buildAgentLoopStrategies(context: AgentLoopStrategyContext): StrategyImplementations {
  const { failedTool, pushNotice, unattended, advisor, signal } = context;
  // The default wait rejects when the signal aborts. The notice after it is then not pushed, and
  // the rejection reaches the engine, which records the attempt as still failing.
  const { sleep = (ms) => wait(ms, undefined, { signal }) } = context;
  const headline = errorHeadline(context.errorMessage);
  const failed = `\`${failedTool}\` failed with: ${headline}`;
  // The tuple type holds each notice to a heading, the failure and the instruction.
  // `still_failing` is provisional: `TurnRepairs.succeeded` looks for that outcome when it marks
  // an attempt as fixed.
  const direct = (reason: string, ...lines: [string, string, string]): StrategyResult => {
    pushNotice(lines.join('\n'));
    return { outcome: 'still_failing', reason };
  };

  return {
    runRetry: async () =>
      direct(
        'immediate retry directed',
        '[System notice — retry]',
        failed,
        'Retry the same call once with identical arguments.',
      ),

    async runRetryWithBackoff({ selection: { backoffMs = DEFAULT_BACKOFF_MS } }) {
      // Keeps the wait between 0 and the maximum: 60000 becomes 10000, and a negative value
      // becomes 0, which skips the sleep but still sends the notice.
      const ms = Math.min(Math.max(backoffMs, 0), MAX_BACKOFF_MS);
      if (ms > 0) await sleep(ms);
      return direct(
        `waited ${ms}ms, retry directed`,
        '[System notice — transient failure]',
        failed,
        `This is a transient limit, not a problem with your arguments. Waited ${ms}ms. ` +
          'Retry the same call with the same arguments — do not switch tools or change the request.',
      );
    },

    async runReauth() {
      // No notice goes out here, as its instruction is to tell a user who isn't there; the reason
      // names the blocked tool instead.
      if (unattended) {
        const reason = `auth_blocked:${failedTool} — reconnect required, no interactive session`;
        return { outcome: 'still_failing', reason };
      }
      return direct(
        'reauth directed to user',
        '[System notice — connection needs reauthorization]',
        failed,
        'This is an authentication problem, not a usage problem: retrying the same call, or trying a sibling ' +
          'tool on the same connection, will fail the same way. ' +
          'Tell the user which connection needs reconnecting and stop using it this run.',
      );
    },

    runAdjustParams: async () =>
      direct(
        'argument correction directed',
        '[System notice — argument shape rejected]',
        `\`${failedTool}\` rejected its arguments: ${headline}`,
        "The tool is the right one; its arguments were wrong. Re-read the tool's schema, correct only the field " +
          'named in the error and call it again. Do not substitute a different tool.',
      ),

    runReprompt: async () =>
      direct(
        'tighter reprompt directed',
        '[System notice — output could not be used]',
        `The previous attempt failed with: ${headline}`,
        'Produce the same result again, more precisely. ' +
          'Address that specific problem rather than restating your previous answer.',
      ),

    runReplanStep: advisor,
    runEscalate: async () => ({ outcome: 'escalated' }),
  };
}
