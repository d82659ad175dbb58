/*
 * Holds the switch, the address builder and the number formats that the usage screens and summary
 * lines share, so that the same figure reads alike in each of them.
 */
import { api } from '#renderer/shell/procedures/index.ts';

/** A change of cost below this many percent is none. */
const STEADY_BELOW = 3;
/**
 * Keeps the line's thickness from being cut off at the edges of the box.
 */
const MARGIN = 2;

export const NOTHING = '–';

export const useArmSwitch = () =>
  api.settings.getAgentResourceManagerEnabled.useQuery(undefined, { staleTime: 60_000 });

/**
 * False while loading too, so the summary lines stay hidden until the switch is known to be on.
 */
export const useArmEnabled = (): boolean => useArmSwitch().data === true;

export const agentReportPath = (agentId: string): string => `/arm/agents/${encodeURIComponent(agentId)}`;

export const formatPercent = (part: number, whole: number): string =>
  whole > 0 ? `${Math.round((part / whole) * 100)}%` : NOTHING;

/**
 * The order matters: null is settled before any arithmetic, then small changes in either
 * direction. So 2 reads "Steady" and -12 reads "Down 12%".
 */
export function formatChange(
  changePct: number | null,
  hasCost: boolean,
): { text: string; tone: 'flat' | 'up' | 'down' } {
  if (changePct === null) return { text: hasCost ? 'New' : NOTHING, tone: 'flat' };
  if (Math.abs(changePct) < STEADY_BELOW) return { text: 'Steady', tone: 'flat' };
  return changePct > 0
    ? { text: `Up ${changePct}%`, tone: 'up' }
    : { text: `Down ${-changePct}%`, tone: 'down' };
}

/** The `points` of a polyline, with the largest value on top. */
export function sparklinePoints(values: readonly number[], width = 88, height = 24): string {
  // The values 0, 5, 10 give `2.0,22.0 44.0,12.0 86.0,2.0`; y is flipped because SVG counts
  // downwards. Equal values have no spread to divide by and run through the middle.
  const [min, max] = [Math.min(...values), Math.max(...values)];
  const step = values.length > 1 ? (width - 2 * MARGIN) / (values.length - 1) : 0;
  const yOf = (value: number) =>
    min === max ? height / 2 : height - MARGIN - ((value - min) / (max - min)) * (height - 2 * MARGIN);
  return values.map((value, at) => `${(MARGIN + at * step).toFixed(1)},${yOf(value).toFixed(1)}`).join(' ');
}
