import { inputGates } from '#main/contracts/inputGates.ts';
import { createLogger } from '#main/log/index.ts';
import type { LlmToolCall } from '#main/models/index.ts';
import { roomSources } from '#main/rooms/directory/index.ts';
import { toolRegistry, type ToolExecutionContext } from '#main/tools/index.ts';
import type { ToolOutcome } from '#shared/schemas/agentEvent.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import {
  pendingEgressApprovals,
  receiverOf,
  requestEgressApproval,
} from '../../credentials/egressApprovals.ts';
import { takesCredentials } from '../../credentials/credentialsForCall.ts';
import { isGivenAddress } from '../../guards/webAddresses.ts';
import type { OpenTurn } from '../openTurn.ts';
import { evaluateAuthoringModeGuard } from '../../context/offer/authoringMode.ts';
import { keepUnfinished } from '../keepUnfinished.ts';
import { turnHooks } from '../plugins.ts';
import { withOwnerChanges } from '../ownerChanges.ts';
import { repairToolFailure } from '../repairToolFailure.ts';
import { readingOn } from '../../trackers/staging/readingOn.ts';
import { textsRead } from '../passagesOf.ts';
import { runHooks } from '../runHooks.ts';
import type { TurnToolCall, TurnToolResult } from '../turn.ts';
import { approveTool } from './approveTool.ts';
import { resolveToolName } from './resolveToolName.ts';
import { answered, runToolDispatch, type DispatchResult } from './runToolDispatch.ts';
import { smartTruncateToolResult } from './smartTruncateToolResult.ts';
import { takeUpTools } from '../takeUpTools.ts';
import { toolDenier } from '../../desk/toolDenier.ts';
import { permissionsFor } from './permissionsFor.ts';
import { readToolArgs } from './readToolArgs.ts';

const log = createLogger('agent-runtime');

const PLAN_ALREADY_SEEDED = {
  success: true,
  seeded: true,
  message:
    'Plan already established from the compiled playbook steps. Use update_plan(index, status) to mark progress; ' +
    'do not replace the plan.',
};

const OVERTAKEN =
  'Not done, and the owner was not asked: they declined the call before this one and have written since. Read that first.';

const refusal = (error: string, outcome: ToolOutcome = 'denied', heldBack = false): DispatchResult => ({
  output: { error, ...(heldBack && { heldBack }) },
  durationMs: 0,
  outcome,
  errorMessage: error,
});

/**
 * One tool call of the model, from its announcement to the text that the model reads. Whatever goes wrong with
 * the tool is told to the model; only the end of the turn itself is thrown.
 */
export async function executeTool(turn: OpenTurn, requested: LlmToolCall): Promise<string> {
  const { task, signal } = turn;
  if (task.emailScope || task.channelContext) {
    throw new Error('Tools are unavailable in project-scoped communication turns');
  }
  signal.throwIfAborted();
  const { id, name: requestedName } = requested;
  const prepared = { name: requestedName, input: boundSourceSearch(turn, requested) };
  await runHooks(turn, 'prepareCall', (hooks) => hooks.prepareCall?.(turn, prepared));

  turn.runningCalls.set(id, { tool: requestedName, startedAt: undefined });
  const repeats = task.callsToBegin?.find((begun) => begun.id === id)?.repeats;
  turn.report({
    type: 'tool_call',
    tool: requestedName,
    input: prepared.input,
    id,
    ...(repeats && { repeats }),
  });

  let call: TurnToolCall | undefined;
  let result: DispatchResult;
  try {
    const resolved = resolveCall(turn, id, prepared);
    if ('output' in resolved) {
      result = resolved;
    } else {
      call = resolved;
      result = isOvertaken(turn, call) ? refusal(OVERTAKEN, 'rejected') : await runCall(turn, call);
    }
  } catch (error) {
    signal.throwIfAborted();
    log.warn({ err: error, tool: requestedName }, 'Tool call failed');
    result = refusal(turn.redact(error instanceof Error ? error.message : String(error)), 'error');
  }
  signal.throwIfAborted();

  const tool = call?.name ?? requestedName;
  const { output, durationMs, outcome, errorMessage } = result;
  const declined = outcome === 'rejected' && turn.runningCalls.get(id)?.declined;
  turn.runningCalls.delete(id);
  if (!result.announced) {
    turn.report({
      type: 'tool_result',
      tool,
      output,
      durationMs,
      outcome,
      id,
      ...(declined && { declined }),
    });
  }
  if (!call) return toText(output);
  if (mayChange(call)) keepUnfinished(turn);

  const told: TurnToolResult = { output, outcome, durationMs, error: errorMessage, forModel: output };
  const done = call;
  await runHooks(turn, 'afterTool', (hooks) => hooks.afterTool?.(turn, done, told));
  await repairToolFailure(turn, done, told);
  const text = smartTruncateToolResult(toText(turn.redact(told.forModel)), {
    preserveFull: done.definition.preserveFullResult === true,
    readOn: readingOn(turn, done),
  });
  return withOwnerChanges(turn.trace, id, text);
}

