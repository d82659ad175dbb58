/*
 * Shows one connection as a row of a list, with its state, a menu, a main button and the dialogs
 * that these open. The main button runs connect, which reads the stored setup first and then opens
 * the form, starts a sign-in or just reconnects. Updating and removing are mutations that report
 * by toast and then have the list of connections read again, so the row changes through new props
 * and keeps no copy of the connection. Two pieces of local state decide which dialog or panel is
 * open.
 */
import {
  CircleArrowUp,
  Ellipsis,
  KeyRound,
  Pencil,
  RotateCw,
  ScrollText,
  Trash2,
  TriangleAlert,
} from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import { toast } from 'sonner';
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import {
  BROWSER_INTEGRATION_ID,
  isRemoteIntegration,
  refusedAccess,
  type CatalogEntry,
} from '#shared/integrationTemplate.ts';
import type { Connection } from '#shared/schemas/connection.ts';
import { AuditLogPanel, ConnectionStats, ConnectionStatus } from './connectionFacts.tsx';
import { IntegrationIconBox } from './IntegrationIconBox.tsx';
import { counted } from './queries.ts';
import { SavedSignInsDialog } from './SavedSignInsDialog.tsx';
import type { Editing } from './setup/ConnectionConfigStep.tsx';
import { firstMissingRequiredField } from './setup/fieldValues.ts';
import { SetupDialog } from './setup/SetupDialog.tsx';
import { DeviceCodeNotice } from './setup/signInParts.tsx';
import { useConnectionSetup } from './setup/useConnectionSetup.ts';

/**
 * Taken from the router's own output, so a change to what the procedure answers shows up here as a
 * type error.
 */
type ConnectionUses = inferRouterOutputs<AppRouter>['connections']['usesOf'];

/**
 * Starts with a space because it is appended to the last sentence of the removal text.
 */
const INBOX_FORGETS =
  ' The Inbox forgets the email that it read from this account, with its cards, your drafts and your ranking. To renew the sign-in, reconnect instead.';

interface ConnectionRowProps {
  connection: Connection;
  /** The custom one for a connection that is of no other. */
  entry: CatalogEntry;
}

