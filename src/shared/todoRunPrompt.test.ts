/*
 * Pins the exact wording of the prompt for short to-dos, and for long ones the limit of 600
 * characters and the ending that must survive it.
 */
import { expect, it } from 'vitest';
import { todoRunPrompt } from './todoRunPrompt.ts';

const TASK = 'Do the work now using my connected tools where they help, then tell me what you did.';

// A description of blanks counts as none, so no "Context:" appears.
it.each([
  [{ title: 'Call Ines', description: '  ' }, `Help me complete this to-do: "Call Ines". ${TASK}`],
  [
    { title: 'Call Ines', description: ' About the sign ', dueDate: '2026-10-14' },
    `Help me complete this to-do: "Call Ines". Context: About the sign It's due 2026-10-14. ${TASK}`,
  ],
])('asks for the to-do %j', (todo, prompt) => {
  expect(todoRunPrompt(todo)).toBe(prompt);
});

it.each([
  ['description', { title: 'Call', description: 'x'.repeat(900) }],
  ['title', { title: 'x'.repeat(900), description: 'Soon' }],
])('keeps the date and the task whatever the length of the %s', (_, todo) => {
  const prompt = todoRunPrompt({ ...todo, dueDate: '2026-10-14' });
  expect(prompt).toHaveLength(600);
  // A cut description ends in the ellipsis itself; after a cut title the closing quote and full
  // stop follow, and no room is left for the description.
  expect(
    prompt.endsWith(`… It's due 2026-10-14. ${TASK}`) || prompt.endsWith(`…". It's due 2026-10-14. ${TASK}`),
  ).toBe(true);
});
