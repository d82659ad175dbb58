import type { AgentTask } from '#main/contracts/agents.ts';
import { executionEngine } from '#main/contracts/engine.ts';

/** Whether the owner has allowed all tools beforehand. In a run he may do so in the middle of it. */
export const approvesAllTools = ({ autoApproveTools, runId }: AgentTask): boolean =>
  autoApproveTools === true || (runId !== undefined && executionEngine.isToolAutoApprovedForRun(runId));
