import type { AgentTask } from '#main/contracts/agents.ts';
import type { ContextRef } from '#main/lib/index.ts';
import { roomMaterials } from '#main/rooms/directory/index.ts';

const keyOf = ({ type, id }: ContextRef): string => `${type}:${id}`;

/** What a program keeps for its room comes first; nothing is named twice. */
function merge(kept: readonly ContextRef[], refs: readonly ContextRef[]): ContextRef[] {
  const known = new Set(kept.map(keyOf));
  return [...kept, ...refs.filter((ref) => !known.has(keyOf(ref)))];
}

/** The references of a task; a step of a program's playbook starts with those that the program keeps. */
export function mergeProgramMaterialRefs(task: AgentTask): ContextRef[] {
  const { type, workspaceId, playbookId, contextRefs = [] } = task;
  if (type !== 'playbook-step' || !playbookId) return contextRefs;
  return merge(roomMaterials.materialRefsForPlaybook(workspaceId, playbookId), contextRefs);
}

/** The references of a message to a single agent. */
export function mergeDirectMaterialRefs(
  workspaceId: string,
  sessionId: string,
  agentId: string,
  refs: ContextRef[],
): ContextRef[] {
  return merge(roomMaterials.directSessionMaterialRefs(workspaceId, sessionId, agentId), refs);
}

/** The references of a message to a room. */
export function mergeRoomMaterialRefs(
  workspaceId: string,
  programId: string | undefined,
  refs: ContextRef[],
): ContextRef[] {
  if (!programId) return refs;
  return merge(roomMaterials.materialContextRefs(workspaceId, programId), refs);
}
