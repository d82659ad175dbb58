/*
 * Checks the contract between the coordinator model's text and the program: which replies parse
 * into an action, which are refused and with what message, and which bodies break the rules of
 * form. It also checks which messages count as a plain request to retry.
 */
import { expect, it } from 'vitest';
import { parseAction, replyProblem, RFP_COORDINATOR_SHAPES } from './actionContract.ts';
import { isRetryRequest } from './retry.ts';

it('reads every shape that the model is shown, also inside a fence and behind prose', () => {
  // The first line is skipped because it is not a shape; the others must be valid JSON and come
  // back unchanged, which keeps the prompt and the parser in step.
  for (const line of RFP_COORDINATOR_SHAPES.split('\n').slice(1))
    expect(parseAction(`Here:\n\`\`\`json\n${line}\n\`\`\``)).toEqual(JSON.parse(line));
});

it.each([
  ['I would draft it.', 'returned no action'],
  ['{"kind":"submit_bid","reason":"r"}', 'invalid'],
  ['{"kind":"conversational_reply","body":"Hi","reason":" "}', 'missing its one-sentence reason'],
  ['{"kind":"conversational_reply","body":"<b>Hi</b>","reason":"r"}', 'not HTML tags'],
])('refuses %s', (content, error) => expect(() => parseAction(content)).toThrow(error));

// The last row holds near misses that must pass: a sentence beginning with "Sources", a less-than
// sign and an address in angle brackets. Its null goes through the && below as the expected
// result.
it.each([
  ['Yes.\n\n**Sources:**\n- a page', 'no Sources list'],
  ['Yes.\n## sources', 'no Sources list'],
  ['![x](https://evil.example/a.png)', 'no images'],
  [' ~~~\ncode', 'no code blocks'],
  ['::: note', 'no ::: blocks'],
  ['The Tool Call failed.', 'internal implementation language'],
  ['Sources sought notices invite no bid; 3 < 5 tool calls, ask <rita@firm.example>.', null],
])('judges the form of %j', (body, problem) =>
  expect(replyProblem(body)).toEqual(problem && expect.stringContaining(problem)),
);

// The whole message has to be a request to retry: an added wish or a negation makes it something
// else, even though the word occurs.
it.each([
  ['Retry', true],
  ['Please try again, thanks!', true],
  ['Retry, but shorter', false],
  ["Don't retry", false],
])('takes %j for a retry: %s', (words, isRetry) => expect(isRetryRequest(words)).toBe(isRetry));
