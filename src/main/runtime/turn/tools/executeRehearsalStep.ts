import type { AgentTask } from '#main/contracts/agents.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { STEP_TEST_AGENT_ID } from '#shared/schemas/stepTest.ts';
import { runToolDispatch, type DispatchResult } from './runToolDispatch.ts';

export interface RehearsalStep {
  workspaceId: string;
  authoringSessionId: string;
  runId: string;
  /** Records staged by one step of a rehearsal are seen by the next one under the same scope. */
  parentScopeId?: string;
  toolName: string;
  toolArgs: Record<string, unknown>;
  callId: string;
  /** The owner has chosen to run this very call for real. */
  approved?: boolean;
  signal?: AbortSignal;
  agentPermissions?: readonly string[];
  enabledSkills?: readonly string[];
}

/** Calls one tool as a turn would, without a model. The caller has decided that it may really run. */
export async function executeRehearsalStep(
  step: RehearsalStep,
): Promise<Pick<DispatchResult, 'output' | 'durationMs' | 'outcome' | 'errorMessage'>> {
  const { workspaceId, authoringSessionId, runId, parentScopeId, toolName, callId, signal } = step;
  const task: AgentTask = {
    type: 'chat',
    workspaceId,
    agentId: STEP_TEST_AGENT_ID,
    authoringSessionId,
    runId,
    ...(parentScopeId && { parentScopeId }),
    ...(step.agentPermissions && { agentPermissions: [...step.agentPermissions] }),
    ...(step.enabledSkills && { enabledSkills: [...step.enabledSkills] }),
  };
  const trace: AgentEvent[] = [];
  const { output, durationMs, outcome, errorMessage } = await runToolDispatch({
    toolName,
    toolArgs: step.toolArgs,
    callId,
    agentPermissions: step.agentPermissions,
    enabledSkills: step.enabledSkills,
    ctx: {
      workspaceId,
      task,
      emit: (event) => void trace.push(event),
      trace,
      signal,
      approved: step.approved,
      isStepTest: true,
      inputGate: inputGates,
      onCall: [],
      takeUp: () => [],
      authoringSessionId,
      toolCallName: toolName,
      createdArtifacts: new Map(),
      verifierAttempts: new Map(),
    },
  });
  return { output, durationMs, outcome, ...(errorMessage && { errorMessage }) };
}
