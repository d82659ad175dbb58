/*
 * Judges a finished run by its success criteria and returns a status, notes for people and the
 * result of each criterion. Criteria are normalized first, then the answer is measured, and only
 * then are the patterns searched for in the answer and trace together.
 */
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { normalizeCriterion, type SuccessCriterion } from '#shared/schemas/successCriterion.ts';
import type { CriterionResult, VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { buildSearchHaystack, matchesPattern } from './haystack.ts';

/** "No" and "42" are answers. */
const MIN_CONTENT_CHARS = 2;

const NO_CRITERIA = 'No success criteria were authored — the run completed without contract verification.';

/** Looks for the run's success criteria in its final answer and its trace. */
export function verifyRunOutcome({
  content = '',
  successCriteria = [],
  traceEvents = [],
}: {
  content?: string;
  successCriteria?: readonly SuccessCriterion[];
  traceEvents?: readonly AgentEvent[];
}): VerifierVerdict {
  const answer = content.trim();
  const wanted = successCriteria.map(normalizeCriterion);
  // Comes before the length check, so an empty answer without criteria is unverified, not failed.
  if (wanted.length === 0) return { status: 'unverified', notes: [NO_CRITERIA], criteria: [] };
  if (answer.length < MIN_CONTENT_CHARS) {
    const criteria = wanted.map((criterion) => ({ ...criterion, matched: false }));
    return { status: 'failed', notes: ['Agent produced no usable output.'], criteria };
  }

  const haystack = buildSearchHaystack(answer, traceEvents);
  // Checking the patterns is what fills `haystack.timedOut`, so it must be read after this.
  const criteria = wanted.map((each) => ({ ...each, matched: matchesPattern(haystack, each.pattern) }));
  const unmet = criteria.filter(({ matched }) => !matched);
  const blocking = unmet.filter((criterion) => criterion.blocking);
  const endless = Array.from(
    haystack.timedOut,
    (pattern) => `The pattern ${pattern} took too long to check. Simplify it in the success criteria.`,
  );
  // Unmet advisory criteria get no note here, but still stand in `criteria`.
  if (blocking.length > 0) {
    const notes = blocking.map((criterion) => `Blocking criterion not met: ${nameOf(criterion)}`);
    return { status: 'failed', notes: [...notes, ...endless], criteria };
  }
  const notes = unmet.map((criterion) => `Advisory criterion not met: ${nameOf(criterion)}`);
  return { status: unmet.length > 0 ? 'with_warnings' : 'passed', notes: [...notes, ...endless], criteria };
}

/**
 * An empty label also falls back to the pattern.
 */
const nameOf = ({ label, pattern }: CriterionResult): string => label || pattern;
