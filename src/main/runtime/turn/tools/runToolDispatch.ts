import { eq } from 'drizzle-orm';
import { parseConnectionId } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import {
  evaluateMcpPermission,
  evaluatePermission,
  toolRegistry,
  type PermissionDecision,
  type ToolDefinition,
  type ToolExecutionContext,
} from '#main/tools/index.ts';
import type { AgentEvent, ToolOutcome } from '#shared/schemas/agentEvent.ts';
import { isRecord } from '#shared/isRecord.ts';
import { isReadOnlySideEffect, type SideEffectType } from '#shared/schemas/toolContract.ts';
import { takesCredentials, withCredentials } from '../../credentials/credentialsForCall.ts';
import { redactError, redactText, redactValue } from '../../events/secrets.ts';
import { ERROR_META_MAX_CHARS } from '../../limits.ts';
import { turnServices } from '../plugins.ts';
import { observeBefore } from './lifecycleObservers.ts';
import { readToolArgs } from './readToolArgs.ts';

export interface DispatchInput {
  toolName: string;
  toolArgs: Record<string, unknown>;
  callId: string;
  ctx: ToolExecutionContext;
  agentPermissions?: readonly string[] | undefined;
  enabledSkills?: readonly string[] | undefined;
}

export interface DispatchResult {
  /** Without the task's secrets. */
  output: unknown;
  durationMs: number;
  outcome: ToolOutcome;
  errorMessage?: string;
  /** The result has already been announced. */
  announced?: boolean;
}

/** The one way to a tool, for turns and rehearsals alike. Its observers see every call that names a tool. */
export async function runToolDispatch(input: DispatchInput): Promise<DispatchResult> {
  const { toolName, callId, ctx } = input;
  const { task } = ctx;
  const { resolved, def } = toolRegistry.resolveToolForDispatch(toolName);
  if (!def) return failure(`Tool "${toolName}" is not registered`);

  const sideEffects = toolRegistry.getSideEffects(resolved);
  const observation = observeBefore({
    kind: 'tool_dispatch',
    workspaceId: ctx.workspaceId,
    runId: task.runId,
    callId,
    meta: {
      tool: resolved,
      ...(resolved !== toolName && { requestedTool: toolName }),
      argKeys: Object.keys(input.toolArgs),
      ...(sideEffects && { sideEffects }),
      runMode: task.runMode ?? 'normal',
      ...(task.stepId && { taskStepId: task.stepId }),
      ...(ctx.authoringSessionId && { authoringSessionId: ctx.authoringSessionId }),
    },
  });
  const forRecord = (message: string) =>
    redactText(message, task.secretsAccessed).slice(0, ERROR_META_MAX_CHARS);

  try {
    const result = await dispatch(input, resolved, def);
    const { outcome, durationMs, errorMessage } = result;
    void observation.after({
      tool: resolved,
      outcome,
      durationMs,
      ...(errorMessage && { errorMessage: forRecord(errorMessage) }),
    });
    return result;
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    void observation.error({ tool: resolved, message: forRecord(message) });
    // It is logged and stored from here on, and tools like to name the address that they could not reach.
    throw redactError(error, task.secretsAccessed);
  }
}

const failure = (message: string, outcome: ToolOutcome = 'error', durationMs = 0): DispatchResult => ({
  output: { error: message },
  durationMs,
  outcome,
  errorMessage: message,
});

