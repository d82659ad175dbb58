/*
 * Keeps the row that ties an integration required by a room setup to one chosen account, and moves
 * its status as that account is chosen, checked or revoked. Choosing and checking first compare
 * the expected revision with the current one, and both return a freshly read readiness. A check
 * marks the row as checking, waits for the probe, and writes its outcome only if nothing has
 * overtaken it; runningChecks holds the newest check for each row. Adding a connector may append a
 * plan revision before the account is selected for it.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, programRoomSetupBindings as bindings, timestamp } from '#main/db/index.ts';
import { refusal, ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ProgramRoomSetup, ProgramRoomSetupReadiness } from '#shared/rooms/index.ts';
import {
  findAccount,
  integrationIdOf,
  isUsable,
  probeAccount,
  SETUP_PROBES,
  type Account,
} from './accounts.ts';
import {
  appendRevisionKeepingAccounts,
  getProgramRoomSetup,
  listSetupBindings,
  type SetupRevisionRef,
} from './drafts.ts';
import {
  collectIntegrationRequirements,
  getProgramRoomSetupReadiness,
  runningChecks,
  type ReadinessInput,
} from './readiness.ts';

type BindingChange = Partial<typeof bindings.$inferInsert>;

const MAX_CONNECTOR_NAME_CHARS = 48;
const MAX_CONNECTOR_KEY_CHARS = 60;

const setupChanged = (doing: string) =>
  new ServiceError('CONFLICT', `This room setup changed. Reload the latest proposal before ${doing}.`);

/**
 * A setup that is not found fails the same comparison, because undefined does not equal the
 * expected revision. Both cases give the conflict error, and callers can rely on getting a setup.
 */
function setupAt(
  { workspaceId, setupId, expectedRevision }: SetupRevisionRef,
  doing: string,
): ProgramRoomSetup {
  const setup = getProgramRoomSetup(workspaceId, setupId);
  if (setup?.currentRevision !== expectedRevision) throw setupChanged(doing);
  return setup;
}

/**
 * Undefined means that the plan does not use the integration: selecting refuses then, checking
 * assumes no write access, and adding a connector extends the plan.
 */
const requirementOf = ({ operationalPlan }: ProgramRoomSetup, id: string) =>
  collectIntegrationRequirements(operationalPlan).find(({ integrationId }) => integrationId === id);

/** An account that is only read, and for which there is no check, is ready at once. */
export function selectProgramRoomSetupConnection(
  input: ReadinessInput & { integrationId: string; connectionId: string },
): ProgramRoomSetupReadiness {
  const { workspaceId, setupId, expectedRevision: setupRevision, integrationId, connectionId } = input;
  const requirement = requirementOf(setupAt(input, 'choosing an account'), integrationId);
  if (!requirement) throw refusal('This integration is not required by the current room plan.');
  const account = findAccount(connectionId);
  if (!account || integrationIdOf(account) !== integrationId) {
    throw refusal('The selected account does not match this requirement.');
  }
  const now = timestamp();
  // The upsert below may reuse the row of an earlier choice, so that account's verification time
  // and access must be cleared explicitly.
  const unready = { verifiedAt: null, accessJson: {} };
  const identityJson = { label: account.name };
  // Slack has no probe: read access makes it ready at once, write access leaves it missing. Gmail
  // has one, so even reading waits for a check.
  const needsCheck = SETUP_PROBES.has(integrationId) || requirement.access.has('write');
  const state = !isUsable(account)
    ? { status: 'revoked' as const, ...unready }
    : needsCheck
      ? { status: 'missing' as const, ...unready }
      : { status: 'ready' as const, verifiedAt: now, accessJson: { readReady: true, writeReady: false } };
  // Leaves out id and createdAt, so a row that exists keeps both. A check still running finds the
  // row by its id, but no longer in the status checking, and so cannot overwrite the new choice.
  const set = { ...state, connectionId, identityJson, lastError: null, updatedAt: now };
  getDb()
    .insert(bindings)
    .values({ ...set, id: generateId(), workspaceId, setupId, setupRevision, integrationId, createdAt: now })
    .onConflictDoUpdate({ target: [bindings.setupId, bindings.setupRevision, bindings.integrationId], set })
    .run();
  return getProgramRoomSetupReadiness(input);
}

/** A check that fails is not thrown: it stands in the readiness. */
export async function verifyProgramRoomSetupConnection(
  input: ReadinessInput & { integrationId: string },
): Promise<ProgramRoomSetupReadiness> {
  const { workspaceId, setupId, expectedRevision, integrationId } = input;
  const setup = setupAt(input, 'checking an account');
  const binding = listSetupBindings(workspaceId, setupId, expectedRevision).find(
    (row) => row.integrationId === integrationId,
  );
  if (!binding) throw refusal('Choose an account before checking access.');
  const probe = SETUP_PROBES.get(integrationId);
  if (!probe) throw refusal(`Tavrin cannot verify ${integrationId} during room setup yet.`);

  // Changes the row only while it still holds the same account and the expected status; otherwise
  // the update matches nothing and passes silently. The first writes expect the status read above,
  // the last one expects checking.
  const write = (change: BindingChange, whileStatus = binding.status) =>
    getDb()
      .update(bindings)
      .set({ ...change, updatedAt: timestamp() })
      .where(
        and(
          eq(bindings.id, binding.id),
          eq(bindings.connectionId, binding.connectionId),
          eq(bindings.status, whileStatus),
        ),
      )
      .run();

  const account = findAccount(binding.connectionId);
  if (!isUsable(account)) {
    write({ status: 'revoked', verifiedAt: null });
    return getProgramRoomSetupReadiness(input);
  }

  // A fresh symbol identifies this run. No await stands between marking the row and registering
  // the run, so no other code can see the one without the other.
  const check = Symbol();
  write({ status: 'checking', lastError: null });
  runningChecks.set(binding.id, check);
  const needsWrite = requirementOf(setup, integrationId)?.access.has('write') ?? false;
  // Both outcomes become a change to the row, so a probe that rejects ends as missing with its
  // message in lastError.
  const outcome = await probeAccount(account, probe, needsWrite).then(
    (label): BindingChange => ({
      status: 'ready',
      verifiedAt: timestamp(),
      identityJson: { label },
      accessJson: { readReady: true, writeReady: true },
    }),
    (error: unknown): BindingChange => ({
      status: 'missing',
      verifiedAt: null,
      accessJson: {},
      lastError: error instanceof Error ? error.message : String(error),
    }),
  );
  // A revocation, another account or a newer check that came meanwhile holds over what this one found.
  if (runningChecks.get(binding.id) === check) {
    // Only the run that owns the entry removes it. If an older run did so, the newer one would no
    // longer find its symbol and would drop its own result.
    runningChecks.delete(binding.id);
    write(outcome, 'checking');
  }
  return getProgramRoomSetupReadiness(input);
}

