/*
 * Works out what still stands between a room setup and its activation. The plan of one revision is
 * reduced to integration requirements and to local needs; each requirement is then matched with
 * the account bound to it, and both kinds end up as items of one list. An item that is required
 * and not ready blocks the setup, and the assertion turns such items into an error that names
 * them. Nothing here writes to the database: bindings and accounts are read anew on each call, and
 * only the map of running checks is held in memory.
 */
import type { programRoomSetupBindings } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import type {
  IntegrationAccess,
  ProgramRoomOperationalPlan,
  ProgramRoomSetupReadiness,
  RoomReadinessItem,
} from '#shared/rooms/index.ts';
import { integrationIdOf, isUsable, listAccounts, SETUP_PROBES, type Account } from './accounts.ts';
import { listSetupBindings, planOfRevision, type SetupRevisionRef } from './drafts.ts';

export interface IntegrationRequirement {
  integrationId: string;
  label: string;
  /**
   * True as soon as one job requires the integration, even if other jobs list it as optional.
   */
  required: boolean;
  access: Set<IntegrationAccess>;
}

/**
 * The setup reference names an exact revision, and both the plan and the bindings are read for
 * that revision.
 */
export interface ReadinessInput extends SetupRevisionRef {
  /** The room keeps files. */
  providedMaterial?: boolean | undefined;
  /** Only what this job needs. */
  jobKey?: string | undefined;
}

type Binding = typeof programRoomSetupBindings.$inferSelect;
/**
 * The part of an item that depends on the state of the account; the rest is copied from the
 * requirement and the binding.
 */
type Verdict = Pick<RoomReadinessItem, 'status' | 'detail'>;

/** The newest check of each binding, while it runs. A row that says "checking" without one was cut off. */
export const runningChecks = new Map<string, symbol>();

/** One for each integration, whatever number of jobs needs it. */
export function collectIntegrationRequirements(plan: ProgramRoomOperationalPlan): IntegrationRequirement[] {
  const found = new Map<string, IntegrationRequirement>();
  for (const { requiredCapabilities, sourceRequirements } of plan.responsibilities) {
    // Sources carry no access of their own, so they count as reading and can go through the same
    // loop as the capabilities.
    const sources = sourceRequirements.map((source) => ({ ...source, access: 'read' as const }));
    for (const { kind, integrationId, label, required, access } of [...requiredCapabilities, ...sources]) {
      if (kind !== 'integration' || !integrationId) continue;
      // The first mention supplies the label. Later mentions only widen the requirement: an
      // optional read in one job and a required write in another give one required entry with read
      // and write.
      const requirement = found.get(integrationId) ?? { integrationId, label, required, access: new Set() };
      requirement.required ||= required;
      requirement.access.add(access);
      found.set(integrationId, requirement);
    }
  }
  // Sorted by label, so the order does not depend on which job mentions an integration first.
  return [...found.values()].toSorted((a, b) => a.label.localeCompare(b.label));
}

/** What needs no account. The window drops unsupported entries from the plan by the prefixes of these keys. */
export function localReadinessItems(
  plan: ProgramRoomOperationalPlan,
  providedMaterial = false,
): RoomReadinessItem[] {
  const items = new Map<string, RoomReadinessItem>();
  const add = (
    prefix: string,
    { key: ownKey, label, required }: { key: string; label: string; required: boolean },
    status: Verdict['status'],
    detail: string,
  ) => {
    // The prefix keeps a capability and a source with the same key apart, as two items.
    const key = `${prefix}:${ownKey}`;
    const earlier = items.get(key);
    if (earlier) {
      earlier.required ||= required;
      // The less favourable status wins in either order. If one job has the key as public web and
      // another as room material that is not there, the item ends as missing, and a later ready
      // one does not lift it again.
      if (status !== 'ready') Object.assign(earlier, { status, detail });
      return;
    }
    items.set(key, {
      key,
      label,
      integrationId: null,
      required,
      requiredAccess: ['read'],
      status,
      selectedConnectionId: null,
      selectedConnectionName: null,
      identityLabel: null,
      checkedAt: null,
      detail,
      canVerify: false,
      candidates: [],
    });
  };
  // Entries of kind integration match no branch in this loop; they become items through their
  // collected requirements instead.
  for (const { requiredCapabilities, sourceRequirements } of plan.responsibilities) {
    for (const capability of requiredCapabilities) {
      if (capability.kind === 'builtin') add('builtin', capability, 'ready', 'Built into this room.');
      if (capability.kind === 'unsupported') {
        add('unsupported', capability, 'unsupported', 'Tavrin does not currently support this capability.');
      }
    }
    for (const source of sourceRequirements) {
      if (source.kind === 'public_web')
        add('source', source, 'ready', 'Available through public web sources.');
      if (source.kind === 'room_material') {
        if (providedMaterial) add('source', source, 'ready', 'Room material is provided.');
        else add('source', source, 'missing', 'Add room material before activation.');
      }
      if (source.kind === 'unsupported') {
        add('unsupported-source', source, 'unsupported', 'Tavrin does not currently support this source.');
      }
    }
  }
  return [...items.values()];
}

