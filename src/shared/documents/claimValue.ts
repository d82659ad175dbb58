/** How the value of a sourced claim reads. */
import { isRecord } from '../isRecord.ts';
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
  return value === undefined || value === null ? textSnapshot || '—' : formatted(value, payload?.format);
}

function formatted(value: unknown, format: ComputedValuePayload['format']): string {
  const options = numberOptions(format);
  if (!options || typeof value !== 'number') return plainValue(value);
  const { currency, maximumFractionDigits } = options;
  // A model may write "euros" or "$", for which the formatter throws.
  if (currency && !/^[a-z]{3}$/i.test(currency)) {
    return `${value.toLocaleString(undefined, { maximumFractionDigits })} ${currency}`;
  }
  return value.toLocaleString(undefined, options);
}

interface TableColumn {
  name: string;
  /** It holds numbers. */
  figures: boolean;
  /** Row by row. */
  texts: string[];
}

/** The columns of a sourced table; none where the value is no table. */
export function formatTable(payload: ComputedValuePayload | undefined): TableColumn[] {
  const { lastValue, format } = payload ?? {};
  const rows = Array.isArray(lastValue) ? lastValue.filter(isRecord) : [];
  const columns = Object.keys(rows[0] ?? {}).map((name) => {
    const values = rows.map((row) => row[name] ?? '—');
    return { name, values, figures: values.some((value) => typeof value === 'number') };
  });
  // Beside amounts there may be years and counts, so of several columns the format's own are named.
  const withFigures = columns.filter(({ figures }) => figures).map(({ name }) => name);
  const meant = format?.columns ?? (withFigures.length === 1 ? withFigures : []);
  return columns.map(({ name, values, figures }) => {
    const hasCents =
      format?.kind === 'currency' &&
      values.some((value) => typeof value === 'number' && !Number.isInteger(value));
    const own = hasCents && format.precision === undefined ? { ...format, precision: 2 } : format;
    const textOf = (value: unknown) => (meant.includes(name) && own ? formatted(value, own) : bare(value));
    return { name, figures, texts: values.map(textOf) };
  });
}

/** Not grouped: a column may hold years or invoice numbers. */
const bare = (value: unknown): string =>
  typeof value === 'number'
    ? value.toLocaleString(undefined, { useGrouping: false, maximumFractionDigits: 4 })
    : plainValue(value);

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