/** Where one account alone can be meant, there is nothing to ask. What its check finds stands in the readiness. */
export async function bindOnlyAccounts(revision: SetupRevisionRef): Promise<void> {
  const { items } = getProgramRoomSetupReadiness(revision);
  for (const { required, integrationId, selectedConnectionId, candidates, canVerify } of items) {
    // Two names are enough to tell one candidate from several. A second candidate stops the
    // automatic choice even if it is not connected.
    const [account, another] = candidates;
    if (!required || !integrationId || selectedConnectionId || another || !account?.connected) continue;
    const choice = { ...revision, integrationId };
    selectProgramRoomSetupConnection({ ...choice, connectionId: account.id });
    // Verification throws for an integration without a probe, which would end the loop before the
    // remaining items had their turn.
    if (canVerify) await verifyProgramRoomSetupConnection(choice);
  }
}

/**
 * "Rye & Co." becomes "rye-co-", then "rye-co", and gives connector-rye-co; if that is taken, the
 * next try is connector-rye-co-2.
 */
export function connectorKey(label: string, existingKeys: Iterable<string>): string {
  const name = label
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '');
  // A label without any a-z or 0-9 leaves an empty name and falls back to connector-source.
  const base = `connector-${name.slice(0, MAX_CONNECTOR_NAME_CHARS) || 'source'}`;
  const taken = new Set(existingKeys);
  let key = base;
  for (let n = 2; taken.has(key); n++)
    key = `${base.slice(0, MAX_CONNECTOR_KEY_CHARS - String(n).length)}-${n}`;
  return key;
}

function withConnector(setup: ProgramRoomSetup, account: Account): ProgramRoomSetup {
  const { id: setupId, workspaceId, currentRevision: expectedRevision, proposal, capabilityNotes } = setup;
  // The plan is copied because the push below would otherwise alter the setup that the caller
  // still holds.
  const operationalPlan = structuredClone(setup.operationalPlan);
  const { responsibilities } = operationalPlan;
  const job = responsibilities.find(({ kind }) => kind === 'operational');
  if (!job) throw refusal('Add an operational responsibility before adding a connector.');
  // Keys are collected from all responsibilities, not just the one being extended, so that the new
  // key is unique in the whole plan.
  const keys = responsibilities.flatMap(({ requiredCapabilities }) =>
    requiredCapabilities.map(({ key }) => key),
  );
  job.requiredCapabilities.push({
    key: connectorKey(account.name, keys),
    label: account.name,
    kind: 'integration',
    integrationId: integrationIdOf(account),
    access: 'read',
    required: false,
    rationale: 'Added by the room owner for this room to use when relevant.',
  });
  return appendRevisionKeepingAccounts({
    workspaceId,
    setupId,
    expectedRevision,
    proposal,
    operationalPlan,
    capabilityNotes,
  });
}

/** Lets a draft's first job read from a server that the owner has installed. */
export function addInstalledProgramRoomConnector(input: ReadinessInput & { connectionId: string }): {
  setup: ProgramRoomSetup;
  readiness: ProgramRoomSetupReadiness;
} {
  const draft = setupAt(input, 'adding a connector');
  if (draft.status !== 'draft') throw setupChanged('adding a connector');
  const account = findAccount(input.connectionId);
  if (!isUsable(account)) throw refusal('Choose an installed, connected MCP server.');
  const integrationId = integrationIdOf(account);
  // Appending the revision and selecting the account succeed or fail together: a refused selection
  // also takes back the new revision.
  return getDb().transaction(() => {
    const setup = requirementOf(draft, integrationId) ? draft : withConnector(draft, account);
    // Appending moves the revision on, so selecting with the one from the input would be rejected
    // as a conflict.
    const expectedRevision = setup.currentRevision;
    return {
      setup,
      readiness: selectProgramRoomSetupConnection({ ...input, expectedRevision, integrationId }),
    };
  });
}

/** Reaches the connection in every setup of every workspace. */
export function invalidateProgramRoomSetupBindingsForConnection(
  connectionId: string,
  detail = 'This connection changed. Check it again before the room uses it.',
): void {
  // No status is exempt. A row in checking turns to revoked as well, which keeps the outcome of
  // the running check from being written.
  getDb()
    .update(bindings)
    .set({ status: 'revoked', verifiedAt: null, lastError: detail, updatedAt: timestamp() })
    .where(eq(bindings.connectionId, connectionId))
    .run();
}
