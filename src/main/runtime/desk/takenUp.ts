import type { AgentTask } from '#main/contracts/agents.ts';

/** Conversations, jobs and workflows whose tools are remembered; the one that rested longest is forgotten. */
const MOST_KEPT = 300;

const takenUp = new Map<string, string[]>();

/** What goes on from turn to turn with the same tools. */
function keyOf({
  sessionId,
  playbookId,
  roomScope,
  roomRequestKind = '',
  agentId,
}: AgentTask): string | undefined {
  if (roomScope) return `room ${roomScope.roomId} ${roomRequestKind} ${agentId}`;
  const place = sessionId ?? playbookId;
  return place && `${place} ${agentId}`;
}

/** What the work has taken up in its earlier turns, in the same order: a question that begins alike costs less. */
export const recallTakenUp = (task: AgentTask): readonly string[] => takenUp.get(keyOf(task) ?? '') ?? [];

export function rememberTakenUp(task: AgentTask, names: readonly string[]): void {
  const key = keyOf(task);
  if (!key || names.length === 0) return;
  const known = takenUp.get(key) ?? [];
  takenUp.delete(key);
  takenUp.set(key, [...new Set([...known, ...names])]);
  for (const oldest of takenUp.keys()) {
    if (takenUp.size <= MOST_KEPT) break;
    takenUp.delete(oldest);
  }
}
