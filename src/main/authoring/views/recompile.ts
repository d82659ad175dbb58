/*
 * Compiles a session's stored semantic plan again, either because the owner asks for it or because
 * a compile question was answered. The first path checks that the session has all a compile needs
 * and turns a failed compile into an error. The second stores the answer first, compiles after
 * that, and then compares the questions before and after to tell whether the answer took effect.
 * There a failing compile is reported in the result and not thrown.
 */
import { getDb, timestamp } from '#main/db/index.ts';
import { refusal, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import { SemanticCompileResultSchema, type FieldMapping } from '#shared/schemas/semanticCompileResult.ts';
import { withAnswer } from '../pipeline/compileQuestions.ts';
import { recompileStoredPlan, runSemanticCompileAndMaterialize } from '../pipeline/semanticCompile.ts';
import { setSemanticCompileResult } from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';
import { assertOpen, listPhysicalSteps } from '../steps/stepRows.ts';

const log = createLogger('authoring-router');

type Answer = Pick<FieldMapping, 'toolName' | 'field' | 'value'>;

/** The owner asks for it, so it does not wait for a paced draft's confirmation. */
export function recompileSemantic(sessionId: string) {
  const { workspaceId, authoringMode, semanticPlan: plan, requirements } = getById(sessionId);
  if (authoringMode !== 'semantic_ir') {
    throw refusal('recompileSemantic is only available for semantic_ir authoring sessions');
  }
  if (!plan) throw refusal('No semantic plan on this session — run the planner to propose a plan first');
  if (!requirements) throw refusal('No requirements on this session — cannot recompile');
  const { status, questions, compileError } = runSemanticCompileAndMaterialize({
    sessionId,
    workspaceId,
    plan,
    requirements: compilerRequirementsOf(requirements),
    ignorePacing: true,
  });
  // Only a failure throws. A compile that stops for more input is a normal result, and its
  // question count tells the caller how much is open.
  if (status === 'failed')
    throw new ServiceError('BAD_REQUEST', compileError ?? 'The plan could not be compiled.');
  return { status, questionCount: questions.length };
}

/**
 * Matches by tool and field, not by question id, so it also finds the questions of other steps
 * that ask for the same value.
 */
const questionIdsForField = ({ semanticCompileResult }: AuthoringSession, { toolName, field }: Answer) =>
  (semanticCompileResult?.questions ?? [])
    .filter(({ target }) => target?.toolName === toolName && target.field === field)
    .map(({ id }) => id);

/**
 * Compares canonical JSON, so that lists and objects match by content. A step counts if it holds
 * the value now, even if it held it before this answer.
 */
const computeAffectedSteps = (sessionId: string, { toolName, field, value }: Answer): string[] =>
  listPhysicalSteps(sessionId)
    .filter(
      (step) => step.toolName === toolName && stableJson(step.staticInputs?.[field]) === stableJson(value),
    )
    .map(({ id }) => id);

/** The answer is kept for every later compile, also when this one fails. */
export function answerCompileQuestion(
  sessionId: string,
  { questionId, ...answer }: Answer & { questionId: string },
) {
  // Stands before the write, so that a session refused here keeps its mappings as they were.
  assertOpen(getDb(), sessionId);
  // Read before the compile, because the check at the end needs to know whether the field had
  // questions at all.
  const before = getById(sessionId);
  // A session that has not been compiled yet gets a minimal result to hold the mapping.
  const result = before.semanticCompileResult ?? SemanticCompileResultSchema.parse({ status: 'needs_input' });
  // An unknown question id is no error: the mapping is then stored without a step.
  const stepId = result.questions.find(({ id }) => id === questionId)?.target?.operationId;
  const { toolName, field, value } = answer;
  const mapping = { toolName, field, value, answeredAt: timestamp(), ...(stepId && { stepId }) };
  const fieldMappings = withAnswer(result.fieldMappings, mapping);
  // Must come before the compile, which is handed only the session id and so has no other way to
  // learn of the answer.
  setSemanticCompileResult(sessionId, { ...result, fieldMappings });

  const stored = { ok: true as const, totalMappings: fieldMappings.length };
  try {
    recompileStoredPlan(sessionId);
  } catch (err) {
    log.warn({ err, sessionId }, 'the answer is stored, but the plan could not be compiled with it');
    return { ...stored, applied: false, remainingQuestionsForField: [], willAffectSteps: [] };
  }
  const remainingQuestionsForField = questionIdsForField(getById(sessionId), answer);
  const willAffectSteps = computeAffectedSteps(sessionId, answer);
  // Two questions before and none after means settled. None before and none after proves nothing,
  // so then the answer counts as applied only if some step holds the value.
  const isSettled = questionIdsForField(before, answer).length > 0 && remainingQuestionsForField.length === 0;
  return {
    ...stored,
    applied: isSettled || willAffectSteps.length > 0,
    remainingQuestionsForField,
    willAffectSteps,
  };
}
