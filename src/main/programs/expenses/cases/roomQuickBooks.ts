/** Which QuickBooks connection a room posts to: choosing it, and moving the room off one that is broken. */
import { eq } from 'drizzle-orm';
import { getIntegrationId } from '#main/connections/index.ts';
import { connections, getDb, programSourceBindings as sources, timestamp } from '#main/db/index.ts';
import { eventBus, type DomainEvent, refusal } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  afterActivatedSetupBindingChange,
  findAccount,
  getActivatedProgramRoomSetup,
  listSetupBindings,
  probeAccount,
  selectProgramRoomSetupConnection,
  SETUP_PROBES,
  upsertProgramSourceBinding,
  verifyProgramRoomSetupConnection,
} from '#main/rooms/setup/index.ts';
import { connectionRow } from '#main/rooms/cards/index.ts';
import { localProgramDefinition, roomRow } from '#main/rooms/definitions/index.ts';
import { selectedRoomQuickBooksBinding } from '#main/rooms/requests/index.ts';
import { connectionState } from '#main/tools/index.ts';
import { setRoomQuickBooksHealer } from '../books/questionChoices.ts';
import { quickBooksEnvironment } from '../posting/binding.ts';
import { forgetOtherCompanies } from '../posting/company.ts';
import { recoverVerifiedRoomConnectionCases } from './refill.ts';

const log = createLogger('room-quickbooks');

const integrationId = 'quickbooks';
/**
 * Counted for each room, and only for background checks through healRoomQuickBooksSoon; a direct
 * call of healRoomQuickBooks is not held back by it.
 */
const HEAL_COOL_DOWN_MS = 60_000;
const FIRST_SWEEP_MS = 30_000;

/**
 * 'none' means that the room has no connection selected, and 'live' only that the selected one is
 * not known to be broken. 'needs_choice' covers no candidate, several candidates, and a move that
 * failed.
 */
type HealOutcome = 'none' | 'live' | 'rebound' | 'needs_choice';

/**
 * Attempts in progress, by workspace and program, so that callers at the same moment share one.
 */
const healing = new Map<string, Promise<HealOutcome>>();
/**
 * When the last background check of a room began, in milliseconds, whether or not it succeeded.
 */
const lastHealed = new Map<string, number>();

/**
 * The integration is read out of each connection's config, so the filtering is done here and not
 * in the query. 'connected' is the stored status: it does not prove that the sign-in still works,
 * which is why callers add a probe or a look at connectionState.
 */
const connectedQuickBooks = () =>
  getDb()
    .select()
    .from(connections)
    .all()
    .filter((it) => it.status === 'connected' && !it.revoked && getIntegrationId(it.config) === integrationId)
    .map(({ id, name }) => ({ id, name }));

export function expenseRoomQuickBooksStatus(workspaceId: string, programId: string) {
  const boundConnectionId = selectedRoomQuickBooksBinding(workspaceId, programId)?.connectionId ?? null;
  const choices = connectedQuickBooks();
  // With no connection bound the id is null and matches none of the choices, so this is false.
  const boundLive = choices.some(({ id }) => id === boundConnectionId);
  return { boundConnectionId, boundLive, choices, environment: quickBooksEnvironment(boundConnectionId) };
}

/** Proves that the connection reads and may post; answers its company's name. */
async function verifiedCompany(connectionId: string): Promise<string> {
  const account = findAccount(connectionId);
  const probe = SETUP_PROBES.get(integrationId);
  // The probe is run only for a connection that is in the connected list at this moment; a revoked
  // one is refused without asking QuickBooks.
  if (!account || !probe || !connectedQuickBooks().some(({ id }) => id === connectionId))
    throw refusal('Choose a connected QuickBooks account.');
  return probeAccount(account, probe, true).catch((error: unknown) => {
    throw refusal(error instanceof Error ? error.message : 'QuickBooks did not answer. Try again.');
  });
}

/** The name of the room's company, as it was when its connection was last verified. */
function knownCompany(workspaceId: string, programId: string) {
  const setup = getActivatedProgramRoomSetup(workspaceId, programId);
  const ofSetup =
    setup &&
    listSetupBindings(workspaceId, setup.id, setup.currentRevision).find(
      (binding) => binding.integrationId === integrationId,
    );
  const source = selectedRoomQuickBooksBinding(workspaceId, programId);
  // The label on the source binding wins over the one in the setup. With neither, the answer is
  // undefined, which callers take as "not known" and not as a different company.
  return source?.configJson.identityLabel ?? ofSetup?.identityJson.label;
}

