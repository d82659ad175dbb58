/** What the owner has decided on Home's cards and what has become of it, whichever screen is shown. */
import { create } from 'zustand';
import { BEFORE_QUIT } from '#renderer/shell/workspaces/useQuit.ts';
import { toastError } from '#renderer/ui/toastError.ts';

/** How long a decision can be taken back. */
export const HOLD_MS = 5000;

/** What the owner has chosen, while it can be taken back and once it has been carried out. */
export interface Choice {
  /** Empty for one that is carried out at once. */
  held: string;
  done: string;
  /** The agent was told to leave it. */
  isNo?: true;
}

type DecisionState =
  | { phase: 'held' | 'applying' | 'done'; choice: Choice }
  | { phase: 'failed'; message: string; at: number };

export const decisionKey = (workspaceId: string, { id }: { id: string }): string => `${workspaceId}:${id}`;

/** By that key. A card without an entry is open. */
export const useDecisionStates = create<Partial<Record<string, DecisionState>>>(() => ({}));

type Apply = (isClosing: boolean) => Promise<void>;

const held = new Map<string, { apply: Apply; timer: ReturnType<typeof setTimeout> }>();

const setState = (cardId: string, state: DecisionState | undefined) =>
  useDecisionStates.setState({ [cardId]: state });

export const isDecided = (cardId: string): boolean =>
  ['held', 'applying'].includes(useDecisionStates.getState()[cardId]?.phase ?? '');

/** So long it takes to notice why a decision has failed. */
const READ_MS = 3000;

/** For a card that leaves. What its owner has hardly seen is said once more, outside it. */
export function forgetFailure(cardId: string): void {
  const state = useDecisionStates.getState()[cardId];
  if (state?.phase !== 'failed') return;
  setState(cardId, undefined);
  if (Date.now() - state.at < READ_MS) toastError(state.message);
}

/** Carries a decision out. Until that has ended the card takes no other. */
export async function carryOut(cardId: string, choice: Choice, act: () => Promise<void>) {
  setState(cardId, { phase: 'applying', choice });
  try {
    await act();
    // Its place in the list says what has become of it.
    setState(cardId, { phase: 'done', choice });
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    setState(cardId, { phase: 'failed', message, at: Date.now() });
    throw error;
  }
}

/** Keeps a decision back for a moment. It is applied then, or at once when the window closes. */
export function holdDecision(cardId: string, choice: Choice, apply: Apply): void {
  setState(cardId, { phase: 'held', choice });
  held.set(cardId, { apply, timer: setTimeout(() => release(cardId, false), HOLD_MS) });
  for (const ending of [BEFORE_QUIT, 'pagehide']) addEventListener(ending, releaseAll);
}

export function takeBack(cardId: string): void {
  clearTimeout(held.get(cardId)?.timer);
  if (held.delete(cardId)) setState(cardId, undefined);
}

function release(cardId: string, isClosing: boolean): void {
  const decision = held.get(cardId);
  if (!decision) return;
  clearTimeout(decision.timer);
  held.delete(cardId);
  void decision.apply(isClosing);
}

function releaseAll(): void {
  for (const cardId of held.keys()) release(cardId, true);
}
