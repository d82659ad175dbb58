import type { ReactNode } from 'react';
import { readableName } from '#shared/readableName.ts';
import type { PlanStepDetail, PlanStepView } from '#shared/schemas/planView.ts';

const SENSITIVE_KEY = /password|secret|token|credential|authorization|api.?key/i;
const MAX_DEPTH = 2;
const MAX_TEXT = 400;
const MAX_ENTRIES = 15;

/** A value of a step's configuration as a text of bounded length, without its secrets. */
export function safeWorkflowValue(value: unknown, key = '', depth = 0): string {
  if (SENSITIVE_KEY.test(key)) return 'Hidden sensitive value';
  if (depth > MAX_DEPTH) return 'Expand in Plan for more details';
  if (typeof value === 'string') return value.length > MAX_TEXT ? `${value.slice(0, MAX_TEXT)}…` : value;
  if (value === undefined || value === null) return 'Not set';
  if (typeof value !== 'object') return String(value as number | boolean);
  const entries = Object.entries(value)
    .slice(0, MAX_ENTRIES)
    .map(([name, inner]) => [name, safeWorkflowValue(inner, name, depth + 1)]);
  return JSON.stringify(Object.fromEntries(entries));
}

/** As it stands, but for its secrets: what the owner agrees to send is never cut. */
export function wholeValue(value: unknown, key: string): string {
  const hide = (name: string, inner: unknown) =>
    SENSITIVE_KEY.test(name) ? 'Hidden sensitive value' : inner;
  const shown = hide(key, value);
  return typeof shown === 'string' ? shown : JSON.stringify(shown, hide);
}

interface ValueRow {
  label: string;
  /** The row is left out without one. */
  value: ReactNode;
}

/** `stacked` is for labels that are whole sentences. */
export function WorkflowValueRows({ rows, stacked = false }: { rows: ValueRow[]; stacked?: boolean }) {
  return (
    <dl className="grid gap-1.5 text-ui">
      {rows.map(
        ({ label, value }, place) =>
          Boolean(value) && (
            <div
              // eslint-disable-next-line react/no-array-index-key -- two rows may have one label
              key={place}
              className={stacked ? undefined : 'grid grid-cols-[6rem_1fr] gap-2'}
            >
              <dt className="wrap-anywhere text-ink-2">{label}</dt>
              <dd className="whitespace-pre-wrap wrap-anywhere">{value}</dd>
            </div>
          ),
      )}
    </dl>
  );
}

/** What a step is given: the wires from other steps, and the fixed inputs that no wire replaces. */
export function inputRows(
  { staticInputs = {}, inputSources = [] }: Pick<PlanStepDetail, 'staticInputs' | 'inputSources'>,
  steps: readonly PlanStepView[],
  format: (value: unknown, key: string) => string = safeWorkflowValue,
): ValueRow[] {
  const labelOf = (key: string) => steps.find((step) => step.key === key)?.label ?? key;
  return [
    ...Object.entries(staticInputs)
      .filter(([name]) => !inputSources.some(({ toField }) => toField === name))
      .map(([name, value]) => ({ label: readableName(name), value: format(value, name) })),
    ...inputSources.map(({ toField, fromField, fromStepId }) => ({
      label: readableName(toField),
      value: `${fromField} from “${labelOf(fromStepId)}”`,
    })),
  ];
}
