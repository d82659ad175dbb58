import { createHash } from 'node:crypto';
import { stableJson } from '#shared/canonicalJson.ts';
import { isRecord } from '#shared/isRecord.ts';

/** Generous: validators and the steps downstream read what is kept. */
export const TEST_STEP_RESULT_CAP = 512 * 1024;
export const TEST_ACTIVITY_OUTPUT_PREVIEW_CAP = 2000;

/** Where tools put their lists of records. */
export const RECORD_ARRAY_FIELD_CANDIDATES =
  'records results items hits unseen opportunities rows messages emails events files data'.split(' ');

const serialize = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : JSON.stringify(value);

const capped = (value: unknown, text: string, cap: number): unknown =>
  text.length <= cap ? value : { _truncated: true, bytes: text.length, preview: text.slice(0, cap) };

export const isTruncated = (output: unknown): boolean => isRecord(output) && output._truncated === true;

export function truncateForResult(value: unknown): unknown {
  try {
    return capped(value, serialize(value) ?? '', TEST_STEP_RESULT_CAP);
  } catch {
    return { _truncated: true, message: 'Output could not be serialized for display.' };
  }
}

export function compactOutputPreview(value: unknown, cap: number): unknown {
  const unreadable = { _truncated: true, message: 'Output could not be serialized.' };
  try {
    const text = serialize(value);
    return text === undefined ? unreadable : capped(value, text, cap);
  } catch {
    return unreadable;
  }
}

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

export const hashOutput = (output: unknown): string => sha256(stableJson(output));

export const firstList = (record: Record<string, unknown>, keys: readonly string[]): unknown[] | undefined =>
  keys.map((key) => record[key]).find((value) => Array.isArray(value));

/** Whether the steps that read from a tested one have anything to be tested with. */
export function classifyAttemptForDependents(
  { status, output }: { status: 'succeeded' | 'failed' | 'skipped'; output?: unknown },
  outputKey: string | null | undefined,
): 'producing' | 'empty_but_validated' {
  if (status !== 'succeeded') return 'producing';
  if (output === undefined || output === null) return 'empty_but_validated';
  const keys = [...(outputKey ? [outputKey] : []), ...RECORD_ARRAY_FIELD_CANDIDATES];
  const list = isRecord(output) ? firstList(output, keys) : output;
  return Array.isArray(list) && list.length === 0 ? 'empty_but_validated' : 'producing';
}
