import { isRecord } from '#shared/isRecord.ts';

export interface LogSummary {
  type: 'log_summary';
  originalCount: number;
  firstEvent: unknown;
  lastEvent: unknown;
  toolCallCount: number;
  errorCount: number;
}

/** Whether a stored list of events has been replaced by its summary. */
export const isLogSummary = (events: readonly unknown[]): boolean =>
  events.length === 1 && isRecord(events[0]) && events[0].type === 'log_summary';

/** The compact form of an old list of events; undefined when there is nothing to shorten. */
export function summarizeEventLog(events: unknown): [LogSummary] | undefined {
  if (!Array.isArray(events) || events.length === 0 || isLogSummary(events)) return undefined;
  const types = events.map((event: unknown) => (isRecord(event) ? event.type : undefined));
  const countOf = (type: string) => types.filter((other) => other === type).length;
  return [
    {
      type: 'log_summary',
      originalCount: events.length,
      firstEvent: types[0],
      lastEvent: types.at(-1),
      toolCallCount: countOf('tool_call'),
      errorCount: countOf('tool_error'),
    },
  ];
}
