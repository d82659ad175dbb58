import { classifyError } from '#main/models/index.ts';

const REFUSED_BEFORE_SENDING = new Set(['ToolCallRefusedError', 'ReauthRequiredError']);
/** What MCP servers answer when they know no such tool or cannot read its arguments. */
const REFUSED_BY_SERVER = new Set<unknown>([-32601, -32602]);
const NOT_TAKEN =
  /econnrefused|enotfound|eai_again|rate.?limit|too many requests|overloaded|service unavailable|not connected|(?:http|status|code)\W{1,3}(?:429|503|529)\b/i;

/** Whether a call that failed can have had its effect all the same. */
export function mayHaveHappened(error: unknown): boolean {
  const { name, code, message } = Object(error) as { name?: unknown; code?: unknown; message?: unknown };
  if (REFUSED_BEFORE_SENDING.has(String(name)) || REFUSED_BY_SERVER.has(code)) return false;
  return !NOT_TAKEN.test(String(message)) && classifyError(error, 'mcp').kind !== 'recoverable';
}

/** The same for a failure that the tool itself reports: mostly it knows that nothing was done. */
export function reportedFailureMayHaveHappened(message: string): boolean {
  const error = new Error(message);
  return classifyError(error, 'mcp').retryable && mayHaveHappened(error);
}
