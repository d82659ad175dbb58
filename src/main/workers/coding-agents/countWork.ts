import type { CodingTool } from '#shared/schemas/codingAgentsSection.ts';
import type { FileSummary, ModelCell } from './fileSummary.ts';
import { spread } from './spread.ts';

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
