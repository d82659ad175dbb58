/*
 * Compares the operations of a plan with what one binder declares that it binds, and words the
 * differences for the planner. The check returns plain findings, which then go two ways: into at
 * most three questions, and into one silent decision that records the outcome. Nothing is stored
 * here, so the caller has to keep both results. All three functions need the same contract, or the
 * texts name another archetype than the one that was checked.
 */
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PlanArchetype, SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';

/** Which operations a binder binds. Any other becomes a question, so that none is dropped unasked. */
export interface FitContract {
  archetype: PlanArchetype;
  /** What its plans look like, in a few words. */
  shape: string;
  handledOps: readonly SemanticOperationType[];
  /**
   * Looked at before `handledOps`, so a type in both lists counts as a misfit.
   */
  misfitOps: readonly { op: SemanticOperationType; suggests: PlanArchetype; why: string }[];
  /**
   * One of these is enough, and an empty list asks for nothing.
   */
  requiredAnyOf: readonly SemanticOperationType[];
}

/**
 * `operationId` and `type` are absent on `missing_required`, which concerns the plan as a whole.
 */
interface FitFinding {
  kind: 'misfit_op' | 'unhandled_op' | 'dropped_approval_gate' | 'missing_required';
  operationId?: string;
  type?: SemanticOperationType;
  suggests?: PlanArchetype;
  detail: string;
}

/**
 * Gives at most one finding per operation, in plan order, then at most one for the plan. If only
 * search_records is handled and send_message is required, a plan of search_records and verify
 * gives `unhandled_op` for verify, then `missing_required`.
 */
export function checkBinderFit(
  { operations }: Pick<SemanticPlan, 'operations'>,
  { archetype, handledOps, misfitOps, requiredAnyOf }: FitContract,
): FitFinding[] {
  const findings = operations.flatMap(({ id, type }): FitFinding | [] => {
    const about = { operationId: id, type };
    const misfit = misfitOps.find(({ op }) => op === type);
    if (misfit) {
      return {
        kind: 'misfit_op',
        ...about,
        suggests: misfit.suggests,
        detail: `"${type}" (${id}) ${misfit.why}`,
      };
    }
    if (handledOps.includes(type)) return [];
    // Its own kind shows in the decision, while the question groups it with the other unbound
    // operations.
    if (type === 'ask_approval') {
      const detail = `"${id}" declares an approval gate, but the ${archetype} binder does not bind approval operations — the gate would be dropped and the gated action would run unapproved.`;
      return { kind: 'dropped_approval_gate', ...about, detail };
    }
    const detail = `"${type}" (${id}) is not bound by the ${archetype} binder — the operation would be dropped from the compiled plan without a trace.`;
    return { kind: 'unhandled_op', ...about, detail };
  });
  // Goes by type alone, so an operation that already has a finding can still meet the requirement.
  if (requiredAnyOf.length === 0 || operations.some(({ type }) => requiredAnyOf.includes(type)))
    return findings;
  const detail = `A ${archetype} plan needs at least one of: ${requiredAnyOf.join(', ')}. This plan has none.`;
  return [...findings, { kind: 'missing_required', detail }];
}

export function fitFindingsToQuestions(
  findings: readonly FitFinding[],
  { archetype, shape }: FitContract,
): CompileQuestion[] {
  const misfits = findings.filter(({ kind }) => kind === 'misfit_op');
  const unbound = findings.filter(({ kind }) => kind === 'unhandled_op' || kind === 'dropped_approval_gate');
  const missing = findings.find(({ kind }) => kind === 'missing_required');
  // The first misfit alone names the suggested archetype, though the prompt lists the types of
  // all.
  const suggested = misfits[0]?.suggests;
  const questions: CompileQuestion[] = [];
  if (suggested) {
    questions.push({
      id: 'archetype_fit',
      prompt: `This plan is compiled as "${archetype}" (${shape}) but declares ${misfits.map(({ type }) => `"${type}"`).join(', ')}, which belong to a ${suggested} shape. Should this be a ${suggested} instead, or should those operations be removed?`,
      target: { field: 'archetype' },
      audience: 'planner',
    });
  }
  if (unbound.length > 0) {
    questions.push({
      id: 'unbindable_operations',
      prompt: `The ${archetype} binder cannot bind ${unbound.map(({ type, operationId }) => `"${type}" (${operationId})`).join(', ')}. Leaving them in would drop them from the compiled plan silently. Remove them, or choose an archetype that supports them?`,
      target: { field: 'operations' },
      audience: 'planner',
    });
  }
  if (missing) {
    questions.push({
      id: 'missing_required_operation',
      prompt: `${missing.detail} What should this playbook actually do?`,
      target: { field: 'operations' },
      audience: 'planner',
    });
  }
  return questions;
}

export const fitDecision = (
  { archetype }: FitContract,
  findings: readonly FitFinding[],
): CompileDecision => ({
  kind: 'binder_fit_checked',
  detail:
    findings.length === 0
      ? `${archetype} fit check passed — every declared operation is bound by this binder.`
      : `${archetype} fit check found ${findings.length} problem(s): ${findings.map(({ kind }) => kind).join(', ')}`,
  silent: true,
  overridable: false,
});
