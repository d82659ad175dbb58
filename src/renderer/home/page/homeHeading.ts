import type { DecisionCard } from '#shared/feed/index.ts';
import { isAgentWaiting } from '#shared/home/index.ts';

const NUMBERS = ['No', 'One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight', 'Nine'];

/** The state of the day in one sentence; undefined on a day on which nobody waits. */
export function homeHeading(cards: readonly DecisionCard[]): string | undefined {
  const agents = new Set(
    cards.filter(isAgentWaiting).map(({ id, teammate, agentName }) => teammate?.name ?? agentName ?? id),
  );
  const count = agents.size;
  if (count === 0) return undefined;
  return `${NUMBERS[count] ?? count} ${count === 1 ? 'agent is' : 'agents are'} waiting for you`;
}
