import { beforeAll, beforeEach, onTestFinished } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { upsertSetting } from '#main/db/index.ts';
import { engineTools } from '#main/engine/index.ts';
import { builtInTools, startToolRegistry, type ToolInput } from '#main/tools/index.ts';
import { plannerAgentId } from '#shared/agentTemplates.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useFileServer } from '#tests/support/useFileServer.ts';
import { startPlanner } from './plannerContext.ts';
import { plannerTools } from './plannerTools.ts';

/**
 * The planner's tools, with a folder behind the real file server (connection `files`) and a mailbox. The critic
 * is off. Call it after whatever gives the test its database.
 */
export function usePlanner() {
  const outside = { gmail: useGmail(), files: useFileServer() };
  beforeAll(() => startToolRegistry([...builtInTools({}), ...engineTools, ...plannerTools]));
  beforeEach(() => {
    onTestFinished(startPlanner());
    upsertSetting('default', 'compile.semantic_critic', 'false');
  });
  return outside;
}

/** Calls a tool as the session's planner would, without a turn. */
export async function callAsPlanner(
  authoringSessionId: string,
  toolCallName: string,
  input: ToolInput = {},
  task: Partial<AgentTask> = {},
) {
  const { workspaceId = 'default' } = task;
  return plannerTools
    .find(({ name }) => name === toolCallName)
    ?.execute(input, {
      workspaceId,
      authoringSessionId,
      toolCallName,
      task: { type: 'chat', agentId: plannerAgentId(workspaceId), workspaceId, ...task },
      inputGate: inputGates,
      trace: [],
      createdArtifacts: new Map(),
      verifierAttempts: new Map(),
      emit() {},
      onCall: [],
      takeUp: () => [],
    });
}
