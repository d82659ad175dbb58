/*
 * Runs action sequences through the reducer, from a fresh state each time, to check how priorities
 * merge and where the two flows branch.
 */
import { expect, it } from 'vitest';
import { ConciergeProposalSchema } from '#shared/onboarding/index.ts';
import { initialState, reducer, type FlowAction } from './flow.ts';

const after = (v2: boolean, ...actions: FlowAction[]) => actions.reduce(reducer, initialState(v2));

it("keeps a ranking and the owner's own priorities over a trip back to the gallery", () => {
  const { priorities } = after(
    true,
    { type: 'role_selected', role: 'founder' },
    { type: 'priorities_changed', priorities: ['competitors', 'custom:Order paint', 'content'] },
    ...['content', 'stocks', 'weekly-brief', 'content'].map((id) => ({ type: 'goals_toggled' as const, id })),
    { type: 'goals_continue' },
  );
  // "content" was toggled on and off again, so it leaves the ranking. "competitors" was never
  // toggled and stays as a suggestion for the founder role, the custom entry stays as it is, and
  // the two new goals land at the end.
  expect(priorities).toEqual(['competitors', 'custom:Order paint', 'stocks', 'weekly-brief']);
});

it.each([
  [true, 'profile', 'priorities'],
  [false, 'review', 'mission'],
])('with v2 %s a proposal leads to %s, and back to %s', (v2, next, back) => {
  const proposal = ConciergeProposalSchema.parse({ agent: null, playbook: null, reasoning: 'Because.' });
  expect(after(v2, { type: 'propose_succeeded', proposal }).step).toBe(next);
  expect(after(v2, { type: 'review_back' }).step).toBe(back);
});
