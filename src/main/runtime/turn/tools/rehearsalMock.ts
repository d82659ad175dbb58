import { toolRegistry, type ToolDefinition, type ToolExecutionContext } from '#main/tools/index.ts';
import { isReadOnlySideEffect, type SideEffectType } from '#shared/schemas/toolContract.ts';
import { turnServices } from '../plugins.ts';
import type { DispatchResult } from './runToolDispatch.ts';

/** Whatever is not known to be harmless is taken for a write. */
function assumedSideEffects(def: ToolDefinition, tool: string): SideEffectType | undefined {
  const declared = def.sideEffects ?? toolRegistry.getSideEffects(tool);
  if (toolRegistry.getSideEffectClass(tool) !== 'write') return declared;
  if (!declared) return 'external_write';
  return isReadOnlySideEffect(declared) ? 'internal_write' : declared;
}

/** In a rehearsal, the result that stands in for a call with consequences. */
export function maybeBuildRehearsalMock(
  { task, emit, trace }: ToolExecutionContext,
  def: ToolDefinition,
  tool: string,
  args: Record<string, unknown>,
  id: string,
): DispatchResult | undefined {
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
  const { mock, reason } = mocked;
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
