/*
 * Lets the owner pick which Google account a room reads, and has the server verify that choice.
 * The list of connections is narrowed to usable accounts; a click on a connected one runs the
 * verify mutation with the room's ids, the optional source key and the connection id. After a
 * success the caller is told first and the room's queries are refreshed next. A failure shows its
 * message under the buttons, which can then be pressed again.
 */
import type { ReactNode } from 'react';
import { useConnections } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConnectAccount, ReconnectAccount } from './ConnectAccount.tsx';
import { CardError, StatusDot } from './SetupCard.tsx';
import { useRefreshRoom } from './useRefreshRoom.ts';

const GMAIL = 'google-workspace';

interface GmailConnectProps {
  workspaceId: string;
  programId: string;
  sourceKey?: string;
  onVerified?: () => void;
  /** Further buttons. */
  children?: ReactNode;
}

/** Gives a room its mailbox. Even a single account waits for a click: the room will read it. */
export function GmailConnect({ onVerified, children, ...source }: GmailConnectProps) {
  const connections = useConnections();
  const refresh = useRefreshRoom();
  const verify = api.programs.verifyEmailSource.useMutation({
    onSuccess() {
      onVerified?.();
      return refresh();
    },
  });
  // Revoked connections are left out, and the `in` test is needed because not each kind of config
  // has an integrationId.
  const accounts = (connections.data ?? []).filter(
    ({ config, revoked }) => !revoked && 'integrationId' in config && config.integrationId === GMAIL,
  );
  // Exactly one working account gets the accent button; with two or more, none stands out.
  const working = accounts.filter(({ status }) => status === 'connected');

  // The order decides: a running or passed check outranks the account list, and a working account
  // outranks others that are still connecting. After a failed check the line asks for a choice
  // again.
  function statusLine() {
    if (verify.isPending) return <StatusDot tone="pending">Checking access…</StatusDot>;
    if (verify.isSuccess) return <StatusDot tone="ok">This room can read your mail.</StatusDot>;
    if (working.length > 0) return <StatusDot tone="ok">Choose the account that this room reads.</StatusDot>;
    if (connections.isLoading || accounts.some(({ status }) => status === 'connecting'))
      return <StatusDot tone="pending">Looking for your accounts…</StatusDot>;
    return (
      <StatusDot tone="blocked">
        {accounts.length > 0 ? 'Your account needs a new sign-in.' : 'No account is connected yet.'}
      </StatusDot>
    );
  }

  return (
    <div className="space-y-3">
      {statusLine()}
      <div className="flex flex-wrap gap-2">
        {accounts.map(({ id, name, status }) =>
          status === 'connected' ? (
            <Button
              key={id}
              size="sm"
              variant={working.length === 1 ? 'accent' : 'outline'}
              disabled={verify.isPending}
              onClick={() => verify.mutate({ ...source, connectionId: id })}
            >
              Use {name}
            </Button>
          ) : (
            status !== 'connecting' && <ReconnectAccount key={id} name={name} />
          ),
        )}
        {connections.data && (
          <ConnectAccount integrationId={GMAIL} label="Gmail" isAnother={accounts.length > 0} />
        )}
        {children}
      </div>
      <CardError message={(verify.error ?? connections.error)?.message} />
    </div>
  );
}
