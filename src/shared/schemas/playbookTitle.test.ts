/*
 * Checks how a playbook gets its name from the text of its goal: the first table covers where the
 * first sentence ends, the second the cut to a maximum length.
 */
import { expect, test } from 'vitest';
import { firstSentenceFromGoal, inferShortPlaybookTitle } from './playbookTitle.ts';

test.each([
  ['Find new tenders. Send me a list.', 'Find new tenders'],
  ['Summarise what is new in version 2.5', 'Summarise what is new in version 2.5'],
  ['Prepare the week\n1. Read the calendar\n2. Write a plan', 'Prepare the week'],
  ['1. Read the calendar\n2. Write a plan', '1. Read the calendar'],
  ['\n\nFind new tenders\nand list them', 'Find new tenders\nand list them'],
  ['', ''],
])('the first sentence of %j', (goal, sentence) => {
  expect(firstSentenceFromGoal(goal)).toBe(sentence);
});

// At 7 the cut falls inside the emoji's surrogate pair; the stray half goes, then the space before
// it, leaving "Party".
test.each([
  ['  \n', 60, 'Untitled playbook'],
  ['Send the weekly report to everyone', 10, 'Send the w'],
  ['Send the weekly report', 9, 'Send the'],
  ['Party 🎉 plan', 7, 'Party'],
])('the title of %j in %i characters', (goal, maxLen, title) => {
  expect(inferShortPlaybookTitle(goal, maxLen)).toBe(title);
});
