import type { AgentTask } from '#main/contracts/agents.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { toolRegistry } from '#main/tools/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { STEP_TEST_AGENT_ID } from '#shared/schemas/stepTest.ts';
import { addressesOpenedBy } from '../../guards/addressesOpenedBy.ts';
import { isGivenAddress, webAddressGuard } from '../../guards/webAddresses.ts';
import type { Turn, TurnToolCall } from '../turn.ts';
import { plannersTurn } from './plannersTurn.ts';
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
  /** Web addresses that the steps before it have found. */
  givenAddresses?: string[];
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
  let turn: Turn | undefined;
  const planner = () => (turn ??= plannersTurn(task, step.givenAddresses));
  // Whoever runs a step for real approves what it does, and not whom its address tells something.
  const call = { name: toolName, input: step.toolArgs, sideEffects: toolRegistry.getSideEffects(toolName) };
  const refused = addressesOpenedBy(call).length > 0 && (await whyNotOpened(planner(), call));
  if (refused)
    return { output: { error: refused }, durationMs: 0, outcome: 'rejected', errorMessage: refused };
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
      isGivenAddress: (url) => isGivenAddress(planner(), url),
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

async function whyNotOpened(
  turn: Turn,
  call: Pick<TurnToolCall, 'name' | 'input' | 'sideEffects'>,
): Promise<string | undefined> {
  const unasked = { ...call, id: '', definition: {} } as TurnToolCall;
  const verdict = await webAddressGuard.beforeTool?.(turn, unasked);
  return verdict && 'refuse' in verdict ? MADE_UP : undefined;
}

const MADE_UP =
  'This address was not opened: it stands in nothing that was said here or that the planner has found. If it is right, write it to the planner and test again.';