export function ConnectionRow({ connection, entry }: ConnectionRowProps) {
  const { id, name, status, latestVersion, installedVersion } = connection;
  const utils = api.useUtils();
  const setup = useConnectionSetup();
  // Holds the setup as it was read when the form was opened. Undefined means that the form is
  // closed.
  const [editing, setEditing] = useState<Editing>();
  // One value for three panels, so opening one closes another and they can't stand on top of each
  // other.
  const [shown, setShown] = useState<'audit' | 'sign-ins' | 'removal'>();
  const close = () => setShown(undefined);

  // Options shared by the removing and the updating mutation, which differ only in their success
  // message.
  const telling = (success: string) => ({
    onSuccess: () => void toast.success(success),
    onError: toastError,
    // Runs after a failure too, since the server may have changed something before it failed. The
    // promise is returned, so the mutation counts as pending until the list has been read again
    // and the button doesn't come back over old data.
    onSettled: () => utils.connections.list.invalidate(),
  });
  // Asked only while the removal dialog is open. With a stale time of 0, an answer from an earlier
  // opening is asked for again, because workflows and rooms may have changed since.
  const uses = api.connections.usesOf.useQuery({ id }, { enabled: shown === 'removal', staleTime: 0 });
  const remove = api.connections.delete.useMutation(telling(`${name} removed`));
  const update = api.connections.updateToLatest.useMutation(telling(`${name} updated`));

  // Goes through the plain client and past the query cache, so each call reads what is stored now.
  // A failure rejects, and the callers turn that into a toast.
  const readSetup = async () => ({ connection, ...(await utils.client.connections.getSetup.query({ id })) });

  /** Opens the form where only the owner can give what is missing. */
  async function connect() {
    const stored = await readSetup();
    // An OAuth entry without an embedded client needs one from the owner. If no client id is
    // stored either, a sign-in could not begin, so the form has to come first.
    const lacksClient = entry.oauth && !entry.hasEmbeddedOAuth && !stored.clientId;
    // Looks at the stored values and the stored keys together, so a field that is already filled
    // in does not bring the form up again.
    const lacksKey = firstMissingRequiredField(entry, stored.values, stored.storedKeys);
    // The setup just read is handed to the form, which therefore opens with what is already there.
    if (lacksClient || lacksKey) setEditing(stored);
    else if (entry.oauth || entry.serverAuth) await setup.signIn({ entry, connection });
    else await setup.reconnect(connection);
  }

  // Covers connecting and updating, which share the row's buttons and status. Removal is left out
  // because its dialog shows its own pending state.
  const isBusy = setup.isPending || update.isPending;
  const needsSignIn = status === 'needs_reauth';
  // Checked only while connected. In any other state the main button already offers to connect, so
  // a second button for the missing access would double it.
  const refused = status === 'connected' ? refusedAccess(entry, connection.oauthScopes) : undefined;
  // True for an entry with at least one credential field that neither signs in by OAuth nor is
  // remote. It decides the wording: such a connection asks for its key again, the others ask for a
  // sign-in.
  const hasKey = Boolean(entry.credentialFields?.length) && !entry.oauth && !isRemoteIntegration(entry);
  return (
    <li className="grid gap-2 px-4 py-2.5">
      <div className="flex min-w-0 items-center gap-3">
        <IntegrationIconBox integrationId={entry.id} icon={entry.icon} fallbackLetter={name[0]} />
        <div className="grid min-w-0 flex-1 gap-0.5">
          <p className="flex min-w-0 items-center gap-2">
            <b title={name} className="truncate">
              {name}
            </b>
            <ConnectionStatus status={isBusy ? 'connecting' : status} hasKey={hasKey} />
          </p>
          <p className="flex flex-wrap gap-x-3 text-ui text-ink-2 wrap-anywhere">
            <span>{summaryOf(connection, hasKey)}</span>
            {status === 'connected' && <ConnectionStats connectionId={id} />}
          </p>
          {refused && <p className="text-ui text-needs-ink">Your sign-in does not let agents {refused}.</p>}
        </div>
        <Menu align="end" trigger={<IconButton icon={Ellipsis} label={`More for ${name}`} />}>
          <MenuItem icon={Pencil} onSelect={() => void readSetup().then(setEditing, toastError)}>
            Edit
          </MenuItem>
          {entry.id === BROWSER_INTEGRATION_ID && (
            <MenuItem icon={KeyRound} onSelect={() => setShown('sign-ins')}>
              Saved sign-ins
            </MenuItem>
          )}
          <MenuItem icon={RotateCw} disabled={isBusy} onSelect={() => void setup.reconnect(connection)}>
            Test connection
          </MenuItem>
          {/* A server stays up when its provider has ended the sign-in. */}
          {entry.oauth && status === 'connected' && (
            <MenuItem icon={KeyRound} disabled={isBusy} onSelect={() => void connect().catch(toastError)}>
              Reconnect
            </MenuItem>
          )}
          {latestVersion && latestVersion !== installedVersion && (
            <MenuItem icon={CircleArrowUp} disabled={isBusy} onSelect={() => update.mutate({ id })}>
              Update to {latestVersion}
            </MenuItem>
          )}
          <MenuItem icon={ScrollText} onSelect={() => setShown('audit')}>
            Audit log
          </MenuItem>
          <MenuSeparator />
          <MenuItem icon={Trash2} destructive onSelect={() => setShown('removal')}>
            Remove
          </MenuItem>
        </Menu>
        {refused && (
          <Button
            size="sm"
            aria-label={`Reconnect ${name}`}
            pending={isBusy}
            onClick={() => void connect().catch(toastError)}
          >
            Reconnect
          </Button>
        )}
        {status === 'connected' ? (
          <Link
            to={`?section=connections&connection=${encodeURIComponent(id)}`}
            aria-label={`Tools of ${name}`}
            className={buttonStyles({ size: 'sm' })}
          >
            Tools
          </Link>
        ) : (
          <Button
            size="sm"
            variant={needsSignIn ? 'accent' : 'outline'}
            aria-label={`${needsSignIn ? 'Reconnect' : 'Connect'} ${name}`}
            pending={isBusy}
            onClick={() => void connect().catch(toastError)}
          >
            {needsSignIn && !isBusy && <TriangleAlert />}
            {needsSignIn ? 'Reconnect' : 'Connect'}
          </Button>
        )}
      </div>
      {setup.deviceCode && <DeviceCodeNotice code={setup.deviceCode} />}
      {editing && <SetupDialog entry={entry} editing={editing} onClose={() => setEditing(undefined)} />}
      {shown === 'audit' && <AuditLogPanel connectionId={id} onClose={close} />}
      {shown === 'sign-ins' && <SavedSignInsDialog onClose={close} />}
      <ConfirmDialog
        open={shown === 'removal'}
        onOpenChange={close}
        title={`Remove ${name}?`}
        // Nobody should remove it before it can be said what stands still then.
        disabled={uses.isLoading}
        description={
          entry.oauth?.revokeUrl
            ? `This also ends the access that you granted at ${entry.name}. Nothing in your account there is deleted.${entry.id === 'google-workspace' ? INBOX_FORGETS : ''}`
            : `Agents can no longer use ${name}. What you entered to set it up is deleted, keys included.`
        }
        confirmLabel="Remove connection"
        variant="danger"
        pending={remove.isPending}
        onConfirm={() => remove.mutate({ id })}
      >
        {uses.data && <StandsStill uses={uses.data} />}
      </ConfirmDialog>
    </li>
  );
}