/**
 * "No, only until the 7th": of three mails that say the 8th the owner declines the first. The other two were written
 * before he said it, so he is not asked to send them. Nor has he declined them: those people still wait for a mail.
 */
const isOvertaken = (turn: OpenTurn, call: TurnToolCall): boolean =>
  turn.hasDeclined && turn.hasMessages() && mayChange(call);

const mayChange = ({ sideEffects }: TurnToolCall): boolean =>
  !(sideEffects && isReadOnlySideEffect(sideEffects));

const toText = (output: unknown): string =>
  typeof output === 'string' ? output : (JSON.stringify(output) ?? '');

/** Rooms go through their sources a limited number of items at a time. */
function boundSourceSearch(turn: OpenTurn, { name: toolName, input }: LlmToolCall): Record<string, unknown> {
  const args = structuredClone(input);
  const { workspaceId, agentId, userMessage: request = '', roomScope } = turn.task;
  const bounded = roomSources.enforceProgramWorkSourceLimit({
    workspaceId,
    agentId,
    toolName,
    args,
    request,
    roomScope,
  });
  if (bounded.changed)
    log.info({ tool: toolName, limit: bounded.limit }, 'Applied Program bounded-source limit');
  return bounded.args;
}

/** The call under its tool's own name, or the answer to a call that goes no further. */
function resolveCall(
  turn: OpenTurn,
  id: string,
  { name: requestedName, input }: { name: string; input: Record<string, unknown> },
): TurnToolCall | DispatchResult {
  const { task } = turn;
  if (requestedName === 'create_plan' && task.compiledPlanProgress && task.compiledSteps?.length) {
    return { output: PLAN_ALREADY_SEEDED, durationMs: 0, outcome: 'ok' };
  }
  const resolved = resolveToolName(requestedName, input);
  if ('refusal' in resolved) return refusal(resolved.refusal);
  const { name, definition, reason } = resolved;
  if (name !== requestedName) {
    log.info({ declared: requestedName, actual: name, reason }, 'Tool name resolved');
    turn.report({ type: 'plan_deviation', declaredTool: requestedName, actualTool: name });
  }
  const mode = evaluateAuthoringModeGuard(definition, task.authoringSessionId);
  const denied = toolDenier(task)(name) ?? (mode.blocked ? mode.block.reason : whyOutOfReach(turn, name));
  if (denied) return refusal(denied);
  // Nobody is asked about a call that would fail anyway, and what is shown to the owner is what the tool gets.
  const { args, fault, coercions } = readToolArgs(task.workspaceId, name, definition, input);
  if (coercions.length > 0) turn.report({ type: 'tool_arg_coerced', tool: name, coercions });
  if (fault) return refusal(fault, 'error');
  return {
    id,
    name,
    requestedName,
    input: args,
    definition,
    sideEffects: toolRegistry.getSideEffects(name),
  };
}

