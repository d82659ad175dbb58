const NUMBERS = ['No', 'One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight', 'Nine'];

/** The state of the day in one sentence; undefined on a day on which nobody waits. */
export function homeHeading(count: number): string | undefined {
  if (count === 0) return undefined;
  return `${NUMBERS[count] ?? count} ${count === 1 ? 'agent is' : 'agents are'} waiting for you`;
}
