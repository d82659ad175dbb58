/** Reading what a search has answered. The turn has taken its secrets out already. */
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { runWorkbench } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { PUBLIC_WEB_SOURCE, specificRfpTitle } from '#shared/rfp/index.ts';
import { RfpRecordSchema } from '#shared/schemas/rfpRecord.ts';
import { bareToolName } from '#shared/toolNames.ts';

const MAX_OBSERVATION_NOTICE_CHARS = 20_000;

const PLAIN_QUERY_FIELDS = [
  'query',
  'postedSince',
  'postedUntil',
  'dueWithinDays',
  'minDaysToRespond',
  'limit',
  'cursor',
  'state',
  'max_results',
  'time_range',
  'search_depth',
];
const LIST_QUERY_FIELDS = ['negativeKeywords', 'naics', 'include_domains'];

type Json = Record<string, unknown>;
export type FoundRecord = z.infer<typeof RfpRecordSchema> & { evidenceRefs?: string[] };

export const isApiSearch = (toolName: string): boolean => bareToolName(toolName) === 'search_rfps';
export const isWebSearch = (toolName: string): boolean => toolName === 'web_search';

/** A connection answers with JSON inside a block of text. Empty for what cannot be read. */
export function answerOf(output: unknown): Json {
  if (Array.isArray(output))
    return answerOf(output.filter(isRecord).find(({ type }) => type === 'text')?.text);
  if (typeof output !== 'string') return isRecord(output) ? output : {};
  try {
    return answerOf(JSON.parse(output));
  } catch {
    return {};
  }
}

export function rowsOf(answer: Json, toolName: string): unknown[] | undefined {
  const rows = isWebSearch(toolName) ? answer.hits : answer.results;
  return Array.isArray(rows) ? rows : undefined;
}

const SourceErrorSchema = z.object({
  source: z.string(),
  kind: z.string().catch('unavailable'),
  error: z.string().catch('The source could not be read.'),
});

export const sourceErrorsOf = ({ errors }: Json) =>
  (Array.isArray(errors) ? errors : []).flatMap((error) => SourceErrorSchema.safeParse(error).data ?? []);

/** The full texts are for the assessment, and never shown to a collector's model. */
export function noticeTextsOf({ noticeTexts, ...payload }: Json): {
  payload: Json;
  texts: Map<string, string>;
} {
  const texts = new Map<string, string>();
  for (const [key, text] of Object.entries(isRecord(noticeTexts) ? noticeTexts : {})) {
    if (typeof text !== 'string' || !text.trim()) continue;
    texts.set(key, text.slice(0, MAX_OBSERVATION_NOTICE_CHARS).toWellFormed());
  }
  return { payload, texts };
}

function recordOfHit({ title: given, url, snippet, publishedAt }: Json): Json {
  const title = typeof given === 'string' && given.trim() ? specificRfpTitle(given, [snippet]) : '';
  const summary = textOf(snippet);
  return { sourceId: PUBLIC_WEB_SOURCE, externalId: url, url, title, summary, postedDate: publishedAt };
}

export function cleanRecord(raw: unknown, isWeb: boolean, task: AgentTask): FoundRecord | undefined {
  if (!isRecord(raw)) return undefined;
  const record = RfpRecordSchema.safeParse(isWeb ? recordOfHit(raw) : raw).data;
  if (!record || [record.sourceId, record.externalId, record.title].some((text) => !text.trim()))
    return undefined;
  const evidenceId = isWeb ? textOf(raw.evidenceId) : undefined;
  return evidenceId && runWorkbench.readEvidence(evidenceId, task)
    ? { ...record, evidenceRefs: [evidenceId] }
    : record;
}

/** Two inputs with the same identity are the same search. */
export function queryIdentity(input: Json, sources: readonly string[]): Json {
  const identity: Json = { sources: sources.toSorted() };
  for (const field of PLAIN_QUERY_FIELDS) {
    if (['string', 'number'].includes(typeof input[field])) identity[field] = input[field];
  }
  for (const field of LIST_QUERY_FIELDS) {
    const list = input[field];
    // The search takes codes as one text too.
    if (typeof list === 'string') identity[field] = [list];
    if (Array.isArray(list)) identity[field] = list.filter((one) => typeof one === 'string').toSorted();
  }
  return identity;
}
