/** One request for the judgments of a few candidates, paid for from the scan's budget. */
import { z } from 'zod';
import { hashJson } from '#main/lib/index.ts';
import {
  callLLMForTextAndUsage,
  computeCost,
  parseJsonLenient,
  resolveModelForTask,
  withinBudget,
} from '#main/models/index.ts';
import type { RfpScanProfile } from '#shared/rfp/index.ts';
import { settleRfpScanBudget } from '../../scans/budget.ts';
import type { AssessmentInputs } from './assessmentRows.ts';
import { roleOf, selectEvidenceSpans } from './evidenceSpans.ts';
import {
  assessmentInstructions,
  renameSpans,
  REPAIR_FEEDBACK,
  RfpJudgmentSchema,
  type RepairDetail,
  type RfpJudgment,
} from './judgment.ts';

/**
 * Applies to each piece of evidence when it is sent whole, not to the request as a sum.
 */
const MAX_EVIDENCE_CHARS = 18_000;
const ANSWER_TOKENS_EACH = 1000;
/** For a model that thinks before it answers. */
const SPARE_ANSWER_TOKENS = 2000;
const CHARS_PER_TOKEN = 3;
const TIMEOUT_MS = 120_000;

const AnswerSchema = z.object({ judgments: z.array(RfpJudgmentSchema) });

/**
 * Holds back the estimated cost before a request goes out. `fresh` tells the caller whether this
 * reservation is its own to settle.
 */
export interface ScanBudget {
  reserve(request: {
    candidateKeys: string[];
    repair: boolean;
    requestHash: string;
    estimatedCostUsd: number;
  }): {
    reservationId: string;
    fresh: boolean;
  };
}

export interface Asker {
  workspaceId: string;
  runId: string;
  signal?: AbortSignal | undefined;
  scanBudget?: ScanBudget | undefined;
}

/**
 * What a second request adds: the detail selects the feedback text, and the faulty judgment is
 * shown to the model again.
 */
interface Repair {
  detail: RepairDetail;
  judgment: RfpJudgment;
}

export class BudgetExhausted extends Error {
  override readonly name = 'BudgetExhausted';
}

/**
 * Keeps the answer with the error, so that the failure record can store what the model really
 * said. A batch that meets this error is split.
 */
export class AnswerShapeError extends Error {
  override readonly name = 'AnswerShapeError';
  readonly answer: unknown;

  constructor(message: string, answer: unknown) {
    super(message);
    this.answer = answer;
  }
}

/** All that a judgment may go by, beside the notice. What `products` holds of the research is not said again. */
export const businessOf = ({ products, searchContext, confirmedFacts = [] }: RfpScanProfile) => ({
  requestedOffering: products,
  adjacent: searchContext?.adjacent,
  confirmedFacts: confirmedFacts.map(({ type, text }) => `${type}: ${text}`),
});

/** A model copies short handles without a slip, and long digests not. */
function requestItem({ candidate, profile, evidence }: AssessmentInputs, repair?: Repair) {
  // With a format version the model gets selected spans under short handles; without one it gets
  // whole evidence and `handles` stays empty.
  const selection = profile.assessmentFormatVersion && selectEvidenceSpans(evidence, profile.products);
  const handles = new Map(selection ? selection.spans.map(({ id }, at) => [id, `s${at + 1}`]) : []);
  const urls = new Map(evidence.map(({ id, url }) => [id, url]));
  const spans = (selection ? selection.spans : []).map(({ id, role, evidenceId, text }) => ({
    id: handles.get(id),
    role,
    url: urls.get(evidenceId),
    text,
  }));
  // Evidence of 20,000 characters is sent as its first 18,000 with `truncated` set, so the model
  // can tell that text is missing.
  const whole = evidence.map((item) => ({
    ...item,
    role: roleOf(item),
    content: item.content.slice(0, MAX_EVIDENCE_CHARS),
    truncated: item.content.length > MAX_EVIDENCE_CHARS,
  }));
  // Lists the ids the model may cite as notice evidence, which leaves out evidence in any other
  // role.
  const ofNotices = (all: { id: string | undefined; role: string }[]) =>
    all.filter(({ role }) => role === 'fetched_notice').map(({ id }) => id);
  const item = {
    candidateKey: candidate.canonicalKey,
    validationFeedback: repair && REPAIR_FEEDBACK[repair.detail],
    previousJudgment: repair && renameSpans(repair.judgment, handles),
    ...(selection
      ? {
          allowedNoticeSpanIds: ofNotices(spans),
          sourceEvidenceSpans: spans,
          omittedCharacters: selection.omittedCharacterCount || undefined,
        }
      : { allowedNoticeEvidenceIds: ofNotices(whole), sourceEvidence: whole }),
  };
  // The map is turned round for the way back: the request goes from span id to "s1", the answer
  // from "s1" to span id.
  return { item, spanIds: new Map([...handles].map(([id, handle]) => [handle, id])) };
}

