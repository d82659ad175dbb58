import type { CodingTool } from '#shared/schemas/codingAgentsSection.ts';
import type { FileSummary, ModelCell } from './fileSummary.ts';

/** What one model of a tool used on one day. A cell has a price or not, never both. */
export interface WorkCell {
  tool: CodingTool;
  model: string;
  day: string;
  priced: boolean;
  micros: number;
  tokens: number;
}

/**
 * The cells of the logs with their cost: at published prices where there are any, else what the tool itself
 * recorded for the session, shared out over its days.
 */
export function countWork(summaries: readonly FileSummary[]): WorkCell[] {
  const sessions = Map.groupBy(summaries, ({ tool, sessionId }) => `${tool} ${sessionId}`);
  return [...sessions.values()].flatMap(countSession);
}

/** Sub-agents have logs of their own; what the tool recorded covers them, too. */
function countSession(logs: readonly FileSummary[]): WorkCell[] {
  const [first] = logs;
  if (!first) return [];
  const { tool } = first;
  const cells: WorkCell[] = [];
  const unpriced = new Map<string, Map<string, number>>();
  for (const { models } of logs) {
    for (const [model, days] of Object.entries<Record<string, ModelCell>>(models)) {
      for (const [day, { tokens, catalogMicros }] of Object.entries(days)) {
        if (catalogMicros !== null) {
          cells.push({ tool, model, day, priced: true, micros: catalogMicros, tokens });
          continue;
        }
        const tokensByDay = unpriced.get(model) ?? new Map<string, number>();
        unpriced.set(model, tokensByDay.set(day, (tokensByDay.get(day) ?? 0) + tokens));
      }
    }
  }
  for (const [model, tokensByDay] of unpriced) {
    const recorded = logs.reduce((most, { costRecord }) => Math.max(most, costRecord?.[model] ?? 0), 0);
    const micros = spread(Math.round(recorded * 1_000_000), tokensByDay);
    for (const [day, tokens] of tokensByDay) {
      cells.push({ tool, model, day, priced: micros.size > 0, micros: micros.get(day) ?? 0, tokens });
    }
  }
  return cells;
}

/** Shares a whole number out by weight, as whole numbers that add up to it. Empty when there is nothing to share. */
export function spread(total: number, weights: ReadonlyMap<string, number>): Map<string, number> {
  const sum = [...weights.values()].reduce((all, weight) => all + weight, 0);
  if (total <= 0 || sum <= 0) return new Map();
  const shares = [...weights].map(([day, weight]) => {
    const exact = (total * weight) / sum;
    return { day, whole: Math.floor(exact), rest: exact - Math.floor(exact) };
  });
  let left = total - shares.reduce((all, { whole }) => all + whole, 0);
  for (const share of shares.toSorted(
    (one, other) => other.rest - one.rest || (one.day < other.day ? -1 : 1),
  )) {
    if (left <= 0) break;
    share.whole++;
    left--;
  }
  return new Map(shares.map(({ day, whole }) => [day, whole]));
}
