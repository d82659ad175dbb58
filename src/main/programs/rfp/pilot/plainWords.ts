/** Failures as the pilot's people are told of them. Those who fail with these phrases must keep them. */
type Wording = readonly [pattern: RegExp, words: string];

/**
 * Stands first in both tables, so a failure that mentions signing in gets that advice even if it
 * also matches a later pattern.
 */
const SIGNED_OUT = /signed out|sign-in (?:is )?required|sign in to (?:tavrin|continue)|not signed in/i;

/** Texts that were written for the recipient. */
const PLAIN = [/^I (?:couldn't|could not|can't) /, /^Proposal exceeds the 10 MB attachment limit\./];

/**
 * The first match wins, so the order is part of the meaning: the broad words such as "invalid" and
 * "json" come last. "Provider returned invalid JSON" is thus told as the AI service not
 * responding. The word boundary before "econn" lets ECONNRESET match but leaves "Reconnect" to its
 * own, later row.
 */
const FAILURES: readonly Wording[] = [
  [SIGNED_OUT, 'Tavrin is signed out on your computer. Open Tavrin and sign in, then reply retry.'],
  [/interrupted|was closed/i, 'Tavrin was closed before I finished.'],
  [
    /without a request in the owner's own words/i,
    `You sent something for me to read without saying what to do with it, so I can only answer questions about it. Tell me what you'd like, for example "Find more RFPs like this."`,
  ],
  [/did not start within/i, "I couldn't get started on it."],
  [
    /overloaded|529|rate limit|timed out|timeout|\beconn|network|service unavailable|503|budget exhausted|provider/i,
    "The AI service didn't respond in time.",
  ],
  [/knowledge retrieval failed/i, "I couldn't read your project knowledge."],
  [
    /outside this private conversation|repeated an opportunity reference/i,
    "It pointed to an opportunity that isn't part of this thread.",
  ],
  [/at least one saved citation/i, "I couldn't find a saved source to back up the answer."],
  [
    /has no proposal in this private conversation/i,
    "There's no draft of that opportunity in this thread to revise yet.",
  ],
  [/context limit|shorten/i, 'The request was too long for me to work with. Please shorten it.'],
  [/no longer exists/i, 'The work it started was removed.'],
  [/no rfp (?:scout|search) could start/i, 'None of the RFP sources could start.'],
  [/no active mcp connection|reconnect/i, 'Tavrin could not reach your Gmail or search connection.'],
  [
    /returned no action|unsupported email formatting|internal implementation language|invalid|json|expected|schema/i,
    "I couldn't turn your request into a clear next step.",
  ],
];

/**
 * Here too the first match wins: "Connection timed out" becomes "couldn't connect", not "ran out
 * of time". The phrases have no full stop because they are set behind a source's name.
 */
const SOURCE_PROBLEMS: readonly Wording[] = [
  [SIGNED_OUT, 'Tavrin was signed out'],
  [/was not started|connect/i, "couldn't connect"],
  [/deadline exceeded|timed out|timeout/i, 'ran out of time'],
  [/was closed|interrupted/i, 'Tavrin was closed before it finished'],
  [/quota|allowance|rate limit/i, 'its daily allowance ran out'],
];

/**
 * Undefined when nothing matches, which leaves the fallback to the caller. The patterns must not
 * get a global flag, or `test` would remember its position between calls.
 */
const wordsFor = (error: string, wordings: readonly Wording[]) =>
  wordings.find(([pattern]) => pattern.test(error))?.[1];

export function plainFailureReason(error: string): string {
  // Trimmed first because the PLAIN patterns are anchored to the start of the text. A text that
  // matches one is returned whole; any other is replaced, so an unknown failure never shows its
  // raw wording.
  const text = error.trim();
  if (PLAIN.some((pattern) => pattern.test(text))) return text;
  return wordsFor(text, FAILURES) ?? 'Something went wrong on my side.';
}

/** A phrase that follows the name of a source that did not run. */
export const plainSourceProblem = (error: string): string =>
  wordsFor(error, SOURCE_PROBLEMS) ?? "didn't finish";
