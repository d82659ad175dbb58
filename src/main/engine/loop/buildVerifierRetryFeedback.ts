/*
 * Words the message that sends an agent back to work after failed checks, from the blocking
 * criteria it missed and a shortened copy of its answer.
 */
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';

const PRIOR_OUTPUT_SNIPPET_CHARS = 4000;

/** What the agent is told about an answer that failed the run's checks. Attempts count from 1. */
export function buildVerifierRetryFeedback(
  verdict: VerifierVerdict,
  priorContent: string,
  attempt: number,
  maxRetries: number,
): string {
  // With `maxRetries` 2, attempt 1 of 3 has 2 retries left and attempt 3 has none; the floor keeps
  // any later attempt from going below zero.
  const remaining = Math.max(0, maxRetries - attempt + 1);
  const unmet = unmetCriteria(verdict).map((criterion) => `- ${criterion}`);
  return [
    `[System notice — Acceptance criteria not met (attempt ${attempt} of ${maxRetries + 1}, ${remaining} retr${remaining === 1 ? 'y' : 'ies'} remaining)]`,
    'Your previous output did not satisfy the following blocking criteria:',
    ...(unmet.length > 0 ? unmet : ['']),
    '',
    'Previous attempt output:',
    '```',
    snippet(priorContent),
    '```',
    '',
    'Address the unmet criteria specifically. If the gap is missing data and the data source is unavailable, call `request_review` rather than retrying with synthetic content.',
  ].join('\n');
}

/**
 * An empty label falls back to the pattern.
 */
export const unmetCriteria = ({ criteria }: VerifierVerdict): string[] =>
  criteria
    .filter(({ blocking, matched }) => blocking && !matched)
    .map(({ label, pattern }) => label || pattern);

/**
 * Exactly 4000 characters pass whole; 4001 are cut, and the notice comes on top of the limit.
 */
const snippet = (content: string): string =>
  content.length > PRIOR_OUTPUT_SNIPPET_CHARS
    ? `${content.slice(0, PRIOR_OUTPUT_SNIPPET_CHARS)}\n[... truncated, ${content.length} chars total ...]`
    : content;
