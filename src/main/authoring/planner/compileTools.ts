/*
 * Defines the planner's tools for compiling the stored plan, answering a compile question and
 * reading how the last compile or rehearsal ended. Those that work on the plan get it through
 * onStoredPlan and reply through reportCompile; the others find the session with sessionIdOf and
 * shape what is stored into a report. State passes between calls through the session row, so each
 * write has to come before the compile or read that depends on it.
 */
import { z } from 'zod';
import { getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { defineTool, wantedText, type ToolDefinition } from '#main/tools/index.ts';
import { withAnswer } from '../pipeline/compileQuestions.ts';
import { startCritique } from '../pipeline/critique.ts';
import { recompileStoredPlan, runSemanticCompileAndMaterialize } from '../pipeline/semanticCompile.ts';
import { setSemanticCompileResult } from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';
import { assertOpen, listPhysicalSteps } from '../steps/stepRows.ts';
import {
  emptyReport,
  shapeCompileReport,
  shapeRehearsalResult,
  type CompileReport,
} from './compileReport.ts';
import { onStoredPlan } from './patchPlan.ts';
import {
  endsOnceReady,
  FOR_THE_PLANNER,
  refusal,
  reportCompile,
  sessionIdOf,
  WRITES_THE_DRAFT,
} from './toolAnswers.ts';

const log = createLogger('planner-tools');

const NO_INPUT = z.object({});

/**
 * The satisfies clause checks the names and values against ToolDefinition, while as const keeps
 * the literal types for the spreads below.
 */
const READS_THE_DRAFT = {
  sideEffects: 'internal_read',
  permissionCategory: 'read_artifacts',
  reliability: 'idempotent_read',
  complianceLevel: 'complete',
  userOnlyInputs: [],
} as const satisfies Partial<ToolDefinition>;

const compileSemanticPlanTool = defineTool({
  name: 'compile_semantic_plan',
  description:
    'Compile the stored plan: once the owner has confirmed the draft, and again after they have connected something. The tools that change the plan compile by themselves.',
  input: NO_INPUT,
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  preserveFullResult: true,
  endsTurn: endsOnceReady,
  run: onStoredPlan((context) => {
    const outcome = runSemanticCompileAndMaterialize(context);
    // A compile that was held back or failed starts no critique; any other outcome does, including
    // one with open questions. Its result is not used here, so the answer below does not wait for
    // findings.
    if (!outcome.pacedBlocked && outcome.status !== 'failed') startCritique(context.sessionId, context);
    return reportCompile(context.sessionId, `Kept "${context.plan.title}"`, outcome);
  }),
});

const answerCompileQuestion = defineTool({
  name: 'answer_compile_question',
  description:
    "Give the compiler the value that one of its open questions asks for: the owner's own, never one that you made up. A question without target.field is answered by changing the plan instead.",
  input: z.object({
    questionId: wantedText.describe('The id of the question in openQuestions.'),
    value: z.unknown().describe('In the form that the field takes: a text, a number, a list.'),
  }),
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  run: onStoredPlan((context, { questionId, value }) => {
    const { sessionId } = context;
    // Comes before the lookup and the write, so a throw here leaves the stored result as it was.
    assertOpen(getDb(), sessionId);
    const result = getById(sessionId).semanticCompileResult;
    const question = result?.questions.find(({ id }) => id === questionId);
    if (!result || !question) {
      // The fallback covers both a missing result and an empty list of questions, since joining no
      // ids gives an empty text.
      const open = result?.questions.map(({ id }) => id).join(', ') || 'none';
      return refusal(`No open question has the id "${questionId}". Open questions: ${open}.`);
    }
    const { toolName, field, operationId: stepId } = question.target ?? {};
    // An answer is filed under its tool and field. A question that lacks either has no place for a
    // value, so the planner is sent to change the plan instead.
    if (!toolName || !field) {
      return refusal(
        'No value answers this question. Change the operation with revise_semantic_operation, or the requirements with propose_semantic_plan. If a connection is missing, ask the owner to connect it, then call compile_semantic_plan.',
      );
    }
    // Only null, undefined and blank text are refused; 0, false and an empty list are values that
    // an owner may mean.
    if (value == null || (typeof value === 'string' && !value.trim())) return refusal('value is required.');
    const answer = { toolName, field, value, stepId, answeredAt: timestamp() };
    // The answer has to be stored before the compile below, because context does not carry it. The
    // spread keeps the rest of the last result, and only fieldMappings is replaced.
    setSemanticCompileResult(sessionId, {
      ...result,
      fieldMappings: withAnswer(result.fieldMappings, answer),
    });
    return reportCompile(sessionId, `Answered "${field}"`, runSemanticCompileAndMaterialize(context));
  }),
});

/**
 * Reads the session anew on every call, so after a recompile it reports what that compile has
 * stored.
 */
function storedReport(sessionId: string): CompileReport {
  const { semanticCompileResult: semantic, compileDiagnostics: diagnostics } = getById(sessionId);
  return shapeCompileReport({ semantic, diagnostics });
}

const getLatestCompileReport = defineTool({
  name: 'get_latest_compile_report',
  description: 'The errors and questions of the last compile, WITHOUT triggering a new compile.',
  input: NO_INPUT,
  ...FOR_THE_PLANNER,
  ...READS_THE_DRAFT,
  mockResponse: { ...emptyReport('compiled'), ok: true, decisionCount: 4, source: 'semantic' },
  // Without a session it returns a report in the usual form instead of a refusal, so the caller
  // can read the same fields in both cases.
  async run(_input, context) {
    const sessionId = sessionIdOf(context);
    if (sessionId) return storedReport(sessionId);
    return emptyReport('no_report', 'get_latest_compile_report requires an active authoring session');
  },
});

const compilePlan = defineTool({
  name: 'compile_plan',
  description:
    'Check the steps as they stand, and return the compile report. Use it to verify that a repair has cleared its errors. It makes no steps of a draft: compile_semantic_plan does.',
  input: NO_INPUT,
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  async run(_input, context) {
    const sessionId = sessionIdOf(context);
    if (!sessionId) return emptyReport('no_report', 'compile_plan requires an active authoring session');
    // With no steps the answer is ok with status "no_steps": nothing is wrong, but nothing was
    // checked either. A reader of the report must therefore not take ok alone as proof of a
    // compile.
    if (listPhysicalSteps(sessionId).length === 0) {
      const note = 'No steps to compile yet. Propose at least one step before calling compile_plan.';
      return { ...emptyReport('no_steps', note), ok: true };
    }
    // A failed compile does not fail the tool. The return value is not used in either case,
    // because the report below is built from the stored session.
    try {
      recompileStoredPlan(sessionId);
    } catch (err) {
      log.warn({ err, sessionId }, 'the compile failed; reporting what was stored before');
    }
    return storedReport(sessionId);
  },
});

const getRehearsalResult = defineTool({
  name: 'get_rehearsal_result',
  description:
    'How the last rehearsal of the whole workflow ended: the step that failed, and what was only simulated.',
  input: NO_INPUT,
  ...FOR_THE_PLANNER,
  ...READS_THE_DRAFT,
  async run(_input, context) {
    const sessionId = sessionIdOf(context);
    if (!sessionId) return refusal('get_rehearsal_result requires an active authoring session');
    const session = getById(sessionId);
    const summary = session.chainRehearsalSummary;
    // The stored flag can only be raised here, not lowered: a summary of revision 5 in a session
    // at revision 6 is stale even if its flag says false. A missing summary passes through as it
    // is, and shapeRehearsalResult then uses the loose fields. The copy leaves the session object
    // unchanged.
    return shapeRehearsalResult({
      status: session.chainRehearsalStatus,
      summary: summary && { ...summary, stale: summary.stale || summary.revision !== session.revision },
      runId: session.chainRehearsalRunId,
      revision: session.chainRehearsalRevision,
      completedAt: session.chainRehearsalCompletedAt,
    });
  },
});

export const compileTools = [
  compileSemanticPlanTool,
  answerCompileQuestion,
  compilePlan,
  getLatestCompileReport,
  getRehearsalResult,
];
