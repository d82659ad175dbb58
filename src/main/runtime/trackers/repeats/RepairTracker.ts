import { hashJson } from '#main/lib/index.ts';

const BAIL_THRESHOLD = 3;

export interface FailureVerdict {
  /** The call has failed the same way so often that another attempt is a waste. */
  shouldBail: boolean;
  count: number;
  /** Whatever it has failed with. */
  failures: number;
  normalizedKey: string;
  normalizedError: string;
  errorMessage: string;
}

/** Counts how often in a row the very same call has failed in the same way. */
export class RepairTracker {
  /** By scope, tool and arguments. */
  private readonly byScope = new Map<string, Map<string, Map<string, FailureVerdict>>>();

  recordFailure(scope: string, toolName: string, errorMessage: string, input: unknown = {}): FailureVerdict {
    const normalizedError = normalizeErrorMessage(errorMessage);
    const normalizedKey = `${toolName}::${normalizedError}`;
    const last = this.lastFailure(scope, toolName, input);
    const count = last?.normalizedKey === normalizedKey ? last.count + 1 : 1;
    const shouldBail = count >= BAIL_THRESHOLD;
    const failures = (last?.failures ?? 0) + 1;
    const verdict = { shouldBail, count, failures, normalizedKey, normalizedError, errorMessage };
    const tools = this.byScope.get(scope) ?? new Map<string, Map<string, FailureVerdict>>();
    this.byScope.set(scope, tools);
    tools.set(toolName, (tools.get(toolName) ?? new Map()).set(hashJson(input), verdict));
    return verdict;
  }

  lastFailure(scope: string, toolName: string, input: unknown): FailureVerdict | undefined {
    return this.byScope.get(scope)?.get(toolName)?.get(hashJson(input));
  }

  /** A tool that works again may also answer what it has failed at. */
  recordSuccess(scope: string, toolName: string): void {
    this.byScope.get(scope)?.delete(toolName);
  }

  clearScope(scope: string): void {
    this.byScope.delete(scope);
  }
}

/** Two messages that differ only in names, numbers and places become the same text. */
export const normalizeErrorMessage = (message: string): string =>
  message
    .trim()
    .replace(/^(?:Type|Validation)?Error:\s*/i, '')
    .replace(/"[^"]{1,200}"/g, '"<STR>"')
    .replace(/'[^']{1,200}'/g, "'<STR>'")
    .replace(/\b\d{2,}\b/g, '<NUM>')
    .replace(/\b[\da-f]{8,}\b/gi, '<ID>')
    .replace(/https?:\/\/\S*/gi, '<URL>')
    .replace(/[\\/][\w./\\-]+/g, '<PATH>')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase();
