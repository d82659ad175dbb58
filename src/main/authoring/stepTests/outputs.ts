import { sha256 } from '#main/lib/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { isRecord } from '#shared/isRecord.ts';

/** Generous: validators and the steps downstream read what is kept. */
export const TEST_STEP_RESULT_CAP = 512 * 1024;
export const TEST_ACTIVITY_OUTPUT_PREVIEW_CAP = 2000;

/** Where tools put their lists of records. */
export const RECORD_ARRAY_FIELD_CANDIDATES =
  'records results items hits unseen opportunities rows messages emails events files data'.split(' ');

/** Stretches of a well-formed text that JSON writes as they are. */
const UNESCAPED = /[ !#-[\]-\uffff]+/g;

/**
 * Undefined for a value that has no JSON. Writing long texts is what takes the time, so past the cap, where only the
 * length matters, all that needs no escape is counted instead.
 */
function serialize(value: unknown, cap: number): { head: string; length: number } | undefined {
  if (typeof value === 'string') return { head: value.slice(0, cap), length: value.length };
  let written = 0;
  let counted = 0;
  const json: string | undefined = JSON.stringify(value, (_key, part: unknown) => {
    if (typeof part !== 'string') return part;
    const kept = written > cap && part.isWellFormed() ? part.replace(UNESCAPED, '') : part;
    written += kept.length;
    counted += part.length - kept.length;
    return kept;
  });
  return json === undefined ? undefined : { head: json.slice(0, cap), length: json.length + counted };
}

const capped = (value: unknown, { head, length }: { head: string; length: number }, cap: number): unknown =>
  length <= cap ? value : { _truncated: true, bytes: length, preview: head };

export const isTruncated = (output: unknown): boolean => isRecord(output) && output._truncated === true;

export function truncateForResult(value: unknown): unknown {
  try {
    const text = serialize(value, TEST_STEP_RESULT_CAP);
    return text === undefined ? value : capped(value, text, TEST_STEP_RESULT_CAP);
  } catch {
    return { _truncated: true, message: 'Output could not be serialized for display.' };
  }
}

export function compactOutputPreview(value: unknown, cap: number): unknown {
  const unreadable = { _truncated: true, message: 'Output could not be serialized.' };
  try {
    const text = serialize(value, cap);
    return text === undefined ? unreadable : capped(value, text, cap);
  } catch {
    return unreadable;
  }
}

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
