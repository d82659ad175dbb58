/*
 * Carries out an approved expense import as an engine run, without a model turn. The run is first
 * matched against its room binding, its durable request and the action on the card; then the
 * submission is called directly with a hand-built tool context. One `events` array is shared by
 * this code and the tool's `emit`, and is stored with the run at the end. The final state is
 * written before listeners are told.
 */
import type { AgentTask, RoomScope } from '#main/contracts/agents.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { eventBus } from '#main/lib/index.ts';
import { getRoomRecord } from '#main/rooms/cards/index.ts';
import { resolveProgramRoomRequestScope, roomQueueEnabled } from '#main/rooms/requests/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { roomWorkBindingSchema } from '#shared/schemas/roomWorkBinding.ts';
import {
  type EngineContext,
  tellOthers,
  type RunRow,
  stateMachine,
  enterRunning,
  storedEvents,
} from '#main/engine/index.ts';
import { submitExpenseAction } from './submit.ts';

const TOOL = 'submit_expense_action';

/**
 * Posts the one purchase that the owner has approved. No agent sees this operation; run, card, request and
 * approved action must all name each other.
 */
export async function executeApprovedExpenseCommit(
  context: EngineContext,
  run: RunRow,
  signal: AbortSignal,
  events: AgentEvent[],
): Promise<void> {
  // Comes before `enterRunning`, so a run that fails a check throws without being marked as
  // running here and without a tool call in its log.
  const scope = authorise(run);
  // The last point at which a cancellation stops the run here. From then on the signal is passed
  // to the submission.
  if (signal.aborted) throw new Error('Commit cancelled before dispatch.');

  enterRunning(run.id);
  const id = generateId();
  // The result below carries the same id, which pairs the two events in the log.
  events.push({ type: 'tool_call', tool: TOOL, input: {}, id });
  const started = performance.now();
  const response = await submitExpenseAction(toolContext(run, scope, signal, events));
  const isConfirmed = response.status === 'confirmed';
  const durationMs = Math.round(performance.now() - started);
  const outcome = isConfirmed ? 'ok' : 'error';
  events.push({ type: 'tool_result', tool: TOOL, id, output: response, durationMs, outcome });

  const outputs = [response];
  // An outcome that is not confirmed, an unknown one included, ends the run with errors instead of
  // throwing. Both tool events are in the array by now, so the stored log has the pair.
  stateMachine.transition(run.id, isConfirmed ? 'completed' : 'completed_with_errors', {
    outputs,
    eventLogJson: storedEvents(events),
    error: response.error ?? null,
  });
  if (isConfirmed) {
    context.engine.emitProgress(run.id, { type: 'run_completed', runId: run.id, totalCost: 0 });
    eventBus.emit({ type: 'run.completed', runId: run.id, playbookId: '', outputs });
  } else {
    // The fallback text is for the announcement; the stored run keeps null when the response gives
    // no error.
    const error = response.error ?? 'QuickBooks outcome requires review.';
    context.engine.emitProgress(run.id, { type: 'run_failed', runId: run.id, error });
  }
  tellOthers(run);
}

/**
 * Goes from what the run says about itself to what is stored elsewhere, and throws at the first
 * disagreement. The scope it returns is the one the submission works under.
 */
function authorise(run: RunRow): RoomScope {
  const { roomId, roomItemId, agentId, inputs, workspaceId } = run;
  const { data: binding } = roomWorkBindingSchema.safeParse(inputs.roomWorkBinding);
  // A binding that does not parse leaves `binding` undefined and fails on the role.
  if (
    binding?.role !== 'expense_commit' ||
    binding.roomId !== roomId ||
    binding.roomItemId !== roomItemId ||
    binding.ownerAgentId !== agentId
  ) {
    throw new Error('This expense commit lacks its server-created room work binding.');
  }
  const { expenseResultId, expenseActionId, roomProgramId } = inputs;
  if (
    !roomId ||
    !roomItemId ||
    !roomQueueEnabled(roomId) ||
    expenseResultId !== roomItemId ||
    typeof expenseActionId !== 'string'
  ) {
    throw new Error('This approved expense run has no valid adopted-room item binding.');
  }
  const scope = resolveProgramRoomRequestScope(workspaceId, run.id);
  if (scope?.roomId !== roomId || scope.programId !== roomProgramId) {
    throw new Error('This approved expense run has no durable room authority.');
  }
  const { result } = getRoomRecord(workspaceId, scope.programId, roomItemId);
  const action = result.expenseCandidate?.action;
  // The action must name this run and this request in return, and still be 'submitting'. A run
  // started again after its import was settled is stopped here.
  if (
    action?.id !== expenseActionId ||
    action.preparedRunId !== run.id ||
    action.preparedRequestId !== scope.requestId ||
    action.state !== 'submitting'
  ) {
    throw new Error('This expense action is not bound to the approved commit run.');
  }
  return scope;
}

function toolContext(
  run: RunRow,
  roomScope: RoomScope,
  signal: AbortSignal,
  trace: AgentEvent[],
): ToolExecutionContext {
  const task: AgentTask = {
    type: 'playbook-step',
    workspaceId: run.workspaceId,
    agentId: run.agentId,
    runId: run.id,
    roomScope,
    runInputs: run.inputs,
    unattended: true,
    runMode: 'normal',
    ...(roomScope.sessionId && { sessionId: roomScope.sessionId }),
  };
  return {
    workspaceId: run.workspaceId,
    task,
    trace,
    // Goes into the same array as the events above, so what the tool emits lands between its call
    // and its result.
    emit: (event) => void trace.push(event),
    signal,
    inputGate: inputGates,
    toolCallName: TOOL,
    createdArtifacts: new Map(),
    onCall: [],
    takeUp: () => [],
    verifierAttempts: new Map(),
  };
}
