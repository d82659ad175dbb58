/*
 * Gathers the entries in the errors lists of a run's tool results, one for each source, and passes
 * over whatever lacks the expected shape.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

export interface SourceFailure {
  source: string;
  error: string;
}

/** The sources that did not answer, each with its last error. */
export function extractSourceFailures(events: readonly AgentEvent[]): SourceFailure[] {
  const errors = new Map<string, string>();
  for (const event of events) {
    const output = event.type === 'tool_result' && isRecord(event.output) ? event.output : {};
    for (const entry of Array.isArray(output.errors) ? (output.errors as unknown[]) : []) {
      if (isRecord(entry) && typeof entry.source === 'string' && typeof entry.error === 'string') {
        // Setting a known key again changes its text but not its place: a, b, a gives a before b.
        errors.set(entry.source, entry.error);
      }
    }
  }
  return [...errors].map(([source, error]) => ({ source, error }));
}
