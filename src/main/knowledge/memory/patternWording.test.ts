/*
 * Pins down the wording rules for patterns: which tool name is read out of a text, and how a title
 * loses the integration's name that it opens with.
 */
import { expect, it } from 'vitest';
import { buildCleanPatternStatement, extractToolOperation } from './patternWording.ts';

// In the third row "use with_the" is found first and refused, and gmail_search further on is not
// tried.
it.each([
  ['Always CALL Gmail_Search first', 'gmail_search'],
  ['list_threads returns ids only', 'list_threads'],
  ['use with_the care, then gmail_search with a query', undefined],
  ['Search first', undefined],
])('finds the operation in "%s"', (text, operation) => {
  expect(extractToolOperation(text, null)).toBe(operation);
});

it.each([
  ['Gmail', 'Use Gmail to search threads', 'op: search threads'],
  ['Gmail', 'Use Gmail tools', 'op: tools'],
  ['Mail', 'Use Mailchimp for letters', 'op: Use Mailchimp for letters'],
  ['my-shop (v1.2)', 'How  to use My Shop (v1.2): page by id', 'op: page by id'],
  ['Gmail', 'Gmail - ', 'Gmail - '],
  ['Gmail', null, 'The text'],
])('does not repeat %s in "%s"', (integration, title, statement) => {
  expect(buildCleanPatternStatement(integration, 'op', title, 'The text')).toBe(statement);
});
