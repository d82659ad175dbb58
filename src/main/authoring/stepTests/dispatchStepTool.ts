/*
 * Decides whether a tested step may call its tool, makes the call, and names the result.
 * `dispatchStepTool` resolves the tool name, looks up its side-effect class, then skips or
 * executes; exceptions end as a `failed` outcome. `deriveDispatchMode` puts a label on a test from
 * its mode, skip reason and error text, and `resolveMockOutput` supplies the output where no call
 * is made.
 */
import { mcpBridge, qualifiedToolName } from '#main/connections/index.ts';
import { executeRehearsalStep } from '#main/runtime/index.ts';
import { REHEARSES_ITSELF, toolRegistry, type SideEffectClass } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { DispatchMode, SkippedReason } from '#shared/schemas/stepTest.ts';
import type { StepRow } from '../steps/stepRows.ts';
import { stagingScopeOf, type Args } from './inputs.ts';
import { truncateForResult } from './outputs.ts';

export type DispatchOutcome =
  | { kind: 'ok'; output: unknown }
  | { kind: 'skipped'; reason: SkippedReason }
  | { kind: 'failed'; error: string };

type Bound = Pick<PhysicalStep, 'toolName' | 'connectionId'>;

export const notRegistered = (toolName = ''): string => `Tool "${toolName}" is not registered`;
/**
 * Recognises the text of `notRegistered`, and `deriveDispatchMode` depends on it: change the
 * wording in both or such tests are labelled `live`.
 */
export const isNotRegistered = (error = ''): boolean => /Tool ".*" is not registered/.test(error);

/** The name under which the step's tool is called. A step that names its connection never falls to another. */
export function resolveStepTool({ toolName, connectionId }: Bound): string | undefined {
  if (!toolName || toolName.startsWith('__')) return undefined;
  // For tool `search` of connection `c1` the qualified name is taken if the bridge knows it, else
  // plain `search` if the registry has exactly that, else nothing. A name that already starts with
  // `mcp_` skips this branch, even with a connection given.
  if (connectionId && !toolName.startsWith('mcp_')) {
    const qualified = qualifiedToolName(connectionId, toolName);
    if (mcpBridge.findMcpToolEntry(qualified)) return qualified;
    return toolRegistry.get(toolName) && toolName;
  }
  const { resolved, def } = toolRegistry.resolveToolForDispatch(toolName);
  // The registry has an answer for every name that looks like a connection's.
  const isInvented = resolved.startsWith('mcp_') && !mcpBridge.findMcpToolEntry(resolved);
  return def && !isInvented ? resolved : undefined;
}

/** What is not known to be harmless is a write. */
export function sideEffectOf(toolName: string | undefined, connectionId?: string): SideEffectClass {
  const resolved = resolveStepTool({ toolName, connectionId });
  return resolved ? toolRegistry.getSideEffectClass(resolved) : 'write';
}

export interface StepCall {
  workspaceId: string;
  authoringSessionId: string;
  runId: string;
  toolArgs: Args;
  /** Web addresses that the steps before it have found. */
  givenAddresses?: string[];
  confirmWrite?: boolean | undefined;
  signal?: AbortSignal | undefined;
}

/** The only place where a test calls a tool. Never throws. */
export async function dispatchStepTool(step: PhysicalStep, call: StepCall): Promise<DispatchOutcome> {
  // The remaining fields are spread into the call below, so a field added to `StepCall` is passed
  // on without further change.
  const { confirmWrite, signal, ...ofCall } = call;
  try {
    const toolName = resolveStepTool(step);
    if (!toolName) return { kind: 'failed', error: notRegistered(step.toolName) };
    const sideEffect = toolRegistry.getSideEffectClass(toolName);
    const approved = confirmWrite === true;
    // Stands before the question of approval: an event tool is skipped even when writes are
    // confirmed.
    if (sideEffect === 'event') return { kind: 'skipped', reason: 'event_only_tool' };
    // Whatever is not a plain read needs `confirmWrite` to be exactly `true`; an absent value is a
    // no.
    if (sideEffect !== 'read' && !approved) return { kind: 'skipped', reason: 'requires_confirm_write' };

    // Each call gets a fresh id, while the parent scope is derived from the session and not from
    // the run.
    const { outcome, output, errorMessage } = await executeRehearsalStep({
      ...ofCall,
      toolName,
      approved,
      callId: generateId(),
      parentScopeId: stagingScopeOf(call.authoringSessionId),
      ...(signal && { signal }),
    });
    if (outcome === 'ok') return { kind: 'ok', output: truncateForResult(output) };
    const unexplained =
      outcome === 'denied' ? 'tool denied by permission guard' : `"${step.toolName}" failed`;
    // The tool's own message goes first; the fallback at least tells a denial from other failures.
    return { kind: 'failed', error: errorMessage ?? unexplained };
  } catch (error) {
    return { kind: 'failed', error: messageOf(error) };
  }
}

/**
 * The order matters: a mocked test is `mocked` whatever else it carries, then the skip reasons
 * count, then the error text. A test that failed with some other error is still `live`.
 */
export function deriveDispatchMode(test: {
  mode?: 'real' | 'mock' | undefined;
  skippedReason?: SkippedReason | undefined;
  errorMessage?: string | undefined;
}): DispatchMode {
  if (test.mode === 'mock') return 'mocked';
  if (test.skippedReason === 'event_only_tool') return 'skipped_event_only';
  if (test.skippedReason === 'requires_confirm_write') return 'skipped_needs_confirm';
  return isNotRegistered(test.errorMessage) ? 'not_registered' : 'live';
}

const MOCKED = {
  mocked: true,
  note: 'Step skipped via Mock this step. Planner-supplied preview was unavailable.',
};

export function resolveMockOutput(
  { mockOutputJson }: Pick<StepRow, 'mockOutputJson'>,
  { toolName = '' }: PhysicalStep,
): unknown {
  const sample = toolRegistry.get(toolName)?.mockResponse;
  // The step's stored output goes first, then the tool's sample, then the general note. `??` keeps
  // stored values such as 0, false or an empty string. `REHEARSES_ITSELF` is a marker and must not
  // be shown as output.
  return mockOutputJson ?? (sample === REHEARSES_ITSELF ? undefined : sample) ?? MOCKED;
}
