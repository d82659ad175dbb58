/*
 * Shapes stored compile and rehearsal results into small records of a fixed form.
 * shapeCompileReport merges the semantic result with the diagnostics, and falls back on
 * emptyReport when there is neither; shapeRehearsalResult does the like for a rehearsal. These
 * functions work only on their arguments, so the caller decides how fresh the data is.
 */
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { AuthoringCompileDiagnostics } from '#shared/schemas/compileDiagnostics.ts';
import type { SemanticCompileResult } from '#shared/schemas/semanticCompileResult.ts';

/**
 * The two limits shorten the lists but not the counts: 40 errors give an errorCount of 40 and 25
 * entries.
 */
const MAX_REPORTED_ERRORS = 25;
const MAX_REPORTED_QUESTIONS = 10;

const asErrorEntry = ({ errorId, code, message, stepId, severity }: CompilationError) => ({
  errorId,
  code,
  message,
  stepId,
  severity,
});

const dedupKey = ({ errorId }: CompilationError): string => errorId;

export interface CompileReport {
  ok: boolean;
  /**
   * The last two values come from no compile: they say that there was nothing to report on or
   * nothing to compile.
   */
  status: SemanticCompileResult['status'] | 'no_report' | 'no_steps';
  errorCount: number;
  questionCount: number;
  decisionCount: number;
  advisoryCount: number;
  errors: ReturnType<typeof asErrorEntry>[];
  questions: { id?: string; field?: string; prompt: string }[];
  source: 'semantic' | 'diagnostics' | 'merged' | 'none';
  note?: string;
  lastComputedAt?: string;
}

/**
 * Starts as not ok with source "none"; a caller that means otherwise spreads the report and
 * overrides those fields.
 */
export const emptyReport = (status: CompileReport['status'], note?: string): CompileReport => ({
  ok: false,
  status,
  errorCount: 0,
  questionCount: 0,
  decisionCount: 0,
  advisoryCount: 0,
  errors: [],
  questions: [],
  source: 'none',
  ...(note && { note }),
});

/** Both compiles of a session in one short record. Of an error that both know, the diagnostics' copy counts. */
export function shapeCompileReport({
  semantic,
  diagnostics,
}: {
  semantic?: SemanticCompileResult | undefined;
  diagnostics?: AuthoringCompileDiagnostics | undefined;
}): CompileReport {
  if (!semantic && !diagnostics) {
    return emptyReport(
      'no_report',
      'No compile has run yet for this session. Call compile_plan to trigger one.',
    );
  }
  const found = [...(semantic?.errors ?? []), ...(diagnostics?.compilationErrors ?? [])];
  // A map keeps the place of the first insertion and the value of the last. Errors a and b from
  // the semantic result with b and c from the diagnostics give a, b, c, where b holds the
  // diagnostics' text in its old place.
  const errors = [...new Map(found.map((error) => [dedupKey(error), asErrorEntry(error)])).values()];
  const { questions = [], decisions = [], lintFindings = [], criticFindings = [] } = semantic ?? {};
  // Diagnostics carry no status that is used here, so without a semantic result one is inferred
  // from whether any errors remain.
  const status = semantic?.status ?? (errors.length > 0 ? 'blocked' : 'compiled');
  // A semantic status of "compiled" is not enough for ok: a single error from the diagnostics
  // makes it false while the status stays as it is.
  return {
    ok: status === 'compiled' && errors.length === 0,
    status,
    errorCount: errors.length,
    questionCount: questions.length,
    decisionCount: decisions.length,
    advisoryCount: lintFindings.length + criticFindings.length + (diagnostics?.advisories.length ?? 0),
    errors: errors.slice(0, MAX_REPORTED_ERRORS),
    questions: questions.slice(0, MAX_REPORTED_QUESTIONS).map(({ id, target, prompt }) => ({
      ...(id && { id }),
      ...(target?.field && { field: target.field }),
      prompt: prompt || 'unknown compile question',
    })),
    source: semantic ? (diagnostics ? 'merged' : 'semantic') : 'diagnostics',
    ...(diagnostics?.lastComputedAt && { lastComputedAt: diagnostics.lastComputedAt }),
  };
}

export function shapeRehearsalResult(rehearsal: {
  status: AuthoringSession['chainRehearsalStatus'];
  summary: AuthoringSession['chainRehearsalSummary'];
  runId: string | undefined;
  revision: number | undefined;
  completedAt: string | undefined;
}) {
  const { summary, ...fields } = rehearsal;
  // The summary wins over the loose fields, and its entries are picked by name, so a field added
  // to the summary's schema does not reach the planner until it is listed here.
  if (summary) {
    const { status, runId, revision, stale, completedAt, failureMessage, failureStepId } = summary;
    const partialMocks = summary.partialMocks.map(({ stepId, toolName, reason }) => ({
      stepId,
      toolName,
      reason,
    }));
    return { status, runId, revision, stale, completedAt, failureMessage, failureStepId, partialMocks };
  }
  // Without a summary, a known status, such as that of a rehearsal still running, is passed on
  // with the loose fields. Only a missing status becomes "no_run".
  return fields.status
    ? { ...fields, partialMocks: [] }
    : { status: 'no_run', partialMocks: [], note: 'No chain rehearsal has run yet for this session.' };
}
