import type { ExpenseAction, ExpenseActionState, ExpenseCandidate } from './expenseCandidate.ts';

/** The rules that keep an import from being lost or posted twice. */

export const MAY_BE_IN_QUICKBOOKS: ReadonlySet<ExpenseActionState> = new Set([
  'submitting',
  'confirmed',
  'outcome_unknown',
]);
export const NEVER_SENT: ReadonlySet<ExpenseActionState> = new Set([
  'pending_approval',
  'failed_before_submission',
]);

/** What each state may become under one action id. */
export const SAME_ACTION: Readonly<Record<ExpenseActionState, readonly ExpenseActionState[]>> = {
  pending_approval: ['pending_approval', 'submitting'],
  submitting: ['submitting', 'confirmed', 'outcome_unknown', 'failed_before_submission'],
  outcome_unknown: ['outcome_unknown', 'confirmed', 'failed_before_submission'],
  confirmed: ['confirmed'],
  failed_before_submission: ['failed_before_submission'],
};

const MAX_PRIOR_ACTIONS = 20;

type Imports = Pick<ExpenseCandidate, 'action' | 'priorActions'> | null | undefined;

export const actionStateWords = ({ state }: Pick<ExpenseAction, 'state'>): string =>
  state.replaceAll('_', ' ');

/** Also when the owner has begun another import since. */
export const mayBePosted = (card: { expenseCandidate?: Imports }): boolean =>
  [card.expenseCandidate?.action, ...(card.expenseCandidate?.priorActions ?? [])].some(
    (action) => action && MAY_BE_IN_QUICKBOOKS.has(action.state),
  );

/** Such a card takes no answers or edits. */
export const hasPreparedExpenseAction = (card: { expenseCandidate?: Imports }): boolean =>
  Boolean(card.expenseCandidate?.action);

/** The history with one more entry. Room is made only by the oldest imports that were never sent. */
export function withPriorAction(
  priorActions: readonly ExpenseAction[],
  action: ExpenseAction,
): ExpenseAction[] {
  const surplus = Math.max(0, priorActions.length + 1 - MAX_PRIOR_ACTIONS);
  const dropped = new Set(priorActions.filter(({ state }) => NEVER_SENT.has(state)).slice(0, surplus));
  return [...priorActions.filter((prior) => !dropped.has(prior)), action];
}

/** Why a card may not go from one candidate to the next, for the owner; null when it may. */
export function expenseActionTransitionProblem(prev: Imports, next: Imports): string | null {
  const isKept = ({ id }: ExpenseAction) => next?.priorActions.some((prior) => prior.id === id) ?? false;
  const lost = prev?.priorActions.find((prior) => MAY_BE_IN_QUICKBOOKS.has(prior.state) && !isKept(prior));
  if (lost) {
    return `A previous import (${actionStateWords(lost)}) cannot be removed from this expense's history.`;
  }

  const before = prev?.action;
  const after = next?.action;
  if (before && before.id === after?.id) return sameActionProblem(before, after);
  if (after && after.state !== 'pending_approval') {
    return `A new import must start awaiting approval, not ${actionStateWords(after)}.`;
  }
  if (!before || NEVER_SENT.has(before.state) || (before.state === 'confirmed' && isKept(before)))
    return null;
  const fate = after ? 'replaced' : 'dropped';
  return `This import is ${actionStateWords(before)} and may be in QuickBooks; it cannot be ${fate}.`;
}

function sameActionProblem(before: ExpenseAction, after: ExpenseAction): string | null {
  if (!SAME_ACTION[before.state].includes(after.state)) {
    return `An import cannot go from ${actionStateWords(before)} to ${actionStateWords(after)}.`;
  }
  const isChanged =
    before.payloadRevision !== after.payloadRevision ||
    JSON.stringify(before.payload) !== JSON.stringify(after.payload);
  return isChanged && before.state !== 'pending_approval'
    ? 'The approved entry cannot be changed after approval.'
    : null;
}
