/*
 * Derives what a pack needs from its definition and compares that with the connections and keys of
 * the workspace. Needs are worked out anew on each call: one for a recommended connection, one for
 * a source with a key field. The quick path reads stored state and rolls the findings up into a
 * status, and the checks for a missing key build on it. The other path tests a single need and
 * really connects where that need is a connection. Both use the same derivation, so an item's id
 * from the first path can be passed to the second.
 */
import {
  findBuiltinConnection,
  findTemplate,
  friendlyError,
  getAuthCredential,
  getWorkspaceLevelSourceCredential,
  isPlatformManagedSource,
  managedSourceProblem,
  mcpBridge,
} from '#main/connections/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { getSolutionPack } from '#shared/packs/catalog.ts';
import type { SolutionPack } from '#shared/packs/solutionPack.ts';

/**
 * The fixed part of a requirement, known from the pack alone; whether it is met comes separately
 * as a `Finding`.
 */
interface Need {
  id: string;
  label: string;
  /** The pack cannot run without it. */
  blocking: boolean;
  /** The account service lends its key unless the owner adds one. */
  managed: boolean;
  probe: 'handshake' | 'none';
  fix: { view: 'connections' | 'credentials'; focus?: string };
}

type ConnectionRequirement = Need & { kind: 'connection'; integrationId: string };
type CredentialRequirement = Need & { kind: 'credential'; credentialKey: string; sourceTypeId: string };
type Requirement = ConnectionRequirement | CredentialRequirement;

/**
 * 'unverified' means that the answer is not known yet, as while a connection comes up or before
 * sign-in. It still counts as unsatisfied in the roll-up.
 */
interface Finding {
  state: 'satisfied' | 'unverified' | 'missing' | 'error';
  detail?: string;
}

export type ReadinessItem = Requirement & Finding;

export interface PackReadiness {
  packId: string;
  /**
   * 'degraded' means that the pack can run but something that does not block it is unsatisfied.
   */
  status: 'ready' | 'needs_setup' | 'degraded';
  items: ReadinessItem[];
  blockingUnsatisfied: number;
}

/** As the settings name them. */
const FIELD_NAMES: Partial<Record<string, string>> = { apiKey: 'API key' };

/**
 * Tested against the error as text, so a code counts only if it appears in the error's name or
 * message.
 */
const OFFLINE = /ENOTFOUND|EAI_AGAIN|ENETUNREACH|ENETDOWN|EHOSTUNREACH|getaddrinfo|fetch failed/;

export const integrationName = (integrationId: string): string =>
  findTemplate(integrationId)?.name ?? integrationId;

/**
 * Connections block in every case. A key blocks only if its source is neither managed nor
 * optional.
 */
function deriveRequirements(pack: SolutionPack): Requirement[] {
  const connections = pack.recommendedConnections.map((integrationId): Requirement => ({
    id: `connection:${integrationId}`,
    kind: 'connection',
    label: `${integrationName(integrationId)} connection`,
    blocking: true,
    integrationId,
    managed: false,
    probe: 'handshake',
    fix: { view: 'connections' },
  }));
  const credentials = pack.playbookSources.flatMap((source): Requirement[] => {
    const { mcpId, sourceTypeId, label, missingCredentialField: field } = source;
    if (!field) return [];
    const managed = isPlatformManagedSource(mcpId, sourceTypeId);
    const credentialKey = `${sourceTypeId}/${field}`;
    return [
      {
        id: `credential:${credentialKey}`,
        kind: 'credential',
        label: managed
          ? `${label} (Tavrin-managed; add your own key for unlimited use)`
          : `${label} ${FIELD_NAMES[field] ?? field}`,
        blocking: !managed && !source.isOptional,
        credentialKey,
        sourceTypeId,
        managed,
        probe: 'none',
        fix: { view: 'credentials', focus: sourceTypeId },
      },
    ];
  });
  // Sources that share a type and a key field need that key once. The first one stays, with its
  // label and its `blocking`; later ones with the same id are dropped.
  return [...connections, ...credentials].filter(
    ({ id }, index, all) => all.findIndex((first) => first.id === id) === index,
  );
}

/**
 * Take a connection still coming up and a missing optional key: both are unsatisfied, one blocks,
 * so the result is 'needs_setup' with 1. Once the connection is up, 0 block and the missing key
 * leaves 'degraded'.
 */
function rollUpReadiness(items: ReadinessItem[]): Pick<PackReadiness, 'status' | 'blockingUnsatisfied'> {
  const unsatisfied = items.filter(({ state }) => state !== 'satisfied');
  const blockingUnsatisfied = unsatisfied.filter(({ blocking }) => blocking).length;
  if (blockingUnsatisfied > 0) return { status: 'needs_setup', blockingUnsatisfied };
  return { status: unsatisfied.length > 0 ? 'degraded' : 'ready', blockingUnsatisfied };
}

/** What a pack needs and has, from what is stored: it waits for no service. */
export function computePackReadiness(packId: string, workspaceId: string): PackReadiness {
  const pack = getSolutionPack(packId);
  const items = pack
    ? deriveRequirements(pack).map((requirement) => ({
        ...requirement,
        ...look(pack, requirement, workspaceId),
      }))
    : [];
  // An unknown pack has no items and thus comes out as 'ready' with 0; callers that care must
  // check that the pack exists.
  return { packId, items, ...rollUpReadiness(items) };
}

/**
 * Takes the first match in the order of the pack's sources. Managed and optional keys never match,
 * since they do not block, and neither do connections.
 */
const missingKey = (packId: string, workspaceId: string) =>
  computePackReadiness(packId, workspaceId).items.find(
    ({ kind, state, blocking }) => kind === 'credential' && state === 'missing' && blocking,
  );

