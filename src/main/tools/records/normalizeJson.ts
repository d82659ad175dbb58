/*
 * Finds JSON in text by trying ever looser readings: the whole text, then the code fences, then
 * the span between the outermost braces or brackets. The first reading that parses wins; if none
 * does, the value comes back with `parsed` false. `tryExtractStructuredOutput` covers the last two
 * steps and names the one that succeeded.
 */
import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';
import { defineTool } from '../registry/defineTool.ts';

/**
 * The body is matched lazily, so two fences in one text stay two candidates.
 */
const FENCE = /```(?:json|javascript|js|typescript|ts)?([^]*?)```/gi;

/**
 * The iterator is lazy, so parsing stops at the first success. Only undefined means failure, so a
 * parsed null or false still counts as found.
 */
const firstParsed = (candidates: readonly string[]): unknown =>
  candidates
    .values()
    .map(parseJson)
    .find((value) => value !== undefined);

const extractFromFences = (text: string): unknown =>
  firstParsed(Array.from(text.matchAll(FENCE), ([, body = '']) => body.trim()));

function extractBareJson(text: string): unknown {
  // Without a closer, `lastIndexOf` gives -1 and the slice ends at 0, which leaves an empty
  // candidate.
  const between = (opener: string, closer: string) =>
    text.includes(opener) ? text.slice(text.indexOf(opener), text.lastIndexOf(closer) + 1) : '';
  return firstParsed([between('{', '}'), between('[', ']')]);
}

export function tryExtractStructuredOutput(text: unknown): {
  kind: 'fenced_json' | 'bare_json' | 'none';
  value: unknown;
} {
  if (typeof text !== 'string') return { kind: 'none', value: null };
  const fenced = extractFromFences(text);
  if (fenced !== undefined) return { kind: 'fenced_json', value: fenced };
  const bare = extractBareJson(text);
  return bare === undefined ? { kind: 'none', value: null } : { kind: 'bare_json', value: bare };
}

export const normalizeJson = defineTool({
  name: 'normalize_json',
  description:
    'Read the JSON in a text or in the answer of a connected tool, also from a code fence or between prose. Anything else comes back as it is, with `parsed` false.',
  input: z.object({ source: z.unknown() }),
  outputSchema: z.object({ value: z.unknown(), parsed: z.boolean() }),
  outputClass: 'structural',
  sideEffects: 'none',
  reliability: 'idempotent_read',
  riskLevel: 'low',
  parallelSafe: true,
  preserveFullResult: true,
  userOnlyInputs: [],
  run({ source }) {
    // For a list of parts, only the text of the first is read.
    const text: unknown = Array.isArray(source) && isRecord(source[0]) ? source[0].text : source;
    if (typeof text !== 'string') return { value: source, parsed: false };
    const whole = parseJson(text);
    if (whole !== undefined) return { value: whole, parsed: true };
    const { kind, value } = tryExtractStructuredOutput(text);
    return kind === 'none' ? { value: text, parsed: false } : { value, parsed: true };
  },
});
