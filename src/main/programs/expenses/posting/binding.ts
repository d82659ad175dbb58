/** Which company an import goes to, and through which connection it can be looked for later. */
import { getIntegrationId, readSignInClient, resolveEmbeddedEnv } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import {
  acceptedSetupRevision,
  READY_MADE_SETUP,
  selectedRoomQuickBooksBinding,
} from '#main/rooms/requests/index.ts';
import { getActivatedProgramRoomSetup, listSetupBindings } from '#main/rooms/setup/index.ts';
import type { ExpenseAction, QuickBooksEnvironment } from '#shared/expenses/index.ts';
import { textOf } from '#shared/isRecord.ts';

/** The one that the connection's server is started with. */
export function quickBooksEnvironment(connectionId: string | null): QuickBooksEnvironment {
  // With no connection id the environment is resolved from `process.env` alone, without a stored
  // sign-in client.
  const client = connectionId ? readSignInClient(connectionId) : null;
  const { QUICKBOOKS_ENVIRONMENT } = resolveEmbeddedEnv('quickbooks', process.env, client);
  // Whatever is not exactly 'sandbox', an unset variable included, counts as production.
  return QUICKBOOKS_ENVIRONMENT === 'sandbox' ? 'sandbox' : 'production';
}

/**
 * Throws a refusal unless the room has a usable QuickBooks binding. Both functions below start
 * here, so they refuse in such a room as well. The label may be null, and callers have to allow
 * for that.
 */
export function readyQuickBooksBinding(
  workspaceId: string,
  programId: string,
): { connectionId: string; companyLabel: string | null } {
  // A room on the ready-made setup keeps its choice of account outside the setup bindings, so it
  // is looked up separately. A source that is chosen but not yet verified is refused like a
  // missing one.
  if (acceptedSetupRevision(workspaceId, programId) === READY_MADE_SETUP) {
    const source = selectedRoomQuickBooksBinding(workspaceId, programId);
    if (!source?.verifiedAt)
      throw refusal('Choose this room’s QuickBooks account under Schedule before preparing an import.');
    return {
      connectionId: source.connectionId,
      companyLabel: textOf(source.configJson.identityLabel) ?? null,
    };
  }
  const setup = getActivatedProgramRoomSetup(workspaceId, programId);
  if (!setup) throw refusal('This room has no accepted setup.');
  const binding = listSetupBindings(workspaceId, setup.id, setup.currentRevision).find(
    ({ integrationId }) => integrationId === 'quickbooks',
  );
  if (binding?.status !== 'ready') {
    throw refusal(
      'QuickBooks is not a ready connection in this room. Reconnect it in Sources before preparing an import.',
    );
  }
  return { connectionId: binding.connectionId, companyLabel: binding.identityJson.label ?? null };
}

/** The ids in a payload mean other accounts in another company. */
export function assertSameDestination(workspaceId: string, programId: string, action: ExpenseAction): void {
  const { connectionId, companyLabel } = readyQuickBooksBinding(workspaceId, programId);
  // Both parts must match exactly. An import prepared for 'Birch' is refused if the same
  // connection now has another label or none; null matches only null.
  if (connectionId !== action.destinationConnectionId || companyLabel !== action.destinationCompanyLabel) {
    throw refusal(
      "The room's QuickBooks account has changed since this import was prepared. Check the expense and prepare it again.",
    );
  }
}

/** "Not there" proves nothing when another company's books are asked. */
export function quickBooksStatusConnection(
  workspaceId: string,
  programId: string,
  { destinationConnectionId, destinationCompanyLabel: company }: ExpenseAction,
): string {
  const { connectionId, companyLabel } = readyQuickBooksBinding(workspaceId, programId);
  const connected = getDb()
    .select()
    .from(connections)
    .all()
    .filter((it) => it.status === 'connected' && !it.revoked && getIntegrationId(it.config) === 'quickbooks');
  // Two missing labels are no proof of one company, so null never counts as a match here.
  const isSameCompany = company !== null && company === companyLabel;

  // The room's own connection is still connected. For an import labelled 'Birch' on that same
  // connection, a room label of 'Birch' or null passes and 'Alder' is refused. If the import went
  // through a different connection, only equal labels pass.
  if (connected.some(({ id }) => id === connectionId)) {
    // A connection can be signed in again to another company.
    const isUnchanged = connectionId === destinationConnectionId && !(company && companyLabel);
    if (isSameCompany || isUnchanged) return connectionId;
    throw refusal(
      'The room now uses a different QuickBooks company. Verify the company before checking this import.',
    );
  }
  // Two elements are taken to tell exactly one connection from none or several. With none
  // `replacement` is undefined, with two `another` is set, and both cases are refused rather than
  // guessed at.
  const [replacement, another] = connected;
  if (!replacement || another) {
    throw refusal(
      "The room's QuickBooks connection was removed. Select a connected QuickBooks account in Sources before checking this import.",
    );
  }
  // Three names have to agree: the import's company, the label bound to the room and the name of
  // the sole remaining connection.
  if (isSameCompany && replacement.name === company) return replacement.id;
  throw refusal(
    'The replacement QuickBooks company cannot be matched to this import. Select and verify it in Sources first.',
  );
}
