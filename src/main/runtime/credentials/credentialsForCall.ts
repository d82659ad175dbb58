import type { AgentTask } from '#main/contracts/agents.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { isBrowserToolName } from '#shared/browser/tools.ts';
import { describePlaces, pendingEgressApprovals, receiverOf } from './egressApprovals.ts';
import { namesOtherNetworkAddress } from './hosts.ts';
import { injectCredentials } from './injectCredentials.ts';
import { collectCredentialNames } from './textsOf.ts';

/**
 * Whether references in the tool's arguments stand for their values. What stays inside Tavrin, a document or the
 * inputs of a run, keeps the reference: the value would be stored in the clear. So does a custom tool, which reaches
 * nothing outside and could only give the model the value in another form. The browser puts in its own values,
 * because only it knows which page they go to.
 */
export function takesCredentials(name: string, { sideEffects }: ToolDefinition): boolean {
  if (isBrowserToolName(name) || name === 'run_playbook') return false;
  if (name.startsWith('mcp_')) return true;
  return sideEffects?.startsWith('external_') === true || sideEffects === 'financial';
}

/** The arguments with which the tool runs, or why it must not run. */
export function withCredentials(
  task: AgentTask,
  toolName: string,
  definition: ToolDefinition,
  args: Record<string, unknown>,
): { args: Record<string, unknown> } | { refusal: string } {
  if (collectCredentialNames(args).length === 0) return { args };
  if (namesOtherNetworkAddress(args)) {
    return {
      refusal:
        'Saved credentials are only sent to http and https addresses, and these arguments name another kind. Nothing was sent.',
    };
  }
  const [pending] = pendingEgressApprovals(task.workspaceId, args, receiverOf(toolName, definition, args));
  if (pending) {
    return {
      refusal: `Credential "${pending.name}" is not approved for ${describePlaces(pending)}. Nothing was sent.`,
    };
  }
  const filled = injectCredentials(task.workspaceId, args, {
    toolName,
    registerSecret(label, value) {
      task.secretsAccessed ??= new Map();
      task.secretsAccessed.set(value, `[REDACTED:${label}]`);
    },
  });
  if (filled.unresolved.length > 0) {
    return {
      refusal: `There is no saved value for ${filled.unresolved.join(', ')}. Ask the owner to add it in Settings > Credentials.`,
    };
  }
  return { args: filled.args };
}
