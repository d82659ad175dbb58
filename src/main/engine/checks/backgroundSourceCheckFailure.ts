import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';

/**
 * Whether a background check of a room's source has missed its work: it never read the source, or read candidates
 * without saving how far it came.
 */
export function backgroundSourceCheckFailure(
  events: readonly AgentEvent[],
  admission: unknown,
): 'missing_read' | 'missing_checkpoint' | undefined {
  if (isRecord(admission) && (admission.nextActionId || admission.goalPhase)) return undefined;
  const succeeded = (tool: string) =>
    events.find(
      (event): event is AgentEventOf<'tool_result'> =>
        event.type === 'tool_result' && event.tool === tool && event.outcome === 'ok',
    );
  const read = succeeded('scan_source');
  const candidates = read && countCandidates(read);
  if (candidates === undefined) return 'missing_read';
  return candidates > 0 && !succeeded('commit_program_work_batch') ? 'missing_checkpoint' : undefined;
}

/** At least one for a list that was cut. */
function countCandidates({
  output,
  outputTruncated,
  outputShape,
}: AgentEventOf<'tool_result'>): number | undefined {
  if (isRecord(output) && Array.isArray(output.candidates)) return output.candidates.length;
  const types = outputTruncated && isRecord(outputShape) ? outputShape.fieldTypes : undefined;
  return isRecord(types) && types.candidates === 'array' ? 1 : undefined;
}
