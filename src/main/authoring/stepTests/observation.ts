/*
 * Describes the records that a step's tool returned and compares their fields with those the plan
 * had named. captureStepObservation derives the evidence and stores it with the step.
 * recordStepPredictionMetric takes such evidence together with predicted names, in the form
 * resolvePredictedRecordFields returns, and adds a row to the metrics table, which
 * predictionMetricService also lists and sums up. These three functions log what goes wrong and
 * return null or nothing, so their callers need no error handling for it.
 */
import { desc, eq, sql, type SQL } from 'drizzle-orm';
import { looksSensitive, redactSecretsDeep } from '#main/connections/index.ts';
import { compilePredictionMetrics as metrics, getDb } from '#main/db/index.ts';
import { getAuthoringFlag, sha256 } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ObservationEvidence, ObservedField } from '#shared/schemas/observationEvidence.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { sideEffectOf } from './dispatchStepTool.ts';
import type { Args } from './inputs.ts';
import { firstList, isTruncated, RECORD_ARRAY_FIELD_CANDIDATES as COLLECTION_KEYS } from './outputs.ts';

// What a step really produced, and how well the plan had foreseen it. Neither ever fails a test.

const log = createLogger('step-observation');

const SAMPLE_ROW_CAP = 3;
const SAMPLE_STRING_CAP = 200;
const SUMMARIZED_FIELDS = 12;

/**
 * A record without a known list counts as one record itself, while an empty list under a known key
 * means no records. Members that are not records are dropped, and a plain text gives none.
 */
const extractObservedRecords = (output: unknown): Args[] => {
  const list = isRecord(output) ? (firstList(output, COLLECTION_KEYS) ?? [output]) : output;
  return Array.isArray(list) ? list.filter(isRecord) : [];
};

function kindOf(value: unknown): ObservedField['kind'] {
  // Null and lists come first because typeof calls both of them 'object'.
  if (value === null || value === undefined) return 'null';
  if (Array.isArray(value)) return 'array';
  const type = typeof value;
  return type === 'string' || type === 'number' || type === 'boolean' || type === 'object' ? type : 'unknown';
}

function deriveObservedFields(records: readonly Args[]): ObservedField[] {
  // Each record adds one entry per field it has, so the size of a group is the number of records
  // with that field. A field holding null counts as present.
  const byName = Map.groupBy(
    records.flatMap((record) => Object.entries(record)),
    ([name]) => name,
  );
  return [...byName]
    .map(([name, entries]): ObservedField => {
      const kinds = new Set(entries.map(([, value]) => kindOf(value)));
      // Null says nothing about a field's type, so numbers mixed with nulls stay 'number'. If
      // nothing but nulls was seen, the set is empty and the default 'null' applies.
      kinds.delete('null');
      // A second kind makes the field 'unknown': 1 in one record and 'a' in another name no single
      // type.
      const [kind = 'null', other] = kinds;
      // For { id: 1, note: 'a' } and { id: 2 }, `id` is 'always' there and `note` is 'partial'.
      const presence = entries.length === records.length ? 'always' : 'partial';
      return { name, kind: other ? 'unknown' : kind, presence };
    })
    .toSorted((a, b) => a.name.localeCompare(b.name));
}

function buildSample(records: readonly Args[]): Args[] {
  const reduce = (name: string, value: unknown) => {
    if (value === null || typeof value === 'number' || typeof value === 'boolean') return value;
    // Nested values are not copied into the sample; a list appears as '[array]' and a record as
    // '[object]'.
    if (typeof value !== 'string') return `[${kindOf(value)}]`;
    // Before the cut, which could leave half of a secret.
    const text = looksSensitive(name) ? '[REDACTED]' : redactSecretsDeep(value);
    // The cut counts UTF-16 units and may split a surrogate pair; toWellFormed replaces the stray
    // half. A shortened text has 201 units, the ellipsis included.
    return text.length > SAMPLE_STRING_CAP ? `${text.slice(0, SAMPLE_STRING_CAP).toWellFormed()}…` : text;
  };
  return records
    .slice(0, SAMPLE_ROW_CAP)
    .map((record) => Object.fromEntries(Object.entries(record).map(([name, v]) => [name, reduce(name, v)])));
}

