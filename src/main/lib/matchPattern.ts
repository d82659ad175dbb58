import { createContext, Script, type Context } from 'node:vm';

const TIME_LIMIT_MS = 100;
const MAX_TRIES = 3;

/** `timed_out` says nothing about the text: the pattern is at fault. */
export type PatternOutcome = 'matched' | 'unmatched' | 'timed_out';

let matcher: { context: Context; script: Script } | undefined;

/** Null when the source or the flags are no regular expression. */
export function compilePattern(source: string, flags = ''): RegExp | null {
  try {
    return new RegExp(source, flags);
  } catch {
    return null;
  }
}

/**
 * Whether any of the texts holds a pattern that a model or a plan wrote, which may never come to an end. It
 * blocks while it runs, and the limit is for all the texts together.
 */
export function matchPattern(
  pattern: RegExp,
  texts: string | readonly string[],
  timeoutMs = TIME_LIMIT_MS,
): PatternOutcome {
  const start = process.threadCpuUsage();
  for (let tries = 1; ; tries++) {
    const outcome = tryPattern(pattern, texts, timeoutMs);
    if (outcome !== 'timed_out' || tries === MAX_TRIES) return outcome;
    // The limit goes by the clock: on a busy computer it can run out for a pattern that has hardly had its turn.
    const { user, system } = process.threadCpuUsage(start);
    if ((user + system) / 1000 > timeoutMs / 4) return outcome;
  }
}

function tryPattern(pattern: RegExp, texts: string | readonly string[], timeoutMs: number): PatternOutcome {
  // Unlike test(), search() keeps no position between calls with the flags g and y.
  matcher ??= { context: createContext(), script: new Script('texts.some((t) => t.search(pattern) >= 0)') };
  const { context, script } = matcher;
  Object.assign(context, { pattern, texts: typeof texts === 'string' ? [texts] : texts });
  try {
    return script.runInContext(context, { timeout: timeoutMs }) ? 'matched' : 'unmatched';
  } catch (error) {
    // A pattern can also use up the room for going back before it uses up the time.
    const { code, name } = error as NodeJS.ErrnoException;
    if (code === 'ERR_SCRIPT_EXECUTION_TIMEOUT' || name === 'RangeError') return 'timed_out';
    throw error;
  } finally {
    Object.assign(context, { pattern: null, texts: null });
  }
}