/** The room's setup is moved along with its source, since imports go where the setup says. */
export async function selectExpenseRoomQuickBooks(
  workspaceId: string,
  programId: string,
  connectionId: string,
  { sameCompanyOnly = false } = {},
): Promise<void> {
  // Comes before any write, so a connection that fails its probe leaves the room's present binding
  // as it was.
  const identityLabel = await verifiedCompany(connectionId);
  const source = selectedRoomQuickBooksBinding(workspaceId, programId);
  const setup = getActivatedProgramRoomSetup(workspaceId, programId);
  // Must be read before the binding is updated below, which replaces the label it is read from.
  const company = knownCompany(workspaceId, programId);
  // A company that was never recorded is not another company. With "Acme" known, a connection
  // answering "Birch" is refused under sameCompanyOnly; with nothing known, the same connection is
  // accepted.
  const isOtherCompany = Boolean(company) && company !== identityLabel;
  if (isOtherCompany && sameCompanyOnly)
    throw refusal('That connection belongs to another QuickBooks company.');

  // A room without an activated setup skips this, and only its source binding is moved.
  if (setup) {
    const choice = { workspaceId, setupId: setup.id, expectedRevision: setup.currentRevision, integrationId };
    selectProgramRoomSetupConnection({ ...choice, connectionId });
    const { items } = await verifyProgramRoomSetupConnection(choice);
    // An answer without a QuickBooks item is refused in the same way as one that is not ready.
    if (items.find((item) => item.integrationId === integrationId)?.status !== 'ready')
      throw refusal('QuickBooks could not be verified for this room. Check it in the room’s Sources.');
    await afterActivatedSetupBindingChange(workspaceId, setup.id);
  }
  // Read again, and not taken from the earlier read, because the setup calls in between may have
  // moved the binding. The write is skipped when both the connection and the company label already
  // agree.
  const bound = selectedRoomQuickBooksBinding(workspaceId, programId);
  if (bound?.connectionId !== connectionId || bound.configJson.identityLabel !== identityLabel) {
    // The key of the room's earlier source is kept; the integration's own name serves only a room
    // that had no source.
    const sourceKey = source?.sourceKey ?? integrationId;
    const verified = { verifiedAt: timestamp(), config: { identityLabel } };
    upsertProgramSourceBinding({
      workspaceId,
      programId,
      sourceKey,
      integrationId,
      connectionId,
      ...verified,
    });
  }
  // The cases are set going last, once the binding names the verified connection and what belongs
  // to other companies has been cleared.
  await forgetOtherCompanies(workspaceId, programId);
  recoverVerifiedRoomConnectionCases(workspaceId, programId);
}

async function heal(workspaceId: string, programId: string): Promise<HealOutcome> {
  const from = selectedRoomQuickBooksBinding(workspaceId, programId)?.connectionId;
  if (!from) return 'none';
  const stored = connectionRow(from);
  // A revoked connection, or one whose row is gone, is judged without a stored status. Any state
  // other than 'broken' leaves the room where it is.
  if (connectionState(from, stored?.revoked ? undefined : stored?.status) !== 'broken') return 'live';
  // Taking the first two is enough to tell one candidate from several. With one live connection
  // the move is tried; with none or with two, the owner has to choose.
  const [only, another] = connectedQuickBooks().filter(
    ({ id }) => connectionState(id, 'connected') === 'live',
  );
  if (!only || another) return 'needs_choice';
  try {
    // Into whose books the expenses go is the owner's to say.
    await selectExpenseRoomQuickBooks(workspaceId, programId, only.id, { sameCompanyOnly: true });
  } catch (err) {
    // Any failure of the move ends here, a probe that got no answer as well as a different
    // company.
    log.info({ err, programId }, 'Room QuickBooks left for the owner to choose');
    return 'needs_choice';
  }
  log.info({ programId, from, to: only.id }, 'Room QuickBooks moved to the live connection');
  return 'rebound';
}

