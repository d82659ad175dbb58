import {
  approveCredentialHost,
  approveCredentialReceiver,
  credentialHome,
  getApprovedHosts,
  isCredentialOfConnection,
  isReceiverApproved,
  mcpBridge,
  parseConnectionId,
  type CredentialReceiver,
} from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { askOwner, readApproval } from '../turn/askOwner.ts';
import type { Turn } from '../turn/turn.ts';
import { extractHosts, namesOtherNetworkAddress } from './hosts.ts';
import { collectCredentialNames } from './textsOf.ts';

const log = createLogger('credential-egress');

/** Whether a credential only goes to hosts that the owner approved for it. */
export const CREDENTIAL_EGRESS_BINDING_ENABLED = true;

export interface PendingEgressApproval {
  name: string;
  hosts: string[];
  /** When the one who is handed the call has never had this credential either. */
  receiver?: CredentialReceiver;
}

/**
 * Who gets to see the arguments, whatever hosts they name: an approved address beside a secret says nothing of the
 * service that reads both. Undefined for a built-in tool that goes to its `url` itself.
 */
export function receiverOf(
  toolName: string,
  { inputSchema: { properties } }: ToolDefinition,
  args: Record<string, unknown>,
): CredentialReceiver | undefined {
  const takes = (field: string) => isRecord(properties) && field in properties;
  const connectionId = takes('connection_id') ? args.connection_id : parseConnectionId(toolName);
  if (typeof connectionId === 'string') return { kind: 'connection', id: connectionId };
  if (takes('url') && extractHosts(args.url).length > 0) return undefined;
  return { kind: 'tool', id: toolName };
}

/** The saved credentials of a call that would go where they are not approved. */
export function pendingEgressApprovals(
  workspaceId: string,
  args: unknown,
  receiver?: CredentialReceiver,
): PendingEgressApproval[] {
  const names = CREDENTIAL_EGRESS_BINDING_ENABLED ? collectCredentialNames(args) : [];
  // No answer could let such a call go.
  if (names.length === 0 || namesOtherNetworkAddress(args)) return [];
  const destinations = extractHosts(args);
  return names.flatMap((name) => {
    const home = credentialHome(workspaceId, name);
    if (home === null) return [];
    const approved = new Set(getApprovedHosts(home, name));
    const hosts = destinations.filter((host) => !approved.has(host));
    if (receiver && !mayReceive(home, name, receiver)) return [{ name, hosts, receiver }];
    return hosts.length > 0 ? [{ name, hosts }] : [];
  });
}

const mayReceive = (home: string, name: string, receiver: CredentialReceiver): boolean =>
  isReceiverApproved(home, name, receiver) ||
  (receiver.kind === 'connection' && isCredentialOfConnection(name, receiver.id));

const shownName = ({ kind, id }: CredentialReceiver): string =>
  kind === 'connection' ? mcpBridge.connectionDisplayName(id) : id;

/** Where a credential would go, as a part of a sentence. */
export const describePlaces = ({ hosts, receiver }: PendingEgressApproval): string =>
  [...(receiver ? [`the ${receiver.kind} "${shownName(receiver)}"`] : []), ...hosts].join(', ');

/** Asks the owner for one credential's new destinations. Answers why not, or nothing when they approved. */
export async function requestEgressApproval(
  turn: Turn,
  pending: PendingEgressApproval,
  toolName: string,
): Promise<string | undefined> {
  const { workspaceId, runId, unattended, isSubAgent } = turn.task;
  const { name, hosts, receiver } = pending;
  const places = describePlaces(pending);
  if (unattended) {
    log.warn({ credentialName: name, hosts, toolName }, 'Unattended run may not send a credential there');
    const advice = receiver
      ? 'Use it there once in a chat and approve it, then re-run.'
      : 'Approve the destination in Settings > Credentials, then re-run.';
    return `Blocked: this scheduled run tried to send credential "${name}" to ${places}, which has not been approved for it. ${advice}`;
  }
  if (isSubAgent) {
    return `Credential "${name}" may not be sent to ${places} yet, and you cannot ask for it. Say so in your answer.`;
  }
  const answer = await askOwner(turn, {
    panelType: 'credential_egress_approval',
    props: {
      credentialName: name,
      hosts,
      toolName,
      ...(receiver && { receiver: { kind: receiver.kind, name: shownName(receiver) } }),
    },
    gateKind: 'credential_egress_approval',
  });
  if (!readApproval(answer).approved) return `Sending credential "${name}" to ${places} was declined.`;
  // Looked up again: an approval must not wait for a later credential of the name of one deleted meanwhile.
  const home = credentialHome(workspaceId, name);
  if (home === null) return undefined;
  const approval = { source: 'user_approval', ...(runId && { runId }) } as const;
  for (const host of hosts) approveCredentialHost(home, name, host, approval);
  if (receiver) approveCredentialReceiver(home, name, receiver, approval);
  return undefined;
}
