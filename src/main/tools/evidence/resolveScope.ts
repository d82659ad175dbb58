import type { AgentTask } from '#main/contracts/agents.ts';

export interface EvidenceScope {
  scopeId: string;
  scopeKind: 'run' | 'session';
}

/** What a task's evidence and staged records belong to. Null for a task that has no place for them. */
export function resolveScope(
  task: Pick<AgentTask, 'parentScopeId' | 'runId' | 'sessionId'>,
): EvidenceScope | null {
  const scopeId = task.parentScopeId ?? task.runId ?? task.sessionId;
  return scopeId ? { scopeId, scopeKind: task.runId ? 'run' : 'session' } : null;
}