export function healRoomQuickBooks(workspaceId: string, programId: string): Promise<HealOutcome> {
  const key = `${workspaceId}:${programId}`;
  // The entry is removed when the attempt settles, whether it succeeded or failed, so a later call
  // starts afresh. That removal runs in a later microtask, and so cannot come before the set on
  // the next line.
  const attempt = healing.get(key) ?? heal(workspaceId, programId).finally(() => healing.delete(key));
  healing.set(key, attempt);
  return attempt;
}

function healRoomQuickBooksSoon(workspaceId: string, programId: string): void {
  const key = `${workspaceId}:${programId}`;
  // A room without an entry counts as checked at time 0 and passes. After a check at 12:00:00,
  // further calls are dropped until 12:01:00.
  if (Date.now() - (lastHealed.get(key) ?? 0) < HEAL_COOL_DOWN_MS) return;
  // Stamped before the attempt, so that a failing check also waits out the cool-down and is not
  // repeated at every call.
  lastHealed.set(key, Date.now());
  healRoomQuickBooks(workspaceId, programId).catch((err: unknown) =>
    log.warn({ err, programId }, 'Room QuickBooks check failed'),
  );
}

/**
 * Sources whose program has no local definition are left out of the sweep.
 */
const roomsWithQuickBooks = () =>
  getDb()
    .select({ workspaceId: sources.workspaceId, programId: sources.programId, boundTo: sources.connectionId })
    .from(sources)
    .where(eq(sources.integrationId, integrationId))
    .all()
    .filter(({ workspaceId, programId }) => localProgramDefinition(workspaceId, programId));

/** A connection also comes up with a sign-in that has expired: its cards would only be blocked again. */
export async function resumeRoomCases(workspaceId: string, programId: string): Promise<void> {
  try {
    const connectionId = selectedRoomQuickBooksBinding(workspaceId, programId)?.connectionId;
    if (!connectionId || !roomRow(workspaceId, programId)) return;
    // A failed probe jumps to the catch, and the cases stay blocked until another event resumes
    // them.
    const company = await verifiedCompany(connectionId);
    const known = knownCompany(workspaceId, programId);
    // Signed in to another company: the owner must not approve an import under the old one's name.
    if (known && known !== company)
      return await selectExpenseRoomQuickBooks(workspaceId, programId, connectionId);
    // Reached when the company is the same or none was recorded. The branch above needs neither
    // step, because selectExpenseRoomQuickBooks ends with both.
    await forgetOtherCompanies(workspaceId, programId);
    recoverVerifiedRoomConnectionCases(workspaceId, programId);
  } catch (err) {
    log.info({ err, programId }, 'The cases of a room go on waiting for QuickBooks');
  }
}

/**
 * Given a connection that came up, rooms bound to it resume their cases and the others are checked
 * for a broken binding. Without one, as in the first sweep, every listed room gets the check.
 */
function healAllRoomQuickBooksSoon(cameUp?: string): void {
  try {
    for (const { workspaceId, programId, boundTo } of roomsWithQuickBooks()) {
      // Not awaited: resumeRoomCases catches its own errors, so one room neither delays nor stops
      // the rest.
      if (boundTo === cameUp) void resumeRoomCases(workspaceId, programId);
      else healRoomQuickBooksSoon(workspaceId, programId);
    }
  } catch (err) {
    log.warn({ err }, 'Room QuickBooks sweep failed');
  }
}

/** Another service's connection must not use up the cool-down. */
function onConnected({ connectionId }: DomainEvent<'connection.connected'>): void {
  if (getIntegrationId(findAccount(connectionId)?.config) === integrationId)
    setImmediate(healAllRoomQuickBooksSoon, connectionId);
}

/** For every workspace. Answers what stops it. */
export function startRoomQuickBooksHealer(): () => void {
  const unhook = setRoomQuickBooksHealer(healRoomQuickBooksSoon);
  eventBus.on('connection.connected', onConnected);
  // Unreferenced, so that a waiting sweep does not keep the process alive.
  const sweep = setTimeout(() => healAllRoomQuickBooksSoon(), FIRST_SWEEP_MS).unref();
  return () => {
    unhook();
    eventBus.off('connection.connected', onConnected);
    clearTimeout(sweep);
    // Lets a healer that is started again check each room at once. Attempts already in progress
    // are not stopped.
    lastHealed.clear();
  };
}
