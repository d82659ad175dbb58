/** How the value of a sourced claim reads. */
import type { ComputedValuePayload, SourcedClaimRecord } from '../schemas/sourcedClaim.ts';

type Shown = Pick<SourcedClaimRecord, 'textSnapshot' | 'computedValuePayload'>;

/** A smaller relative change is no change. */
const FLAT_WITHIN = 0.0001;

export const plainValue = (value: unknown): string =>
  typeof value === 'string' ? value : JSON.stringify(value);

function numberOptions(format: ComputedValuePayload['format']): Intl.NumberFormatOptions | undefined {
  const { kind, currency, precision } = format ?? {};
  if (kind === 'currency') {
    return { style: 'currency', currency: currency || 'USD', maximumFractionDigits: precision ?? 0 };
  }
  if (kind === 'percent') return { style: 'percent', maximumFractionDigits: precision ?? 1 };
  return kind === 'number' ? { maximumFractionDigits: precision ?? 2 } : undefined;
}

export function formatValue({ textSnapshot, computedValuePayload: payload }: Shown): string {
  const value = payload?.lastValue;
  if (value === undefined || value === null) return textSnapshot || '—';
  const options = numberOptions(payload?.format);
  if (!options || typeof value !== 'number') return plainValue(value);
  const { currency, maximumFractionDigits } = options;
  // A model may write "euros" or "$", for which the formatter throws.
  if (currency && !/^[a-z]{3}$/i.test(currency)) {
    return `${value.toLocaleString(undefined, { maximumFractionDigits })} ${currency}`;
  }
  return value.toLocaleString(undefined, options);
}

export interface Trend {
  /** A fraction. */
  pct: number;
  dir: 'up' | 'down' | 'flat';
  good: boolean;
}

export function computeDelta({ computedValuePayload: payload }: Shown): Trend | undefined {
  const { comparison, lastValue: last, priorValue: prior } = payload ?? {};
  if (!comparison || typeof last !== 'number' || typeof prior !== 'number' || prior === 0) return undefined;
  const pct = (last - prior) / Math.abs(prior);
  if (Math.abs(pct) <= FLAT_WITHIN) return { pct, dir: 'flat', good: true };
  const isUp = pct > 0;
  return { pct, dir: isUp ? 'up' : 'down', good: isUp === (comparison.higherIsBetter ?? true) };
}
