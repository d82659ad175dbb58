/** Has a model read a text for facts about the owner's company. Writes nothing but the cache. */
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { callLLMForTextAndUsage, resolveModelForTask, withinBudget } from '#main/models/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { type ContextContract, RFP_CONTEXT_CONTRACT } from '#shared/knowledge/index.ts';
import { hashExtractionInput, readCachedResult, storeCachedResult } from '../extraction/cacheRows.ts';
import {
  buildCompanyExtractionPrompt,
  COMPANY_EXTRACTOR_VERSION,
  type ExtractionMode,
  MAX_FACTS_PER_DOC,
  MAX_OTHER_FACTS_PER_SOURCE,
  OTHER_CATEGORY,
} from './extractionPrompt.ts';
import { MAX_FACT_LABEL_CHARS } from './organizationFacts.ts';

/**
 * The name under which this module logs. landCandidates.ts uses the same one, so extraction and
 * landing appear under a single name.
 */
const log = createLogger('company-state-extractor');

/**
 * extractCompanyFactsCached cuts its input at this length as well, so a longer text must come in
 * pieces from extractionWindows or its tail is lost. With 4 windows, at most 36,000 characters of
 * a source are read.
 */
export const MAX_EXTRACT_CHARS = 9000;
export const MAX_WINDOWS_PER_SOURCE = 4;
/** Below this, an answer in prose means that there was nothing to find. */
const SHORT_INPUT_CHARS = 400;
/**
 * An answer that this limit cuts off among its facts does not parse, so callModel reports an error
 * and does not return the facts that did arrive.
 */
const MAX_ANSWER_TOKENS = 1600;
const MIN_NAME_CHARS = 2;
const MAX_NAME_CHARS = 200;
const MAX_TEXT_CHARS = 500;

/**
 * Checks rows read back from the cache. A fresh answer goes through validate, which drops unfit
 * items one by one, whereas this schema rejects the whole row.
 */
const ExtractedFactSchema = z.object({
  category: z.string(),
  name: z.string(),
  note: z.string().optional(),
  quote: z.string().optional(),
  /** Both only in the catch-all category. */
  label: z.string().optional(),
  value: z.string().optional(),
});
export type ExtractedFact = z.infer<typeof ExtractedFactSchema>;

const FindingsSchema = z.object({ facts: z.array(ExtractedFactSchema), dropped: z.number() });
type Findings = z.infer<typeof FindingsSchema>;

export interface CompanyExtraction extends Findings {
  inputTokens: number;
  outputTokens: number;
  /** The call failed, or its answer was unreadable. */
  error?: true;
  /** Why no model was asked. */
  skipped?: 'no_model' | 'over_budget';
}

const nothing = (): CompanyExtraction => ({ facts: [], dropped: 0, inputTokens: 0, outputTokens: 0 });

/** The pieces in which a text is read, cut between paragraphs where that costs little. The rest is not read. */
export function extractionWindows(text: string): string[] {
  const windows: string[] = [];
  for (let start = 0; start < text.length && windows.length < MAX_WINDOWS_PER_SOURCE;) {
    let end = Math.min(start + MAX_EXTRACT_CHARS, text.length);
    // Searches backwards from the limit. The blank line is used only if the piece stays longer
    // than 6000 characters: one at 8200 ends the first piece there, one at 3000 is ignored and the
    // cut falls at 9000. The last piece gets -1 and runs to the end.
    const blankLine = end < text.length ? text.lastIndexOf('\n\n', end) : -1;
    if (blankLine - start > (MAX_EXTRACT_CHARS * 2) / 3) end = blankLine;
    const piece = text.slice(start, end).trim();
    // A blank stretch is passed over without using up one of the windows.
    if (piece) windows.push(piece);
    start = end;
  }
  return windows;
}

/** Never fails. What was read before costs nothing; a failure or a skip is tried again the next time. */
export async function extractCompanyFactsCached(
  workspaceId: string,
  content: string,
  contract: ContextContract = RFP_CONTEXT_CONTRACT,
  mode: ExtractionMode = 'document',
): Promise<CompanyExtraction & { cached: boolean }> {
  // A cut may have halved a character, and vendors refuse such a text.
  const text = content.slice(0, MAX_EXTRACT_CHARS).toWellFormed();
  // Program and mode belong to the hash because both change the prompt. It is taken after the cut,
  // so texts that differ only beyond the limit share one entry.
  const contentHash = hashExtractionInput(`${contract.programId}:${mode}`, text);
  const key = { workspaceId, contentHash, extractorVersion: COMPANY_EXTRACTOR_VERSION };
  try {
    const json = readCachedResult(key);
    // A hit reports zero tokens, as nothing was spent this time. A row that no longer fits the
    // schema throws here and is extracted live.
    if (json !== undefined) return { ...nothing(), ...FindingsSchema.parse(JSON.parse(json)), cached: true };
  } catch (err) {
    log.warn({ err, workspaceId }, 'company-state-extractor: cache read failed — extracting live');
  }

  // Turns any rejection of callModel into a result, which is what lets callers go without a try of
  // their own.
  const result = await callModel(workspaceId, text, contract, mode).catch(
    (err: unknown): CompanyExtraction => {
      log.warn({ err, workspaceId }, 'company-state-extractor: LLM call failed');
      return { ...nothing(), error: true };
    },
  );
  const { facts, dropped, error, skipped } = result;
  try {
    // A stored error or skip would be served as "no facts" from then on. An empty but readable
    // answer is stored, so the same text is not paid for twice.
    if (!error && !skipped) storeCachedResult(key, 'company_state', { facts, dropped });
  } catch (err) {
    log.warn({ err, workspaceId }, 'company-state-extractor: cache write failed (non-fatal)');
  }
  return { ...result, cached: false };
}