export function deriveObservationEvidence({
  output,
  ...source
}: { output: unknown } & Pick<ObservationEvidence, 'runId' | 'observedAt' | 'tool'>): ObservationEvidence {
  const records = extractObservedRecords(output);
  const fields = deriveObservedFields(records);
  // The fields are sorted by name, so their order in the records does not alter the fingerprint.
  // Names, kinds and presence go into it, values and the number of records do not.
  const schemaFingerprint = sha256(JSON.stringify(fields)).slice(0, 16);
  const shape = { ...source, schemaFingerprint, recordCount: records.length, fields };
  // Without records there are no fields either, so all empty observations share one fingerprint
  // and carry no sample.
  if (records.length === 0) return { ...shape, confidence: 'empty' };
  const confidence = fields.some(({ presence }) => presence === 'partial') ? 'partial' : 'confident';
  return { ...shape, confidence, sample: buildSample(records) };
}

export function summarizeObservation(evidence: ObservationEvidence | null | undefined): string | null {
  if (!evidence?.recordCount) return null;
  const names = evidence.fields.slice(0, SUMMARIZED_FIELDS).map(({ name }) => name);
  // The ellipsis takes a thirteenth place, after the twelve names that are kept.
  if (evidence.fields.length > SUMMARIZED_FIELDS) names.push('…');
  return `observed ${evidence.recordCount} record(s); fields {${names.join(', ')}}`;
}

interface Observed {
  workspaceId: string;
  authoringSessionId: string;
  stepId: string;
  toolName: string | undefined;
  runId: string;
  observedAt: string;
}

const isGrounded = (workspaceId: string) => getAuthoringFlag(workspaceId, 'authoring.grounded_compile');
/**
 * Anything that sideEffectOf does not class as 'read' goes unobserved.
 */
const isSafeToObserve = (toolName: string | undefined) => sideEffectOf(toolName) === 'read';

export function captureStepObservation(seen: Observed & { output: unknown }): ObservationEvidence | null {
  const { authoringSessionId: sessionId, stepId, toolName: tool, output, runId, observedAt } = seen;
  try {
    // Leaves before the state service is called, so nothing is recorded for this test. A cut
    // output differs: it goes on and is recorded with null as its evidence.
    if (!isGrounded(seen.workspaceId) || !isSafeToObserve(tool)) return null;
    // The fields of a cut output are those of its envelope.
    const evidence = isTruncated(output)
      ? null
      : deriveObservationEvidence({ output, runId, observedAt, tool });
    stepStateService.recordObservationEvidence({ sessionId, stepId, evidence });
    if (!evidence) return null;
    const { fields, recordCount, confidence } = evidence;
    log.info(
      { stepId, fields: fields.length, recordCount, confidence },
      'captured grounded observation evidence',
    );
    return evidence;
  } catch (err) {
    log.warn({ err, stepId }, 'grounded observation capture failed (non-fatal)');
    return null;
  }
}

/** The fields that the plan stages. */
export function resolvePredictedRecordFields(sessionId: string): string[] | null {
  try {
    // The first step that stages at least one field decides, and later ones are not merged in.
    // Null stands for no prediction, also when reading failed.
    for (const { toolName, staticInputs: { fields } = {} } of stepStateService.listPhysicalSteps(sessionId)) {
      const names = toolName === 'stage_record' && isRecord(fields) ? Object.keys(fields) : [];
      if (names.length > 0) return names;
    }
  } catch (err) {
    log.warn({ err, sessionId }, 'predicted fields could not be read (non-fatal)');
  }
  return null;
}