/** The key without which the pack's runs could only fail. */
export const missingKeyOf = (packId: string, workspaceId: string): string | undefined =>
  missingKey(packId, workspaceId)?.label;

/** The source that this key opens. */
export function missingSourceOf(packId: string, workspaceId: string) {
  const [pack, need] = [getSolutionPack(packId), missingKey(packId, workspaceId)];
  // The test on `kind` also narrows the type, without which `sourceTypeId` could not be read.
  return pack && need?.kind === 'credential' ? sourceOf(pack, need.sourceTypeId) : undefined;
}

/**
 * Does nothing when no blocking key is missing. Connections that are down do not stop the caller
 * here.
 */
export function refuseWithoutKey(packId: string, workspaceId: string): void {
  const needed = missingKeyOf(packId, workspaceId);
  if (needed)
    throw new ServiceError('PRECONDITION_FAILED', `Add your ${needed} in Settings > Credentials first.`);
}

/**
 * Uses the connection's last recorded status and does not connect, which keeps it quick enough to
 * run for each item of a list.
 */
function look(pack: SolutionPack, requirement: Requirement, workspaceId: string): Finding {
  if (requirement.kind === 'credential') {
    const finding = checkCredential(pack, requirement, workspaceId);
    // The detail is passed on only for managed sources, where it tells a lent key from the owner's
    // own or from a missing sign-in. Otherwise the state says enough.
    return requirement.managed ? finding : { state: finding.state };
  }
  const status = findBuiltinConnection(workspaceId, requirement.integrationId)?.status;
  if (status === 'connected') return { state: 'satisfied' };
  if (status === 'connecting') return { state: 'unverified' };
  // A status of 'error' or 'needs_reauth' means that the connection exists but fails. No
  // connection, or any other status, counts as missing.
  return { state: status === 'error' || status === 'needs_reauth' ? 'error' : 'missing' };
}

/**
 * One source type may occur several times in a pack, so entries without a key field are passed
 * over.
 */
const sourceOf = (pack: SolutionPack, sourceTypeId: string) =>
  pack.playbookSources.find(
    (source) => source.sourceTypeId === sourceTypeId && source.missingCredentialField,
  );

function sourceCredentialPresent(workspaceId: string, pack: SolutionPack, sourceTypeId: string): boolean {
  const source = sourceOf(pack, sourceTypeId);
  const field = source?.missingCredentialField;
  return Boolean(field && getWorkspaceLevelSourceCredential(workspaceId, source.mcpId, sourceTypeId, field));
}

/**
 * The order decides: a key stored in the workspace wins over the managed offer, even if the
 * account does not include the source. Only without one do the managed rules apply.
 */
function checkCredential(
  pack: SolutionPack,
  { sourceTypeId, managed }: CredentialRequirement,
  workspaceId: string,
): Finding {
  if (sourceCredentialPresent(workspaceId, pack, sourceTypeId))
    return { state: 'satisfied', detail: 'Key present' };
  const source = sourceOf(pack, sourceTypeId);
  if (!managed || !source) return { state: 'missing', detail: 'No key stored' };
  // Reported as missing, yet it does not block, because managed needs never do; the pack is then
  // at most 'degraded' on this account.
  if (managedSourceProblem(source.mcpId, sourceTypeId) === 'managed_disabled') {
    return { state: 'missing', detail: 'Your account does not include this source. Add your own key.' };
  }
  // A lent key depends on being signed in, so the stored access token stands for it. Only its
  // presence is checked, not whether the service still accepts it.
  return getAuthCredential('accessToken')
    ? { state: 'satisfied', detail: 'Tavrin-managed' }
    : { state: 'unverified', detail: 'Sign in to use the managed pool' };
}

/** Checks one requirement for real. That it is not met is an answer, not a failure. */
export async function verifyRequirement(
  packId: string,
  requirementId: string,
  workspaceId: string,
): Promise<ReadinessItem> {
  const pack = getSolutionPack(packId);
  const requirement = pack && deriveRequirements(pack).find(({ id }) => id === requirementId);
  if (!requirement) {
    throw new ServiceError('NOT_FOUND', `Unknown readiness requirement: ${packId} / ${requirementId}`);
  }
  // A key is only looked up here too, as its `probe` of 'none' says; just connections are tried
  // out. Unlike the quick path, this one keeps the detail for each kind of key.
  const finding =
    requirement.kind === 'credential'
      ? checkCredential(pack, requirement, workspaceId)
      : await shakeHands(requirement, workspaceId);
  return { ...requirement, ...finding };
}

/**
 * A failed connect becomes a finding instead of an error. A connection that was never made is
 * reported as missing without trying.
 */
async function shakeHands({ integrationId }: ConnectionRequirement, workspaceId: string): Promise<Finding> {
  const connection = findBuiltinConnection(workspaceId, integrationId);
  if (!connection) return { state: 'missing', detail: 'Not connected' };
  try {
    // The length of what `connect` answers is shown as the number of tools: 1 gives "1 tool", 0
    // gives "0 tools".
    const { length } = await mcpBridge.connect(connection.id, connection.config, { interactive: false });
    return { state: 'satisfied', detail: `Connected · ${length} ${length === 1 ? 'tool' : 'tools'}` };
  } catch (error) {
    // Being offline says nothing about the connection itself, so it gives 'unverified' and not
    // 'error'.
    return OFFLINE.test(String(error))
      ? { state: 'unverified', detail: "Couldn't reach the service — try again when online" }
      : { state: 'error', detail: friendlyError(error, 'connect') };
  }
}
