/*
 * Measures whether a run has met the criteria of its plan's steps, for the ledger only. The answer
 * and the run's events become one text, in which the criteria of all steps are looked up. Each
 * result is then recorded with a signature of the plan's shape, so that the results of like plans
 * can be compared. All of this runs inside `nonFatal`, which answers 0 when something throws.
 */
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { criterionExpression, normalizeCriterion } from '#shared/schemas/successCriterion.ts';
import type { CriterionResult } from '#shared/schemas/verifierVerdict.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { recordContractEvent } from '../contractLedger.ts';
import { nonFatal } from '../nonFatal.ts';
import type { ObservedPlan, ObservedStep, PlannedRun } from '../observedPlan.ts';
import { buildSearchHaystack, matchesPattern } from './haystack.ts';

interface CriterionObservation extends CriterionResult {
  stepId: string;
  stepActionType: string | undefined;
  /** Any output satisfies it. */
  vacuous: boolean;
}

/** Expressions such as ".*", "^.+$" and "\S". */
const MATCHES_ANYTHING = /^\^?(?:\.|\\S|\[\\s\\S\])[*+]?\$?$/;

/**
 * `/.+/` has the source ".+" and is vacuous, while `/.+ok/` is not. A plain text has no source, so
 * only a blank one counts.
 */
export const isVacuous = (pattern: string): boolean =>
  pattern.trim() === '' || MATCHES_ANYTHING.test(criterionExpression(pattern)?.source ?? '');

function observeGeneratedCriteria(
  steps: readonly ObservedStep[],
  content: string,
  events: readonly AgentEvent[],
): CriterionObservation[] {
  // With a blank answer nothing is observed, even if the events alone would have met a criterion.
  const answer = content.trim();
  if (answer === '') return [];
  // One haystack serves all criteria, since it remembers the lower-cased text and the patterns
  // that ran out of time. Such a pattern counts as not matched.
  const haystack = buildSearchHaystack(answer, events);
  return steps.flatMap(({ id: stepId, actionType: stepActionType, successCriteria = [] }) =>
    successCriteria.flatMap((criterion) => {
      if (criterion === undefined) return [];
      const { pattern, label } = normalizeCriterion(criterion);
      return {
        stepId,
        stepActionType,
        pattern,
        ...(label && { label }),
        blocking: typeof criterion !== 'string' && criterion.blocking === true,
        matched: matchesPattern(haystack, pattern),
        vacuous: isVacuous(pattern),
      };
    }),
  );
}

/** The same for plans that do the same things with the same tools, through whichever connections. */
function planShapeSignature({ archetype = 'custom', steps }: ObservedPlan): string {
  // The order of the steps counts, and a step without an action or a tool still keeps its place.
  const shapes = steps.map(({ actionType = '', toolName = '' }) => `${actionType}:${bareToolName(toolName)}`);
  return `${archetype}|${shapes.join('>')}`;
}

/**
 * Records whether the criteria that the compiler gave to single steps were met, to learn what they are worth. No
 * verdict depends on them. Answers how many there were, and never fails.
 */
export function recordGeneratedCriterionObservations({
  workspaceId,
  runId,
  plan,
  content,
  events,
}: PlannedRun & { content: string; events: readonly AgentEvent[] }): number {
  return nonFatal({ warning: 'criterion observation failed (non-fatal)', fallback: 0, runId }, () => {
    // All criteria are checked before the first is recorded, so an error in matching leaves no
    // partial set behind.
    const observations = observeGeneratedCriteria(plan.steps, content, events);
    const origin = {
      planShapeSignature: planShapeSignature(plan),
      source: 'compiler_generated',
      gradedByVerifier: false,
    };
    for (const { stepId, matched, ...detail } of observations) {
      recordContractEvent({
        workspaceId,
        runId,
        stepId,
        kind: 'criterion_observed',
        mode: 'log_only',
        reasonCode: matched ? 'criterion_matched' : 'criterion_unmatched',
        detail: { ...detail, ...origin },
      });
    }
    return observations.length;
  });
}
