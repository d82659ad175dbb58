/*
 * Runs the detector over short messages and checks both the verdict and the reason it gives.
 */
import { expect, it } from 'vitest';
import { detectResearchIntent } from './detectResearchIntent.ts';

// "Use our resources" counts because "resources" contains "source", a target and a verb alike.
// "Which vendor exists?" does not, since the pattern wants "exist" as a whole word.
it.each([
  ['Find RFPs for signage', 'discovery_verb_and_target'],
  ['Which grants would be available?', 'existence_question'],
  ['I need a complete list of competitors. Are any out there?', 'comprehensiveness_cue'],
  ['Do any vendors exist?', 'existence_question'],
  ['Which vendor exists?', undefined],
  ['Which vendor? One is available.', undefined],
  ['Find my keys', undefined],
  ['Use our resources', 'discovery_verb_and_target'],
  ['', undefined],
  [null, undefined],
])('%s', (message, reason) =>
  expect(detectResearchIntent(message)).toEqual(
    reason ? { isResearch: true, reason } : { isResearch: false },
  ),
);
