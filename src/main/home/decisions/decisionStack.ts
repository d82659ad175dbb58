import { setImmediate as nextTurn } from 'node:timers/promises';
import { listPendingRuns } from '#main/engine/index.ts';
import { getHomeFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { buildSetupCards } from '#main/onboarding/index.ts';
import type { DecisionCard } from '#shared/feed/index.ts';
import { holdsWorkUp, homeDecisionCardKey } from '#shared/home/index.ts';
import { applyDecisionVerdicts, noteDecisionCandidates } from '../cards/curator.ts';
import { getHomeHiddenCards } from '../cards/hiddenCards.ts';
import { attachDecisionTeammates, programForRun } from './cardRooms.ts';
import { chatCards } from './chatCards.ts';
import { gateCardOf } from './gateCards.ts';
import { heldWorkCards } from './heldWorkCards.ts';
import { openQuestionCards } from './openQuestionCards.ts';
import { opportunityCards } from './opportunityCards.ts';
import { heldBackCards, runCards } from './runCards.ts';
import { senderCards } from './senderCards.ts';
import { scanCards, sourceCards } from './sourceCards.ts';
import { todoCards } from './todoCards.ts';

const log = createLogger('home');

const DEFAULT_CAP = 50;
const WINDOW_MS = 3 * 24 * 3_600_000;

export interface StackOptions {
  /** A room asks for the cards of its runs alone. */
  surface?: 'home' | 'program';
  cap?: number | undefined;
  /** Failures and results from before then are left out. */
  since?: string | undefined;
}

/** What waits for the owner, the most pressing first. */
export async function decisionStack(
  workspaceId: string,
  { surface = 'home', cap = DEFAULT_CAP, since }: StackOptions = {},
): Promise<{ cards: DecisionCard[] }> {
  const now = Date.now();
  const gates = gateCards(workspaceId, now);
  // Rooms ask every few seconds, and only for their gates.
  const cards =
    surface === 'home'
      ? await homeCards(workspaceId, gates, now, since ?? new Date(now - WINDOW_MS).toISOString())
      : gates;
  const ordered = cards.toSorted((one, other) => one.rank - other.rank || other.ageMs - one.ageMs);
  return { cards: attachDecisionTeammates(workspaceId, cutTo(cap, ordered)) };
}

/** However many tasks are overdue, what holds work up is not cut off. */
function cutTo(cap: number, cards: DecisionCard[]): DecisionCard[] {
  if (cards.length <= cap) return cards;
  const others = cards.filter((card) => !holdsWorkUp(card));
  const kept = new Set([...cards.filter(holdsWorkUp), ...others].slice(0, cap));
  return cards.filter((card) => kept.has(card));
}

const gateCards = (workspaceId: string, now: number): DecisionCard[] =>
  listPendingRuns(workspaceId).flatMap((run) => {
    const card = gateCardOf(run, now);
    const programId = card && programForRun(run);
    return card ? { ...card, ...(programId && { programId }) } : [];
  });

const inputsOf = (gates: readonly DecisionCard[]) =>
  new Set(gates.flatMap(({ panel }) => panel?.inputId ?? []));

/** All of Home on which an agent waits for the owner, for lists that hold nothing else. */
export function waitingCards(workspaceId: string): DecisionCard[] {
  const now = Date.now();
  const hidden = getHomeHiddenCards(workspaceId, now);
  const gates = gateCards(workspaceId, now);
  return [
    ...gates,
    ...chatCards(workspaceId, now, inputsOf(gates)),
    ...openQuestionCards(workspaceId, now),
    ...heldBackCards(workspaceId, now),
  ].filter((card) => !hidden.has(homeDecisionCardKey(card)));
}

/** For those who need no cards. */
export const waitingCount = (workspaceId: string): number => waitingCards(workspaceId).length;

async function homeCards(
  workspaceId: string,
  gates: DecisionCard[],
  now: number,
  since: string,
): Promise<DecisionCard[]> {
  const hidden = getHomeHiddenCards(workspaceId, now);
  const isHidden = (card: DecisionCard) => hidden.has(homeDecisionCardKey(card));
  const builders: Record<string, () => DecisionCard[]> = {
    chats: () => chatCards(workspaceId, now, inputsOf(gates)),
    questions: () => openQuestionCards(workspaceId, now),
    todos: () => todoCards(workspaceId, now, getHomeFlag(workspaceId, 'home.todosWidget')),
    senders: () => senderCards(workspaceId, now),
    opportunities: () => opportunityCards(workspaceId, now, isHidden),
    heldBack: () => heldBackCards(workspaceId, now),
    runs: () => runCards(workspaceId, since, now),
    scans: () => scanCards(workspaceId, since, now),
    held: () => heldWorkCards(workspaceId, now),
    sources: () => sourceCards(workspaceId, now),
    setup: () => buildSetupCards(workspaceId),
  };
  const others: DecisionCard[] = [];
  for (const [group, build] of Object.entries(builders)) {
    // After a year some of them take a while: everything else has its turn in between.
    await nextTurn();
    try {
      others.push(...build());
    } catch (err) {
      // One kind that cannot be read must not cost the owner all others.
      log.error({ err, workspaceId, group }, 'Some cards of what waits for the owner could not be read');
    }
  }
  const cards = applyDecisionVerdicts(
    workspaceId,
    [...gates, ...others].filter((card) => !isHidden(card)),
  );
  noteDecisionCandidates(workspaceId, cards);
  return cards;
}