function computePredictionAccuracy(
  predictedFields: readonly string[] | null,
  observedFields: readonly string[],
) {
  // A Set built from null is empty, so a missing prediction and one without names count the same:
  // not available and not matched, with no extra fields reported.
  const predicted = new Set(predictedFields);
  const observed = new Set(observedFields);
  const predictedAvailable = predicted.size > 0;
  // Predicted title, url and date against observed title, url and id gives one missing and one
  // extra. Extra fields alone do not spoil the match, a missing one does.
  const missingPredictedCount = predicted.difference(observed).size;
  return {
    predictedAvailable,
    predictedFieldCount: predicted.size,
    observedFieldCount: observed.size,
    missingPredictedCount,
    extraObservedCount: predictedAvailable ? observed.difference(predicted).size : 0,
    shapeMatched: predictedAvailable && missingPredictedCount === 0,
  };
}

interface Prediction {
  evidence: ObservationEvidence;
  predictedFields: readonly string[] | null;
}

export const predictionMetricService = {
  record({
    evidence,
    predictedFields,
    ...row
  }: Prediction & Omit<Observed, 'workspaceId' | 'observedAt'> & { recordedAt: string }) {
    const { schemaFingerprint: observedFingerprint, recordCount, confidence, fields } = evidence;
    const observed = { observedFingerprint, recordCount, confidence, observedProducing: recordCount > 0 };
    const accuracy = computePredictionAccuracy(
      predictedFields,
      fields.map(({ name }) => name),
    );
    getDb()
      .insert(metrics)
      .values({ id: generateId(), ...row, ...observed, ...accuracy })
      .run();
    return accuracy;
  },

  /** Of one session, or of all. */
  summarize(sessionId?: string) {
    const countWhere = (condition: SQL) => sql<number>`count(*) FILTER (WHERE ${condition})`;
    // Rows with no records are left out of the rates, since an empty output would make every
    // predicted field look missing.
    const isPredicted = sql`${metrics.predictedAvailable} AND ${metrics.observedProducing}`;
    // SQLite's total() gives 0 where no row matches, while sum() would give NULL. An undefined
    // condition in where() puts no limit on the rows.
    const sums = getDb()
      .select({
        totalSteps: sql<number>`count(*)`,
        predictedSteps: countWhere(isPredicted),
        matchedSteps: countWhere(sql`${isPredicted} AND ${metrics.shapeMatched}`),
        totalMissingPredicted: sql<number>`total(${metrics.missingPredictedCount}) FILTER (WHERE ${isPredicted})`,
        emptyObservations: countWhere(eq(metrics.confidence, 'empty')),
        partialObservations: countWhere(eq(metrics.confidence, 'partial')),
      })
      .from(metrics)
      .where(sessionId === undefined ? undefined : eq(metrics.authoringSessionId, sessionId))
      .get();
    // With no predicted steps the mean is null, which keeps "nothing to measure" apart from a rate
    // of 0. Three matches in four predicted steps give 0.75.
    const mean = (sum = 0) => (sums?.predictedSteps ? sum / sums.predictedSteps : null);
    return {
      ...sums,
      shapeMatchRate: mean(sums?.matchedSteps),
      meanMissingPredicted: mean(sums?.totalMissingPredicted),
    };
  },

  list: (sessionId: string) =>
    getDb()
      .select()
      .from(metrics)
      .where(eq(metrics.authoringSessionId, sessionId))
      .orderBy(desc(metrics.recordedAt))
      .all(),
};

/**
 * The row's recordedAt is the time of the observation, not of the insert. The workspace serves
 * just to look up the flag and is not passed on to the row.
 */
export function recordStepPredictionMetric({
  workspaceId,
  observedAt,
  ...seen
}: Observed & Prediction): void {
  try {
    if (!isGrounded(workspaceId)) return;
    const accuracy = predictionMetricService.record({ ...seen, recordedAt: observedAt });
    log.info({ stepId: seen.stepId, ...accuracy }, 'recorded prediction-accuracy metric');
  } catch (err) {
    log.warn({ err, stepId: seen.stepId }, 'prediction-metric record failed (non-fatal)');
  }
}
