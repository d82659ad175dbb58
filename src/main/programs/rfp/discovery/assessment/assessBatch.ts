/** A batch is asked once, split when its answer is malformed, and each faulty judgment gets one repair. */
import { createLogger } from '#main/log/index.ts';
import type { RfpAssessmentPage, RfpRetrievalAttempt } from '#shared/rfp/index.ts';
import { RfpScanBudgetExceededError } from '../../scans/budget.ts';
import { AnswerShapeError, askForJudgments, BudgetExhausted, type Asker } from './askModel.ts';
import type { AssessmentInputs, AssessmentRow } from './assessmentRows.ts';
import {
  REPAIR_FEEDBACK,
  RfpAssessmentValidationError,
  type RepairDetail,
  type RfpJudgment,
} from './judgment.ts';
import { knownJudgment } from './knownJudgment.ts';
import { recordRfpAssessmentFailure, saveRfpAssessment } from './saveAssessment.ts';

const log = createLogger('rfp-assessment');

export type PageRecord = RfpAssessmentPage['records'][number];
type Item = AssessmentInputs & { retrievalAttempts: RfpRetrievalAttempt[] };

export const pageRecord = (key: string, { result }: AssessmentRow): PageRecord => ({
  key,
  status: result.status,
  score: result.score,
  partialErrors: result.partialErrors ?? [],
});

const subjectOf = ({ workspaceId, runId }: Asker, { candidate, retrievalAttempts }: Item) => ({
  workspaceId,
  runId,
  candidateKey: candidate.canonicalKey,
  retrievalAttempts,
});

/**
 * The abort check comes first so that a stopped run stores no further judgment. A validation error
 * is left to the callers, which each treat it differently.
 */
function save(asker: Asker, item: Item, judgment: RfpJudgment): PageRecord {
  asker.signal?.throwIfAborted();
  const { canonicalKey, revision: sourceRevision, profileHash } = item.candidate;
  const row = saveRfpAssessment({ ...subjectOf(asker, item), sourceRevision, profileHash, judgment });
  return pageRecord(canonicalKey, row);
}

/** Nothing where a model has to be asked. */
export function keepJudgment(asker: Asker, item: Item): PageRecord | undefined {
  const judgment = knownJudgment(item);
  try {
    return judgment && save(asker, item, judgment);
  } catch (error) {
    // A known judgment that fails validation counts as unknown, and the candidate goes to the
    // model. Other errors are not about the judgment and go on up.
    if (error instanceof RfpAssessmentValidationError) return undefined;
    throw error;
  }
}

/**
 * Stores the failure and returns an unprocessed record, so one candidate does not stop the others.
 * An abort is thrown instead, which keeps a cancelled run from being recorded as failed judgments.
 */
function fail(asker: Asker, item: Item, error: unknown, judgment?: RfpJudgment): PageRecord {
  asker.signal?.throwIfAborted();
  const key = item.candidate.canonicalKey;
  const isOverBudget = error instanceof BudgetExhausted || error instanceof RfpScanBudgetExceededError;
  const { detail, failureKind }: Partial<RfpAssessmentValidationError> =
    error instanceof RfpAssessmentValidationError ? error : {};
  // An exhausted budget is an expected end, so it is recorded under its own code without a
  // warning.
  if (!isOverBudget) log.warn({ err: error, runId: asker.runId, key }, 'A candidate could not be assessed');
  recordRfpAssessmentFailure({
    ...subjectOf(asker, item),
    code: isOverBudget ? 'budget_exhausted' : 'judgment_failed',
    detail,
    failureKind,
    answer: error instanceof AnswerShapeError ? error.answer : judgment,
  });
  const reason = detail ? REPAIR_FEEDBACK[detail] : 'Assessment could not be completed; inspect the run.';
  return { key, status: 'unprocessed', score: null, reason };
}

/**
 * The outcome of the first answer, already stored as an assessment or a failure. `detail` is set
 * only where a repair can be asked for.
 */
interface FirstTry {
  item: Item;
  judgment: RfpJudgment;
  record: PageRecord;
  detail: RepairDetail | undefined;
}

function firstTry(asker: Asker, item: Item, judgment: RfpJudgment): FirstTry {
  try {
    const record = save(asker, item, judgment);
    // A judgment can be saved and still carry partial errors. The first of them selects the
    // feedback for the repair, even though the record already stands.
    const [error] = record.partialErrors ?? [];
    const detail = error === 'invalid_eligibility_evidence' ? 'invalid_citation' : 'invalid_notice_evidence';
    return { item, judgment, record, detail: error ? detail : undefined };
  } catch (error) {
    const detail = error instanceof RfpAssessmentValidationError ? error.detail : undefined;
    return { item, judgment, record: fail(asker, item, error, judgment), detail };
  }
}

async function repair(asker: Asker, { item, judgment, record, detail }: FirstTry): Promise<PageRecord> {
  if (!detail) return record;
  // Holds the judgment to record if the repair fails: the first one when the request itself
  // throws, the new one when it arrives but cannot be saved.
  let latest = judgment;
  try {
    [latest = judgment] = await askForJudgments(asker, [item], { detail, judgment });
    return save(asker, item, latest);
  } catch (error) {
    asker.signal?.throwIfAborted();
    // A first judgment that was saved with partial errors outlives a failed repair. Only a
    // candidate that had no saved result gets a new failure.
    return record.status === 'unprocessed' ? fail(asker, item, error, latest) : record;
  }
}

/**
 * A malformed answer for four candidates leads to four requests of one each. A single candidate is
 * not split again, so the recursion goes one level deep.
 */
export async function assessBatch(asker: Asker, batch: readonly Item[]): Promise<PageRecord[]> {
  let judgments: RfpJudgment[];
  try {
    judgments = await askForJudgments(asker, batch);
  } catch (error) {
    // Only a malformed answer is worth splitting. Other errors, such as a used-up budget, fail the
    // whole batch at once without further requests.
    if (!(error instanceof AnswerShapeError) || batch.length === 1)
      return batch.map((item) => fail(asker, item, error));
    return (await Promise.all(batch.map((item) => assessBatch(asker, [item])))).flat();
  }
  // Judgments come back in batch order, so the index pairs each with its item.
  const tries = batch.flatMap((item, at) => (judgments[at] ? firstTry(asker, item, judgments[at]) : []));
  const records: PageRecord[] = [];
  // Repairs run one after another, once every first try has been stored; a stop partway through
  // keeps those results.
  for (const first of tries) records.push(await repair(asker, first));
  return records;
}
