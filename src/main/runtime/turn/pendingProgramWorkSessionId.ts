/*
 * Finds the work session a turn still has open, first from its trace and, for a resumed run, from
 * what the rooms have stored.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { roomSources } from '#main/rooms/directory/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { isRecord } from '#shared/isRecord.ts';

/** The review of sources that the turn has begun and not finished. Only the last one counts. */
export function pendingProgramWorkSessionId(
  workspaceId: string,
  task: AgentTask,
  trace: readonly AgentEvent[],
): string | undefined {
  for (const event of trace.toReversed()) {
    if (event.type !== 'tool_result' || event.tool !== 'begin_program_work_session') continue;
    const id = isRecord(event.output) && event.outcome === 'ok' ? event.output.workSessionId : undefined;
    // A failed begin, or one without an id, is passed over in favour of an earlier one.
    if (typeof id !== 'string') continue;
    try {
      // The newest usable id settles the matter: if it is no longer processing, older ones are not
      // tried.
      return roomSources.isProcessingFor(workspaceId, id, task) ? id : undefined;
    } catch {
      return undefined;
    }
  }
  const { continuationResume, runId, parentRunId } = task;
  // The stored session is looked up just for a resumed run that has no parent.
  if (!continuationResume || !runId || parentRunId) return undefined;
  return roomSources.processingProgramWorkSessionForRun(workspaceId, runId) ?? undefined;
}