/** A model may call what it could have taken up, though it has not; a built-in tool that does not exist here stays out. */
function whyOutOfReach({ tools, onCall }: OpenTurn, name: string): string | undefined {
  const isWithin = [...tools, ...onCall].some((tool) => tool.name === name) || /^(?:mcp|custom)_/.test(name);
  return isWithin ? undefined : `The tool "${name}" is not available for this work.`;
}

async function runCall(turn: OpenTurn, call: TurnToolCall): Promise<DispatchResult> {
  const { task } = turn;
  const { definition, input, name } = call;
  const keep = () => mayChange(call) && keepUnfinished(turn);
  // Nobody is asked for a yes that comes to nothing.
  const answer = definition.refusalOf?.(input, toolContext(turn, name));
  if (answer) return answered(answer, 0, 'error');
  keep();
  const verdict = await askGuards(turn, call);
  if (verdict && 'output' in verdict) return verdict;
  if (!verdict?.approved) {
    const refused = await approveTool(turn, call);
    if (refused) return refusal(refused, 'rejected', task.unattended);
  }
  if (takesCredentials(call.name, call.definition)) {
    const receiver = receiverOf(call.name, call.definition, call.input);
    for (const pending of pendingEgressApprovals(task.workspaceId, call.input, receiver)) {
      const refused = await requestEgressApproval(turn, pending, call.name);
      if (refused) return refusal(refused, 'rejected', task.unattended);
    }
  }
  turn.signal.throwIfAborted();
  const noteActs = (acts: boolean) => {
    turn.runningCalls.set(call.id, { tool: call.name, startedAt: acts ? Date.now() : undefined });
    keep();
  };
  noteActs(true);
  return runToolDispatch({
    toolName: call.name,
    toolArgs: call.input,
    callId: call.id,
    ctx: { ...toolContext(turn, call.name), approved: verdict?.approved, noteActs },
    agentPermissions: permissionsFor(task, call.name),
    enabledSkills: task.enabledSkills,
  });
}

/** The first guard that refuses or answers ends the call. */
async function askGuards(
  turn: OpenTurn,
  call: TurnToolCall,
): Promise<DispatchResult | { approved: true } | undefined> {
  let approved = false;
  for (const hooks of turnHooks) {
    turn.signal.throwIfAborted();
    try {
      const verdict = await hooks.beforeTool?.(turn, call);
      if (!verdict) continue;
      if ('refuse' in verdict) return refusal(verdict.refuse, verdict.outcome, verdict.heldBack);
      if ('answer' in verdict) return { output: verdict.answer, durationMs: 0, outcome: 'ok' };
      approved = true;
    } catch (err) {
      turn.signal.throwIfAborted();
      log.warn({ err, hook: hooks.name, tool: call.name }, 'Turn guard failed');
      if (hooks.mustAnswer) {
        return refusal(`"${call.name}" could not be checked and was not done. Say so in your answer.`);
      }
    }
  }
  return approved ? { approved } : undefined;
}

function toolContext(turn: OpenTurn, toolCallName: string): ToolExecutionContext {
  const { task, emit, trace, signal, createdArtifacts, verifierAttempts } = turn;
  return {
    workspaceId: task.workspaceId,
    task,
    emit,
    trace,
    signal,
    inputGate: inputGates,
    noteDeclined: turn.noteDeclined,
    isGivenAddress: (url) => isGivenAddress(turn, url),
    textsRead: () => textsRead(turn),
    onCall: turn.onCall,
    takeUp: (names, connectionTools) => takeUpTools(turn, names, connectionTools),
    authoringSessionId: task.authoringSessionId,
    toolCallName,
    createdArtifacts,
    verifierAttempts,
  };
}
