import { isRecord } from './isRecord.ts';

/** What came of a list of operations on a stored text. One that fails changes nothing, and the rest still run. */
export interface EditResult {
  /** The text that was given, when nothing may be stored. */
  newContent: string;
  applied: number;
  errors: string[];
  changed: boolean;
}

/** One operation as a model wrote it: no field can be relied on. */
export type EditOperation = Record<string, unknown>;

export type OperationOutcome = { ok: true } | { ok: false; reason: string };

export const DONE: OperationOutcome = { ok: true };
export const refused = (reason: string): OperationOutcome => ({ ok: false, reason });

export const unedited = (content: string, ...errors: string[]): EditResult => ({
  newContent: content,
  applied: 0,
  errors,
  changed: false,
});

/** A field of an operation for a message; empty when it is neither a text nor a number. */
export const fieldText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

export const unknownOperation = (op: unknown, valid: readonly string[]): OperationOutcome =>
  refused(`Unknown op "${fieldText(op) || '(none)'}". Valid: ${valid.join(', ')}`);

/** Takes the operations in order, each against what the earlier ones left. */
export function applyEach(
  operations: readonly unknown[],
  apply: (operation: EditOperation) => OperationOutcome,
): Pick<EditResult, 'applied' | 'errors'> {
  const errors = operations.flatMap((operation) => {
    const outcome = apply(isRecord(operation) ? operation : {});
    return outcome.ok ? [] : [outcome.reason];
  });
  return { applied: operations.length - errors.length, errors };
}

export const describeIssues = (issues: readonly { path: PropertyKey[]; message: string }[]): string =>
  issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; ');