/**
 * How many names a group spells out before it counts the rest. Seven workflows show five names and
 * then "and 2 more", while exactly five show no remainder.
 */
const MOST_NAMED = 5;

/** What of the owner's work needs the connection. */
function StandsStill({ uses }: { uses: ConnectionUses }) {
  // The const assertion keeps each pair a tuple of label and names. As plain arrays the two would
  // merge into one union type, and the destructuring below would lose which is which.
  const groups = [
    ['Workflows', uses.workflows],
    ['Rooms', uses.rooms],
    ['Jobs of rooms', uses.jobs],
  ] as const;
  // With no work affected the dialog shows only its description, without an empty box under it.
  if (groups.every(([, names]) => names.length === 0)) return null;
  return (
    <div className="mt-3 rounded-2 bg-well px-3 py-2.5 text-ui">
      <p className="font-medium">This work needs it and stops:</p>
      <dl className="mt-1 grid gap-1">
        {groups.map(
          ([label, names]) =>
            names.length > 0 && (
              <div key={label} className="wrap-anywhere">
                <dt className="inline text-ink-2">{label}: </dt>
                <dd className="inline">
                  {names.slice(0, MOST_NAMED).join(', ')}
                  {names.length > MOST_NAMED && ` and ${names.length - MOST_NAMED} more`}
                </dd>
              </div>
            ),
        )}
      </dl>
    </div>
  );
}

/**
 * Picks the sentence under the name by status. Each check returns, so the tool count at the end is
 * reached only by a connected one.
 */
function summaryOf(
  { status, name, description, toolCount, disabledTools, lastErrorMessage }: Connection,
  hasKey: boolean,
): string {
  // An expired key and an expired sign-in share this status, and hasKey tells which of the two the
  // owner has to renew.
  if (status === 'needs_reauth')
    return `Agents cannot use ${name} until you ${hasKey ? 'enter its key again' : 'sign in'}. Your settings are kept.`;
  // Falls back to the description only where no message was recorded, that is on null or
  // undefined.
  if (status === 'error') return lastErrorMessage ?? description;
  if (status !== 'connected') return description;
  // Three disabled tools add ", 3 switched off" to the count. A missing list and an empty one both
  // add nothing.
  return counted(toolCount, 'tool') + (disabledTools?.length ? `, ${disabledTools.length} switched off` : '');
}
