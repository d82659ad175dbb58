import type { AgentTask } from '#main/contracts/agents.ts';
import { hasWorkReadOutside } from '#main/lib/index.ts';
import { resolveScope } from '#main/tools/index.ts';

/** Whether it is noted of the work that it has read a stranger's text. A helper without a place for the note may have. */
export function isMarkedWork(task: AgentTask): boolean {
  const work = resolveScope(task)?.scopeId;
  return work ? hasWorkReadOutside(work) : task.isSubAgent === true;
}
