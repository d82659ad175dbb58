import { and, eq } from 'drizzle-orm';
import { credentialHostBindings, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('credential-egress');

/** A host as approvals keep and compare it: lower case, without port or trailing dots. */
export function normalizeHost(host: string): string {
  const text = host.trim().toLowerCase();
  const [bare = ''] = text.startsWith('[') ? text.split(/(?<=\])/, 1) : text.split(':', 1);
  return bare.replace(/\.+$/, '');
}

/** Who is handed the arguments of a call, whatever hosts they name. */
export interface CredentialReceiver {
  kind: 'connection' | 'tool';
  /** The connection's id, or the name of the built-in tool. */
  id: string;
}

/** Kept among the hosts, none of which has a slash in its name. */
const receiverKey = ({ kind, id }: CredentialReceiver): string => `${kind}/${id}`;

/** The hosts to which a credential may be sent. None means nowhere, also when the lookup fails. */
export const getApprovedHosts = (workspaceId: string, credentialName: string): string[] =>
  approvedDestinations(workspaceId, credentialName).filter((destination) => !destination.includes('/'));

export const isReceiverApproved = (
  workspaceId: string,
  credentialName: string,
  receiver: CredentialReceiver,
): boolean => approvedDestinations(workspaceId, credentialName).includes(receiverKey(receiver));

function approvedDestinations(workspaceId: string, credentialName: string): string[] {
  try {
    return getDb()
      .select({ host: credentialHostBindings.host })
      .from(credentialHostBindings)
      .where(belongsTo(workspaceId, credentialName))
      .all()
      .map((row) => row.host);
  } catch (error) {
    log.warn({ err: error, credentialName }, 'egress binding lookup failed — treating as unbound');
    return [];
  }
}

export interface HostApproval {
  /** `declared`: the credential was saved for this site. `user_approval`: the owner was asked. */
  source: 'user_approval' | 'declared';
  runId?: string;
}

/** A host approved before keeps its first approval. */
export function approveCredentialHost(
  workspaceId: string,
  credentialName: string,
  host: string,
  approval: HostApproval,
): void {
  const normalized = normalizeHost(host);
  if (normalized) approve(workspaceId, credentialName, normalized, approval);
}

export function approveCredentialReceiver(
  workspaceId: string,
  credentialName: string,
  receiver: CredentialReceiver,
  approval: HostApproval,
): void {
  approve(workspaceId, credentialName, receiverKey(receiver), approval);
}

function approve(
  workspaceId: string,
  credentialName: string,
  host: string,
  { source, runId }: HostApproval,
): void {
  getDb()
    .insert(credentialHostBindings)
    .values({
      workspaceId,
      credentialName,
      host,
      source,
      approvedAt: timestamp(),
      originRunId: runId ?? null,
    })
    .onConflictDoNothing()
    .run();
  log.info({ credentialName, host, source }, 'credential egress approved');
}

export function revokeHostBindings(workspaceId: string, credentialName: string): void {
  getDb().delete(credentialHostBindings).where(belongsTo(workspaceId, credentialName)).run();
}

function belongsTo(workspaceId: string, credentialName: string) {
  return and(
    eq(credentialHostBindings.workspaceId, workspaceId),
    eq(credentialHostBindings.credentialName, credentialName),
  );
}