async function ask(
  asker: Asker,
  instructions: string,
  message: string,
  candidateKeys: string[],
  repair: boolean,
) {
  const { workspaceId, runId, signal, scanBudget } = asker;
  // Thrown before anything is reserved, so there is nothing to settle.
  if (!withinBudget(workspaceId)) throw new BudgetExhausted('The monthly budget is used up.');
  const model = resolveModelForTask('rfp_assessment', { workspaceId });
  if (!model) throw new Error('No AI model is set up to assess opportunities.');
  // Four candidates allow 2000 + 4 × 1000 = 6000 tokens. The estimate below prices that full
  // allowance, not the likely length of the answer.
  const maxTokens = SPARE_ANSWER_TOKENS + ANSWER_TOKENS_EACH * candidateKeys.length;
  const inputTokens = Math.ceil((instructions.length + message.length) / CHARS_PER_TOKEN);
  const estimatedCostUsd = computeCost(model, inputTokens, maxTokens);
  // Reserving comes before the call and outside the try: if it throws, no request is sent and no
  // settlement is attempted.
  const reserved = scanBudget?.reserve({
    candidateKeys,
    repair,
    requestHash: hashJson(message),
    estimatedCostUsd,
  });
  // Stays undefined when the call throws. The reservation is then settled as unknown and not as
  // free, since the provider may have charged for it.
  let costMicros: number | undefined;
  try {
    const { text, usage } = await callLLMForTextAndUsage(model, instructions, message, {
      workspaceId,
      runId,
      usageType: 'rfp_assessment',
      maxTokens,
      timeoutMs: TIMEOUT_MS,
      ...(signal && { signal }),
    });
    const { cacheCreationInputTokens: written, cacheReadInputTokens: read } = usage;
    // Cost in millionths of a dollar, rounded up: $0.0123451 becomes 12,346.
    costMicros = Math.ceil(computeCost(model, usage.inputTokens, usage.outputTokens, written, read) * 1e6);
    return text;
  } finally {
    // Runs on success and failure alike. A reservation that is not fresh is left alone, so that it
    // is not settled from here a second time.
    if (reserved?.fresh) {
      settleRfpScanBudget({
        workspaceId,
        reservationId: reserved.reservationId,
        ...(costMicros === undefined ? { status: 'unknown' } : { status: 'settled', costMicros, calls: 1 }),
      });
    }
  }
}

/** One judgment for each candidate, in their order, with span ids in place of handles. */
export async function askForJudgments(
  asker: Asker,
  batch: readonly AssessmentInputs[],
  repair?: Repair,
): Promise<RfpJudgment[]> {
  // The profile and scan time of the first item stand for the whole batch, so all items must come
  // from the same run.
  const [first] = batch;
  if (!first) return [];
  const requests = batch.map((inputs) => requestItem(inputs, repair));
  const items = requests.map(({ item }) => item);
  const instructions = assessmentInstructions(Boolean(first.profile.assessmentFormatVersion));
  const keys = items.map(({ candidateKey }) => candidateKey);
  const text = await ask(
    asker,
    instructions,
    JSON.stringify({
      business: businessOf(first.profile),
      scanTime: new Date(first.now).toISOString(),
      assessmentItems: items,
    }),
    keys,
    Boolean(repair),
  );

  // If no JSON can be read, the raw text goes to the schema, fails there, and is kept in the error
  // as the answer.
  const answer = parseJsonLenient(text).value ?? text;
  const { data, error } = AnswerSchema.safeParse(answer);
  if (!data) throw new AnswerShapeError(`LLM output did not match schema: ${z.prettifyError(error)}`, answer);
  // Every key must be found and the counts must match. For candidates a and b, the answer "a, a"
  // fails because b is missing, and "a, b, b" fails on the count. Going through the requests
  // restores their order, whatever order the model used.
  return requests.map(({ item, spanIds }) => {
    const judgment = data.judgments.find(({ candidateKey }) => candidateKey === item.candidateKey);
    if (judgment && data.judgments.length === keys.length) return renameSpans(judgment, spanIds);
    throw new AnswerShapeError('Assessment returned missing, duplicate or foreign candidate IDs', answer);
  });
}