async function dispatch(input: DispatchInput, name: string, def: ToolDefinition): Promise<DispatchResult> {
  const { ctx, callId } = input;
  const { task } = ctx;
  const permission = permissionFor(input, name, def);
  if (permission.decision === 'deny') return failure(permission.reason, 'denied');

  const read = readToolArgs(ctx.workspaceId, name, def, input.toolArgs);
  if (read.coercions.length > 0)
    report(ctx, { type: 'tool_arg_coerced', tool: name, coercions: read.coercions });
  if (read.fault) return failure(read.fault);
  let { args } = read;

  const mock = maybeBuildRehearsalMock({ ...ctx, toolCallName: name }, def, name, args, callId);
  if (mock) return mock;

  if (takesCredentials(name, def)) {
    const filled = withCredentials(task, name, def, args);
    if ('refusal' in filled) return failure(filled.refusal, 'denied');
    args = filled.args;
  }

  ctx.signal?.throwIfAborted();
  let failedAs: ToolOutcome = 'error';
  const noteDeclined = () => {
    failedAs = 'rejected';
    ctx.noteDeclined?.();
  };
  const redact = (text: string) => redactText(text, task.secretsAccessed);
  const startedAt = performance.now();
  const output = redactValue(
    await def.execute(args, { ...ctx, toolCallName: name, noteDeclined, redact }),
    task.secretsAccessed,
  );
  return answered(output, Math.round(performance.now() - startedAt), failedAs);
}

export function answered(output: unknown, durationMs: number, failedAs: ToolOutcome): DispatchResult {
  const error = isRecord(output) && typeof output.error === 'string' ? output.error.trim() : '';
  if (!error) return { output, durationMs, outcome: 'ok' };
  return { output, durationMs, outcome: failedAs, errorMessage: error };
}

/** Whatever is not known to be harmless is taken for a write. */
function assumedSideEffects(def: ToolDefinition, tool: string): SideEffectType | undefined {
  const declared = def.sideEffects ?? toolRegistry.getSideEffects(tool);
  if (toolRegistry.getSideEffectClass(tool) !== 'write') return declared;
  if (!declared) return 'external_write';
  return isReadOnlySideEffect(declared) ? 'internal_write' : declared;
}

/** In a rehearsal, the result that stands in for a call with consequences. */
function maybeBuildRehearsalMock(
  context: ToolExecutionContext,
  def: ToolDefinition,
  tool: string,
  args: Record<string, unknown>,
  id: string,
): DispatchResult | undefined {
  const { task, emit, trace } = context;
  if (task.runMode !== 'rehearsal') return undefined;
  const { resolveRehearsalMock } = turnServices;
  if (!resolveRehearsalMock) {
    if (toolRegistry.getSideEffectClass(tool) !== 'write') return undefined;
    const error = `"${tool}" changes something, so it was not run in this rehearsal.`;
    return { output: { error }, durationMs: 0, outcome: 'denied', errorMessage: error };
  }
  const sideEffects = assumedSideEffects(def, tool);
  const mocked = resolveRehearsalMock({
    runMode: task.runMode,
    def: { ...def, ...(sideEffects && { sideEffects }) },
    toolName: tool,
  });
  if (!mocked) return undefined;
  const { reason } = mocked;
  const rehearsed = def.rehearse?.(args, context) ?? { output: mocked.mock, acts: true };
  if (!rehearsed.acts) return answered(rehearsed.output, 0, 'error');
  const mock = rehearsed.output;
  const events = [
    { type: 'tool_rehearsal_mock', tool, wouldHaveExecutedWith: args, reason, id },
    { type: 'tool_result', tool, output: mock, durationMs: 0, outcome: 'ok', id },
  ] as const;
  for (const event of events) {
    emit(event);
    trace.push(event);
  }
  return { output: mock, durationMs: 0, outcome: 'ok', announced: true };
}

function permissionFor(
  { agentPermissions = [], enabledSkills }: DispatchInput,
  name: string,
  def: ToolDefinition,
): PermissionDecision {
  if (!name.startsWith('mcp_')) return evaluatePermission(name, agentPermissions, def.permissionCategory);
  const connectionId = parseConnectionId(name);
  const connection =
    connectionId &&
    getDb()
      .select({ skill: connections.skill })
      .from(connections)
      .where(eq(connections.id, connectionId))
      .get();
  return evaluateMcpPermission(name, enabledSkills, connection ? connection.skill : undefined);
}

function report(ctx: ToolExecutionContext, event: AgentEvent): void {
  ctx.emit(event);
  ctx.trace.push(event);
}