async function callModel(
  workspaceId: string,
  content: string,
  contract: ContextContract,
  mode: ExtractionMode,
): Promise<CompanyExtraction> {
  const model = resolveModelForTask('knowledge_extraction', { workspaceId });
  if (!model) {
    log.info({ workspaceId }, 'company-state-extractor: SKIPPED — no knowledge_extraction model configured');
    return { ...nothing(), skipped: 'no_model' };
  }
  if (!withinBudget(workspaceId)) {
    log.info({ workspaceId }, 'company-state-extractor: SKIPPED — over monthly budget');
    return { ...nothing(), skipped: 'over_budget' };
  }
  const { text, usage } = await callLLMForTextAndUsage(
    model,
    buildCompanyExtractionPrompt(contract, mode),
    content,
    { workspaceId, usageType: 'knowledge_extraction', maxTokens: MAX_ANSWER_TOKENS },
  );
  // Carries the token counts into every outcome below, so an unreadable answer still reports what
  // it cost.
  const empty = { ...nothing(), inputTokens: usage.inputTokens, outputTokens: usage.outputTokens };
  // Taking the outermost braces gets past code fences or prose around the JSON.
  const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')];
  // Without braces, a text under 400 characters counts as holding no facts, and that result is
  // cached. A longer one is an error and will be tried again.
  if (start === -1 || end < start)
    return content.length < SHORT_INPUT_CHARS ? empty : { ...empty, error: true };
  try {
    return { ...empty, ...validate(JSON.parse(text.slice(start, end + 1)), contract) };
  } catch {
    log.warn({ workspaceId, answer: text.slice(0, 200) }, 'company-state-extractor: JSON parse failed');
    return { ...empty, error: true };
  }
}

function validate(answer: unknown, contract: ContextContract): Findings {
  const items: unknown[] = isRecord(answer) && Array.isArray(answer.facts) ? answer.facts : [];
  // Separate allowances, so catch-all facts cannot crowd out category facts. They are used up in
  // the order of the answer, and an invalid item takes no room.
  const room = { other: MAX_OTHER_FACTS_PER_SOURCE, category: MAX_FACTS_PER_DOC };
  const facts: ExtractedFact[] = [];
  for (const item of items.filter(isRecord)) {
    const kind = item.category === OTHER_CATEGORY ? 'other' : 'category';
    const fact = kind === 'other' ? otherFact(item) : categoryFact(item, contract);
    if (!fact || room[kind] === 0) continue;
    room[kind]--;
    facts.push(fact);
  }
  // Counted against the raw items, including those that are not objects: nine valid category facts
  // and one bare string give 8 facts and 2 dropped.
  return { facts, dropped: items.length - facts.length };
}

const trimmed = (value: unknown, limit = MAX_TEXT_CHARS): string | undefined =>
  (typeof value === 'string' && value.trim().slice(0, limit)) || undefined;

function otherFact(item: Record<string, unknown>): ExtractedFact | undefined {
  const label = trimmed(item.label, MAX_FACT_LABEL_CHARS);
  const value = trimmed(item.value);
  if (!label || !value || label.length < MIN_NAME_CHARS) return undefined;
  // Facts of every kind need a name, so it is put together here: label "Founded" and value "1990"
  // give "Founded: 1990".
  return { category: OTHER_CATEGORY, label, value, name: `${label}: ${value}`, quote: trimmed(item.quote) };
}

function categoryFact(item: Record<string, unknown>, contract: ContextContract): ExtractedFact | undefined {
  const category = contract.requirements.find(({ key }) => key === item.category)?.key;
  // Read without a limit so that an overlong name is refused, not cut: 200 characters pass, 201 do
  // not. Note and quote are shortened instead.
  const name = trimmed(item.name, Infinity) ?? '';
  if (!category || name.length < MIN_NAME_CHARS || name.length > MAX_NAME_CHARS) return undefined;
  return { category, name, note: trimmed(item.note), quote: trimmed(item.quote) };
}
