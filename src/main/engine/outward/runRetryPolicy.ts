/*
 * Decides from the tools that a run names whether it may be repeated without asking. The names are
 * gathered from the playbook, its steps and the agent and looked up in the registry, where one
 * tool that acts outside is enough to refuse. The setting of the task is applied to the finished
 * policy and can only lower what that allows.
 */
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import type { RunRetryPolicy } from '#shared/schemas/runRetryPolicy.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { DEFAULT_MAX_VERIFIER_RETRIES } from '../constants.ts';

const MAX_NAMED_TOOLS = 5;

export interface RunTools {
  playbookRequiredTools?: readonly unknown[] | null | undefined;
  playbookSteps?: readonly { allowedTools?: readonly unknown[] | null; tool?: unknown }[] | null | undefined;
  agentTools?: readonly unknown[] | null | undefined;
}

/** The tools that a run names anywhere, each once. */
export function collectRunToolNames({
  playbookRequiredTools,
  playbookSteps,
  agentTools,
}: RunTools): string[] {
  const named = [
    ...(playbookRequiredTools ?? []),
    ...(playbookSteps ?? []).flatMap(({ allowedTools, tool }) => [...(allowedTools ?? []), tool]),
    ...(agentTools ?? []),
  ];
  // A step without a tool leaves `undefined` in the list, which goes out here with blanks and
  // other values.
  return [...new Set(named.filter((name) => typeof name === 'string' && name.trim() !== '') as string[])];
}

/** What may be repeated unasked in a run with these tools. A run that names none may use any. */
export function resolveRunRetryPolicy(toolNames: readonly string[]): RunRetryPolicy {
  const outward = toolNames.filter(actsOutside);
  const allowed = { autoRetryAllowed: true, maxVerifierRetries: DEFAULT_MAX_VERIFIER_RETRIES };
  // An empty list has no outward tools either, so its length must be checked as well, or it would
  // be allowed to retry.
  if (toolNames.length > 0 && outward.length === 0) {
    const isReading = toolNames.every((name) => toolRegistry.getSideEffectClass(name) !== 'write');
    return { profile: isReading ? 'read_only' : 'internal', ...allowed };
  }
  const tools = outward.slice(0, MAX_NAMED_TOOLS).map(bareToolName).join(', ');
  return {
    profile: 'side_effecting',
    autoRetryAllowed: false,
    maxVerifierRetries: 1,
    autoRetrySkipReason: `Interrupted — not resumed automatically because this run can send or change things outside Tavrin${tools && ` (${tools})`}. Check what it has done, then resume it.`,
  };
}

/** Also a tool of which nothing is known. */
export function actsOutside(name: string): boolean {
  const { resolved, def } = toolRegistry.resolveToolForDispatch(name);
  const effect = toolRegistry.getSideEffects(resolved);
  // A declared effect settles the matter alone: a tool with `internal_write` stays inside although
  // its class is `write`.
  if (effect) return !isReadOnlySideEffect(effect) && effect !== 'internal_write';
  return !def || toolRegistry.getSideEffectClass(resolved) === 'write';
}

/** The owner's own choice for the task goes before the general policy. */
export function applyConfiguredRetryPolicy(
  policy: RunRetryPolicy,
  configured: string | null | undefined,
): RunRetryPolicy {
  if (configured === 'none') return { ...policy, autoRetryAllowed: false, maxVerifierRetries: 0 };
  if (configured !== 'retry_once' || !policy.autoRetryAllowed) return policy;
  // A limit of 2 becomes 1, while one of 0 stays 0.
  return { ...policy, maxVerifierRetries: Math.min(policy.maxVerifierRetries, 1) };
}
