import { eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { authoringSessions, getDb } from '#main/db/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { STEP_TEST_AGENT_ID } from '#shared/schemas/stepTest.ts';
import { chatHistory } from '../../chat/chatMessages.ts';
import { isGivenAddress, webAddressGuard } from '../../guards/webAddresses.ts';
import type { Turn, TurnToolCall } from '../turn.ts';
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
  const opens = step.toolArgs.url !== undefined && !step.approved;
  const refused = opens && (await whyNotOpened(planner(), step));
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

/** The step was drafted in the planner's chat: what was said and read there tells which addresses are made up. */
function plannersTurn(
  { runId: _test, parentScopeId: _staging, ...task }: AgentTask,
  givenAddresses: string[] = [],
): Turn {
  const sessionId = getDb()
    .select({ id: authoringSessions.chatSessionId })
    .from(authoringSessions)
    .where(eq(authoringSessions.id, task.authoringSessionId ?? ''))
    .get()?.id;
  const ofChat = sessionId && { sessionId, conversationHistory: chatHistory(sessionId) };
  // No question would reach the owner.
  const asked = { ...task, ...ofChat, givenAddresses, unattended: true };
  const turn: Pick<Turn, 'task' | 'trace' | 'systemPrompt' | 'notes'> = {
    task: asked,
    trace: [],
    systemPrompt: '',
    notes: '',
  };
  return turn as Turn;
}

async function whyNotOpened(turn: Turn, { toolName, toolArgs }: RehearsalStep): Promise<string | undefined> {
  const call = { id: '', name: toolName, input: toolArgs, definition: {}, sideEffects: undefined };
  const verdict = await webAddressGuard.beforeTool?.(turn, call as unknown as TurnToolCall);
  return verdict && 'refuse' in verdict ? MADE_UP : undefined;
}

const MADE_UP =
  'This address was not opened: it stands in nothing that was said here or that the planner has found. If it is right, write it to the planner and test again.';