/**
 * The order of the checks matters: a lost account has to be reported before the stored status is
 * looked at, because the row can still say ready from an earlier check.
 */
function verdictOn(
  binding: Binding,
  account: Account | undefined,
  requirement: IntegrationRequirement,
): Verdict {
  // The binding can name an account that is no longer in the list, and then there is no name to
  // show.
  if (!account) return { status: 'revoked', detail: 'This account was removed. Choose another one.' };
  const reconnect = `Reconnect ${account.name}, then check it again.`;
  if (binding.status === 'revoked') return { status: 'revoked', detail: binding.lastError ?? reconnect };
  // A server that is only starting or out of reach keeps its binding: it comes back without the owner.
  if (account.revoked || account.status === 'needs_reauth') return { status: 'revoked', detail: reconnect };
  // Both signs are needed. Without an entry in the map, a row left at checking falls through to
  // missing, so the owner can start the check again instead of waiting for one that has ended.
  if (runningChecks.has(binding.id) && binding.status === 'checking') {
    return { status: 'checking', detail: 'Checking access…' };
  }
  // The plan may have come to need more since the account was chosen.
  if (binding.status === 'ready' && (binding.accessJson.writeReady || !requirement.access.has('write'))) {
    // A binding checked for reading only does not get here once a job needs write access; it falls
    // through to missing.
    return { status: 'ready', detail: `Uses ${binding.identityJson.label ?? account.name}.` };
  }
  // Without a probe for the integration there is no check to offer, so the advice is to limit the
  // room to reading. An error recorded on the binding takes precedence over both texts.
  const next = SETUP_PROBES.has(requirement.integrationId)
    ? 'Check access before the room uses this account.'
    : `Tavrin cannot verify changes made through ${account.name} yet. Let the room only read from it.`;
  return { status: 'missing', detail: binding.lastError ?? next };
}

function integrationItem(
  requirement: IntegrationRequirement,
  binding: Binding | undefined,
  accounts: readonly Account[],
): RoomReadinessItem {
  const { integrationId, label, required, access } = requirement;
  // Revoked accounts are not offered. Those that are merely not usable at the moment stay in the
  // list with connected set to false.
  const candidates = accounts
    .filter((account) => !account.revoked && integrationIdOf(account) === integrationId)
    .map((account) => ({ id: account.id, name: account.name, connected: isUsable(account) }));
  // Searched among all accounts and not just the candidates, so that a revoked one can still be
  // named in the request to reconnect it.
  const selected = accounts.find(({ id }) => id === binding?.connectionId);
  const verdict: Verdict = binding
    ? verdictOn(binding, selected, requirement)
    : { status: 'missing', detail: candidates.length > 0 ? 'Choose an account.' : `Connect ${label} first.` };
  return {
    key: `integration:${integrationId}`,
    label,
    integrationId,
    required,
    requiredAccess: [...access],
    ...verdict,
    selectedConnectionId: binding?.connectionId ?? null,
    selectedConnectionName: selected?.name ?? null,
    identityLabel: binding?.identityJson.label ?? null,
    checkedAt: binding?.verifiedAt ?? null,
    canVerify: SETUP_PROBES.has(integrationId),
    candidates,
  };
}

export function getProgramRoomSetupReadiness(input: ReadinessInput): ProgramRoomSetupReadiness {
  const { workspaceId, setupId, expectedRevision, providedMaterial, jobKey } = input;
  const whole = planOfRevision(input);
  // With a job key, the needs of other jobs can neither appear in the list nor block this job.
  const plan = jobKey
    ? { ...whole, responsibilities: whole.responsibilities.filter(({ key }) => key === jobKey) }
    : whole;
  const bindings = listSetupBindings(workspaceId, setupId, expectedRevision);
  const requirements = collectIntegrationRequirements(plan);
  // A plan without integrations does not need the accounts, so they are not read.
  const accounts = requirements.length > 0 ? listAccounts() : [];
  const items = [
    ...requirements.map((requirement) => {
      const binding = bindings.find(({ integrationId }) => integrationId === requirement.integrationId);
      return integrationItem(requirement, binding, accounts);
    }),
    ...localReadinessItems(plan, providedMaterial),
  ];
  // Optional items stay in the list with their status but do not count here. A plan without any
  // needs gives an empty list, which is ready.
  return { ready: !items.some(blocksSetup), items, setupId, setupRevision: expectedRevision };
}

export const blocksSetup = ({ required, status }: RoomReadinessItem): boolean =>
  required && status !== 'ready';

/**
 * Hands back the readiness it has checked, so a caller can go on with the same items without
 * computing them again.
 */
export function assertProgramRoomSetupReady(input: ReadinessInput): ProgramRoomSetupReadiness {
  const readiness = getProgramRoomSetupReadiness(input);
  if (readiness.ready) return readiness;
  const labels = readiness.items.filter(blocksSetup).map(({ label }) => label);
  throw new ServiceError('PRECONDITION_FAILED', `Finish room setup before activation: ${labels.join(', ')}.`);
}
