import { modelJsonText } from '#main/models/index.ts';
import {
  RunSummarySchema,
  SeveritySchema,
  SILENT_RUN_HEADLINE,
  SILENT_RUN_TEASER,
  type RunSummary,
  SUMMARY_BLOCK,
} from '#shared/feed/index.ts';
import { isRecord } from '#shared/isRecord.ts';

const SILENT_MARKER = /^\s*\{\s*"silent"\s*:\s*true\s*\}\s*$/;

const isText = (value: unknown) => typeof value === 'string';
const isTextsOrAbsent = (value: unknown): value is string[] | null | undefined =>
  value == null || (Array.isArray(value) && value.every(isText));
const cutList = (list: string[], length: number) => list.slice(0, 5).map((text) => text.slice(0, length));

/** Of a run that is no result of its own. */
export const SILENT_SUMMARY: RunSummary = {
  headline: '',
  teaser: '',
  highlights: [],
  silent: true,
  kind: 'brief',
};

/** Brings a summary within its limits, and gives a silent one its words. */
export function clampSummary(summary: RunSummary): RunSummary {
  const { headline, teaser, highlights, silent, nothingFound, kind, severity, sources } = summary;
  return {
    headline: silent && !headline.trim() ? SILENT_RUN_HEADLINE : headline.slice(0, 80),
    teaser: silent && !teaser.trim() ? SILENT_RUN_TEASER : teaser.slice(0, 280),
    highlights: cutList(highlights, 120),
    silent,
    ...(nothingFound && { nothingFound }),
    kind,
    ...(severity && { severity }),
    ...(sources && { sources: cutList(sources, 200) }),
  };
}

/** Models write too much. What has another shape passes as it is, for the schema to refuse. */
export function clampSummaryCandidate(value: unknown): unknown {
  if (!isRecord(value)) return value;
  const { headline, teaser, highlights, sources } = value;
  if (!isText(headline) || !isText(teaser) || !isTextsOrAbsent(highlights) || !isTextsOrAbsent(sources)) {
    return value;
  }
  return clampSummary({
    headline,
    teaser,
    highlights: highlights ?? [],
    silent: value.silent === true,
    nothingFound: value.nothingFound === true,
    kind: value.kind === 'insight' ? 'insight' : 'brief',
    severity: SeveritySchema.safeParse(value.severity).data,
    sources: sources ?? undefined,
  });
}

function coerceRunSummary(text: string): RunSummary | undefined {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isRecord(value)) return undefined;
  if (value.silent !== true) return RunSummarySchema.safeParse(clampSummaryCandidate(value)).data;
  return {
    headline: isText(value.headline) ? value.headline : '',
    teaser: isText(value.teaser) ? value.teaser : '',
    highlights: Array.isArray(value.highlights) ? value.highlights.filter(isText) : [],
    silent: true,
    kind: 'brief',
  };
}

/**
 * The summary that an agent wrote into its answer. An answer may quote a page or a mail, which must not hide the
 * run's results: so the closing block counts, and the bare silent marker only as the whole answer.
 */
export function parseAuthoredSummaryFromText(text: string): RunSummary | undefined {
  const block = [...text.matchAll(SUMMARY_BLOCK)].at(-1)?.[1];
  if (block !== undefined) return coerceRunSummary(block.trim());
  const whole = modelJsonText(text);
  return SILENT_MARKER.test(whole) ? coerceRunSummary(whole.trim()) : undefined;
}

/** The answer as the owner reads it: the summary that stands in it is written for Home's card. */
export function withoutSummary(text: string): string {
  const summary = parseAuthoredSummaryFromText(text);
  if (!summary) return text;
  const last = [...text.matchAll(SUMMARY_BLOCK)].at(-1);
  const rest = last ? text.slice(0, last.index) + text.slice(last.index + last[0].length) : '';
  const { headline, teaser, highlights } = clampSummary(summary);
  const inWords = [headline && `**${headline}**`, teaser, highlights.map((line) => `- ${line}`).join('\n')];
  return rest.trim() || inWords.filter(Boolean).join('\n\n');
}

/** The first result of `summarize_output` among the outputs. */
export function extractPreauthoredSummary(outputs: unknown): RunSummary | undefined {
  if (!Array.isArray(outputs)) return undefined;
  return outputs
    .filter((output) => isRecord(output) && output.__runSummary === true)
    .map((output) => RunSummarySchema.safeParse(output).data)
    .find(Boolean);
}
