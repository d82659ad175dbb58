/*
 * Checks the document reducer by running sequences of actions from the initial state, and two
 * helpers from the plans module by their results.
 */
import { expect, test } from 'vitest';
import { contextPreview, newColumn } from './plans.ts';
import { type DocumentWizardAction, documentWizardReducer, NEW_DOCUMENT } from './wizardState.ts';

/**
 * Folds the actions from left to right, each working on the state that the one before it left.
 */
const after = (...actions: DocumentWizardAction[]) => actions.reduce(documentWizardReducer, NEW_DOCUMENT);
const nothing = NEW_DOCUMENT.writingContext;

test.each([
  [nothing, 'generating'],
  [{ ...nothing, memories: [{ id: 'm', content: 'Brass' }] }, 'brief-ready'],
])('a plan without questions shows a brief only for its context', (writingContext, status) => {
  expect(after({ phase: 'plan-ready', writingContext, questions: [] }).status).toBe(status);
});

// Toggling "a" twice takes it out again, so only "b" stays excluded through the start, the error
// and the return to the brief.
test('answers and exclusions outlast a failure', () => {
  const state = after(
    { phase: 'set-answer', question: 'Who?', answer: 'The team' },
    ...['a', 'b', 'a'].map((id) => ({ phase: 'toggle-context-item' as const, id })),
    { phase: 'start' },
    { phase: 'error', message: 'Busy' },
    { phase: 'reset-to-brief' },
  );
  expect(state).toMatchObject({ status: 'brief-ready', error: null, answers: { 'Who?': 'The team' } });
  expect([...state.excludedContextIds]).toEqual(['b']);
});

// The last call gets a list that holds only col2. Naming by the number of columns would give col2
// again; col3 is expected.
test('a new column never shares its field with one that stands', () => {
  const first = newColumn([]);
  const second = newColumn([first]);
  expect([second.field, newColumn([second]).field]).toEqual(['col2', 'col3']);
});

// With a limit of 14, "Brass letters" has 13 characters and the ellipsis is the last one.
test('a context item is previewed as one short line of its text', () => {
  const content = [{ type: 'text', text: ' Brass\n letters shine' }];
  const stored = JSON.stringify({ schemaVersion: 1, blocks: [{ id: 'p', type: 'paragraph', content }] });
  expect([contextPreview(stored), contextPreview(stored, 14)]).toEqual([
    'Brass letters shine',
    'Brass letters…',
  ]);
});
