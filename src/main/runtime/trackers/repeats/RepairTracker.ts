const BAIL_THRESHOLD = 3;

export interface FailureVerdict {
  /** The tool has failed the same way so often that another attempt is a waste. */
  shouldBail: boolean;
  count: number;
  normalizedKey: string;
  normalizedError: string;
}

/** Counts how often each tool has failed in a row with the same kind of error. */
export class RepairTracker {
  private readonly byScope = new Map<string, Map<string, { key: string; count: number }>>();

  recordFailure(scope: string, toolName: string, errorMessage: string): FailureVerdict {
    const normalizedError = normalizeErrorMessage(errorMessage);
    const key = `${toolName}::${normalizedError}`;
    const tools = this.byScope.get(scope) ?? new Map<string, { key: string; count: number }>();
    this.byScope.set(scope, tools);
    const last = tools.get(toolName);
    const count = last?.key === key ? last.count + 1 : 1;
    tools.set(toolName, { key, count });
    return { shouldBail: count >= BAIL_THRESHOLD, count, normalizedKey: key, normalizedError };
  }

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
