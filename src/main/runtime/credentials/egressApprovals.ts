import { approveCredentialHost, getApprovedHosts } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { askOwner, CannotAskOwnerError, readApproval } from '../turn/askOwner.ts';
import type { Turn } from '../turn/turn.ts';
import { extractHosts } from './hosts.ts';
import { collectCredentialNames } from './textsOf.ts';

const log = createLogger('credential-egress');

/** Whether a credential only goes to hosts that the owner approved for it. */
export const CREDENTIAL_EGRESS_BINDING_ENABLED = true;

export interface PendingEgressApproval {
  name: string;
  hosts: string[];
}

/** The credentials of a call that would go to hosts which are not approved for them. */
export function pendingEgressApprovals(workspaceId: string, args: unknown): PendingEgressApproval[] {
  const destinations = CREDENTIAL_EGRESS_BINDING_ENABLED ? extractHosts(args) : [];
  if (destinations.length === 0) return [];
  return collectCredentialNames(args).flatMap((name) => {
    const approved = new Set(getApprovedHosts(workspaceId, name));
    const hosts = destinations.filter((host) => !approved.has(host));
    return hosts.length > 0 ? [{ name, hosts }] : [];
  });
}

/** Asks the owner for one credential's new destinations. Answers why not, or nothing when they approved. */
export async function requestEgressApproval(
  turn: Turn,
  { name, hosts }: PendingEgressApproval,
  toolName: string,
): Promise<string | undefined> {
  const { workspaceId, runId, unattended, isSubAgent } = turn.task;
  const places = hosts.join(', ');
  if (unattended) {
    log.warn({ credentialName: name, hosts, toolName }, 'Unattended run may not send a credential there');
    return (
      `Blocked: this scheduled run tried to send credential "${name}" to ${places}, which has not been approved ` +
      'for it. Approve the destination in Settings > Credentials, then re-run.'
    );
  }
  if (isSubAgent) {
    return `Credential "${name}" may not be sent to ${places} yet, and you cannot ask for it. Say so in your answer.`;
  }
  let answer: string | null;
  try {
    answer = await askOwner(turn, {
      panelType: 'credential_egress_approval',
      props: { credentialName: name, hosts, toolName },
      gateKind: 'credential_egress_approval',
    });
  } catch (error) {
    if (error instanceof CannotAskOwnerError) return error.message;
    throw error;
  }
  if (!readApproval(answer).approved) return `Sending credential "${name}" to ${places} was declined.`;
  for (const host of hosts) {
    approveCredentialHost(workspaceId, name, host, { source: 'user_approval', ...(runId && { runId }) });
  }
  return undefined;
}
