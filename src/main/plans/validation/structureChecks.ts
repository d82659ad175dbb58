/*
 * Checks the bare structure of a plan: step counts, tool names, criterion patterns, dependencies
 * and the order of input sources. The checks are independent of each other and share no state, and
 * an empty list means that nothing was found. The cycle check reads the logical plan, whereas the
 * reference check reads the physical one, where the position in the list is what counts.
 */
import { criterionExpression } from '#shared/schemas/successCriterion.ts';
import { makeError } from '../compileErrors.ts';
import { indexById, isKnownTool, type Invariant } from './invariantContext.ts';

export const checkStepCount: Invariant = ({ physicalPlan, logicalPlan }) => {
  const physical = physicalPlan.steps.length;
  const logical = logicalPlan.steps.length;
  if (physical === logical) return [];
  return [
    makeError('step_count_mismatch', `PhysicalPlan has ${physical} steps; LogicalPlan has ${logical}.`),
  ];
};

export const checkToolReachability: Invariant = (context) =>
  context.physicalPlan.steps.flatMap(({ id: stepId, toolName }) => {
    // A step without a tool is no error here.
    if (!toolName || isKnownTool(toolName, context)) return [];
    const message = `Step ${stepId} uses tool "${toolName}" which is not available.`;
    return makeError('tool_unresolved', message, { stepId, toolName });
  });

/** A pattern without slashes is looked for as it stands, so it cannot be invalid. */
export const checkRegexValidity: Invariant = ({ physicalPlan }) =>
  physicalPlan.steps.flatMap(({ id: stepId, successCriteria }) =>
    successCriteria.flatMap((criterion) => {
      const pattern = typeof criterion === 'string' ? criterion : criterion.pattern;
      const expression = criterionExpression(pattern);
      try {
        // The call is made only for the exception it throws on bad syntax or flags; the expression
        // itself is dropped.
        if (expression) RegExp(expression.source, expression.flags);
        return [];
      } catch (error) {
        const reason = error instanceof Error ? error.message : String(error);
        const message = `Step ${stepId} has criterion "${pattern}" that does not compile: ${reason}`;
        return makeError('invalid_regex', message, { stepId });
      }
    }),
  );

/**
 * A topological sort that takes out steps whose dependencies are all met; what is left over lies
 * on a cycle or behind one.
 */
export const checkDagAcyclic: Invariant = ({ logicalPlan: { steps } }) => {
  const ids = new Set(steps.map(({ id }) => id));
  // The intersection drops dependencies on ids the plan does not have. Without it such a step
  // would never become ready and would pass for a cycle.
  const waiting = steps.map(({ id, dependsOn }) => ({ id, unmet: ids.intersection(new Set(dependsOn)) }));
  const ready = waiting.filter(({ unmet }) => unmet.size === 0);
  // The list grows while it is walked.
  for (const { id } of ready) {
    // `delete` is true only if the step was waiting for this id, so a step joins the list once,
    // when its last dependency goes.
    for (const step of waiting) if (step.unmet.delete(id) && step.unmet.size === 0) ready.push(step);
  }
  // With a free, b after a, and c and d after each other, `ready` ends as a and b, which leaves 4
  // - 2 = 2 unresolved.
  const unresolved = steps.length - ready.length;
  if (unresolved === 0) return [];
  return [
    makeError('dag_cycle', `LogicalPlan dependsOn graph has a cycle (${unresolved} steps unresolved).`),
  ];
};

export const checkForwardReferences: Invariant = ({ physicalPlan: { steps } }) => {
  const indexes = indexById(steps);
  return steps.flatMap(({ id: stepId, inputSources = [] }, index) =>
    inputSources.flatMap(({ fromStepId }) => {
      const fromIndex = indexes.get(fromStepId);
      // The comparison is strict, so a step that names itself as its source is reported too: at
      // index 2, only sources at 0 and 1 pass.
      if (fromIndex !== undefined && fromIndex < index) return [];
      const message =
        fromIndex === undefined
          ? `Step ${stepId} inputSource references unknown step "${fromStepId}".`
          : `Step ${stepId} inputSource "${fromStepId}" appears at index ${fromIndex} (must be < ${index}).`;
      return makeError('forward_reference', message, { stepId });
    }),
  );
};

export const checkUnsupportedActionTypes: Invariant = ({ physicalPlan }) =>
  physicalPlan.steps.flatMap(({ id: stepId, actionType }) => {
    if (actionType !== 'branch' && actionType !== 'loop') return [];
    const message = `Step ${stepId} actionType "${actionType}" is forward-compatible but not yet executable.`;
    return makeError('unsupported_action_type', message, { stepId });
  });
