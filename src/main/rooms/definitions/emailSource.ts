/*
 * Checks that a Google connection can read Gmail and binds it to a room as its mail source. The
 * check looks at the stored connection, the tools on offer and one live call, and yields the
 * abilities that are saved with the binding. After the binding come the follow-ups: a setup that
 * needs this service gets the account, the default background work is ensured and held checks are
 * let go. The automatic path for ready-made rooms goes through the same steps, but only when the
 * choice of account is clear.
 */
import { mcpBridge } from '#main/connections/index.ts';
import { timestamp } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { holdsScope } from '#shared/integrationTemplate.ts';
import { DEFAULT_EMAIL_SOURCE_KEY } from '#shared/rooms/index.ts';
import { connectionRow } from '../cards/replies/sourceConnection.ts';
import { findAccount, integrationIdOf, isUsable, listAccounts } from '../setup/accounts.ts';
import { selectProgramRoomSetupConnection, verifyProgramRoomSetupConnection } from '../setup/bindings.ts';
import { afterActivatedSetupBindingChange } from '../setup/creation/activation.ts';
import { getActivatedProgramRoomSetup } from '../setup/drafts.ts';
import { getProgramRoomSetupReadiness } from '../setup/readiness.ts';
import {
  getProgramSourceBinding,
  isProgramSourceReady,
  upsertProgramSourceBinding,
} from '../setup/sources.ts';
import { roomSetupInterviewState } from '../setup/interview/state.ts';
import { localProgramDefinition } from './programs.ts';
import { roomRow } from './roomBinding.ts';
import { ensureDefaultRoomBackground } from '../jobs/background/configure.ts';
import { checkHeldRoom } from '../jobs/background/schedule.ts';
import { checksHold, freeChecks } from '../jobs/background/checkHolds.ts';
import { keepingAcceptedScope } from '../jobs/background/scope.ts';

const log = createLogger('programs');

const integrationId = 'google-workspace';
const READ_TOOLS = ['gmail_search', 'gmail_read', 'gmail_read_thread', 'gmail_list_labels'];

/** Proves with a harmless call that the account reads Gmail, and says what else it may do. */
async function checkGmail(connectionId: string) {
  const connection = connectionRow(connectionId);
  if (!connection || !isUsable(connection) || integrationIdOf(connection) !== integrationId) {
    throw refusal('Connect or reconnect Gmail before checking access.');
  }
  const offered = mcpBridge.getToolsForConnection(connectionId);
  // A tool counts only if the connection offers it and the owner has not disabled it.
  const isReady = (tool: string) =>
    offered.some(({ name }) => name === tool) && !connection.disabledTools?.includes(tool);
  if (!READ_TOOLS.every(isReady)) {
    throw refusal('Enable Gmail search, read, thread, and label access for this connection first.');
  }
  // Offered tools do not prove that the sign-in still works, so one label listing is really made.
  // It changes nothing in the mailbox.
  const { isError } = await mcpBridge.callToolDetailed(connectionId, 'gmail_list_labels', {});
  if (isError) throw refusal('Gmail access could not be verified. Reconnect and try again.');

  const holds = (scope: string) => holdsScope(connection.oauthScopes, scope);
  // readReady can be a constant because each failure above has already thrown. Replying works with
  // either scope, marking as read only with gmail.modify: an account with gmail.send alone gets
  // sendReady true and markReadReady false.
  return {
    readReady: true,
    sendReady: isReady('gmail_reply_checked') && (holds('gmail.send') || holds('gmail.modify')),
    markReadReady: isReady('gmail_mark_read') && holds('gmail.modify'),
  };
}

/** Jobs of the room that wait for Gmail get this account. */
async function repairSetup(workspaceId: string, programId: string, connectionId: string): Promise<void> {
  const setup = getActivatedProgramRoomSetup(workspaceId, programId);
  if (!setup) return;
  // Readiness, selection and verification all use the revision read here.
  const revision = { workspaceId, setupId: setup.id, expectedRevision: setup.currentRevision };
  // A setup with no item for this service is left untouched.
  if (!getProgramRoomSetupReadiness(revision).items.some((item) => item.integrationId === integrationId))
    return;
  // Selection comes first, since the verification names only the service and not the account.
  selectProgramRoomSetupConnection({ ...revision, integrationId, connectionId });
  await verifyProgramRoomSetupConnection({ ...revision, integrationId });
  await afterActivatedSetupBindingChange(workspaceId, setup.id);
}

/** Checks a Google connection and, for a program, makes it the room's mail source. Without one nothing is stored. */
export async function verifyEmailSource(input: {
  workspaceId: string;
  connectionId: string;
  programId?: string | undefined;
  sourceKey?: string | undefined;
}) {
  const { workspaceId, connectionId, programId } = input;
  // This must stay ahead of the writes: a refusal here ends the call before any binding is stored
  // or replaced.
  const config = await checkGmail(connectionId);
  const checkedAt = timestamp();
  if (programId) {
    // The caller's key wins, then the one in the program's work contract, then the default.
    const sourceKey =
      input.sourceKey ??
      localProgramDefinition(workspaceId, programId)?.workContract?.sourceKey ??
      DEFAULT_EMAIL_SOURCE_KEY;
    keepingAcceptedScope({ workspaceId, programId }, () =>
      upsertProgramSourceBinding({
        workspaceId,
        programId,
        sourceKey,
        connectionId,
        integrationId,
        verifiedAt: checkedAt,
        config,
      }),
    );
    // The binding is already stored by now, so a failure here is only logged; the held checks
    // below are still freed and the caller still gets its result.
    await repairSetup(workspaceId, programId, connectionId).catch((err: unknown) =>
      log.warn({ err, workspaceId, programId }, 'Setup binding for Gmail could not be updated'),
    );
    ensureDefaultRoomBackground(workspaceId, programId);
    const room = roomRow(workspaceId, programId);
    // Checks on hold are released first and then run for this room, now that its source has been
    // verified.
    if (room && checksHold(room.id)) {
      freeChecks(room.id);
      checkHeldRoom(room.id);
    }
  }
  return { connectionId, checkedAt, ...config };
}

/** A ready-made room that reads Gmail takes the only account there is; between several the interview lets the owner choose. */
export async function verifyOnlyInbox(workspaceId: string, programId: string): Promise<void> {
  const { sourceAdapter, sourceKey } = localProgramDefinition(workspaceId, programId)?.workContract ?? {};
  if (!sourceKey || sourceAdapter?.integrationId !== integrationId) return;
  // Once the interview has begun, the choice of account is left to it.
  if (roomSetupInterviewState(workspaceId, programId).started) return;
  // Taking two entries is enough to tell none, one and several apart: with two usable accounts the
  // second is set and the function returns below.
  const [account, another] = listAccounts().filter(
    (one) => isUsable(one) && integrationIdOf(one) === integrationId,
  );
  if (!account || another || isProgramSourceReady(workspaceId, programId, sourceKey)) return;
  // One that is signed out is still the room's: from another it would go on without a word about the mail it misses.
  const bound = getProgramSourceBinding(workspaceId, programId, sourceKey)?.connectionId;
  // Only a binding whose account no longer exists may be replaced by a different one. If the room
  // is bound to the same account but not ready, the check simply runs again.
  if (bound && bound !== account.id && findAccount(bound)) return;
  await verifyEmailSource({ workspaceId, programId, connectionId: account.id }).catch((err: unknown) =>
    log.info({ err, programId }, 'The only Gmail account could not be checked; the owner is asked for one'),
  );
}
