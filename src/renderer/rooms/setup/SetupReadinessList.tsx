/*
 * Lists what a room's plan still needs from outside and lets the owner choose an account for each
 * need. The list polls the readiness query until it reports ready, then tells its caller once.
 * Each Requirement first selects a connection and, where the item can be verified, then verifies
 * it; the readiness query is invalidated afterwards so that the list shows the outcome. The same
 * revision object goes into the query and both mutations.
 */
import { useEffect, useRef, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import type { RoomReadinessItem } from '#shared/rooms/index.ts';
import { ConnectAccount, ReconnectAccount } from './ConnectAccount.tsx';
import { CardError, StatusDot } from './SetupCard.tsx';

/** Accounts come up and go down by themselves. */
const WHILE_NOT_READY_MS = 5000;

interface Revision {
  workspaceId: string;
  setupId: string;
  /**
   * Takes the value of the list's setupRevision. As part of the query input, a new revision is
   * also a new cache entry.
   */
  expectedRevision: number;
  providedMaterial?: boolean;
}

interface RequirementProps {
  item: RoomReadinessItem;
  revision: Revision;
  actions: ReactNode;
}

function Requirement({ item, revision, actions }: RequirementProps) {
  const { integrationId, label, status, candidates } = item;
  const utils = api.useUtils();
  // Called without an input, so it marks each cached readiness query as stale, whatever its
  // revision.
  const reload = () => utils.programs.roomSetupReadiness.invalidate();
  const verify = api.programs.verifyRoomSetupConnection.useMutation({ onSettled: reload });
  const select = api.programs.selectRoomSetupConnection.useMutation({
    // The variables of the selection are passed on unchanged, so the check covers exactly the
    // account that was picked. A failed selection never gets here and shows its error instead.
    onSuccess: (_readiness, chosen) => (item.canVerify ? verify.mutate(chosen) : reload()),
  });
  // Joins the two local calls with the server's own status, so the buttons stay disabled from the
  // selection through to the end of the check.
  const isChecking = select.isPending || verify.isPending || status === 'checking';
  // With accounts a and b and a selected, a ready item offers only b; an item that is not ready
  // offers both, so a can be tried again.
  const others = candidates.filter(({ id }) => status !== 'ready' || id !== item.selectedConnectionId);
  const tone = status === 'ready' ? 'ok' : 'blocked';
  return (
    <li className="space-y-2">
      <StatusDot tone={isChecking ? 'pending' : tone}>
        <span className="font-medium text-ink">{item.required ? label : `${label} (optional)`}</span>
        {' · '}
        {isChecking ? 'Checking access…' : item.detail}
      </StatusDot>
      {integrationId && (status !== 'ready' || others.length > 0) && (
        <div className="flex flex-wrap gap-2">
          {others.map(({ id, name, connected }) =>
            connected ? (
              <Button
                key={id}
                size="sm"
                variant={candidates.length === 1 ? 'accent' : 'outline'}
                disabled={isChecking}
                onClick={() => select.mutate({ ...revision, integrationId, connectionId: id })}
              >
                Use {name}
              </Button>
            ) : (
              <ReconnectAccount key={id} name={name} />
            ),
          )}
          <ConnectAccount
            integrationId={integrationId}
            label={label}
            isAnother={candidates.length > 0}
            onClosed={() => void reload()}
          />
        </div>
      )}
      {actions}
      <CardError message={isChecking ? undefined : (select.error ?? verify.error)?.message} />
    </li>
  );
}

interface SetupReadinessListProps extends Omit<Revision, 'expectedRevision'> {
  setupRevision: number;
  /** Called once, when nothing that is required is missing any more. */
  onReady?: () => void;
  /** Further ways to settle an item. */
  actionsOf?: (item: RoomReadinessItem) => ReactNode;
}

/** What a room's plan needs from outside, with the choice and the check of each account. */
export function SetupReadinessList({ setupRevision, onReady, actionsOf, ...setup }: SetupReadinessListProps) {
  const revision = { ...setup, expectedRevision: setupRevision };
  const { data, error } = api.programs.roomSetupReadiness.useQuery(revision, {
    refetchInterval: ({ state }) => (state.data?.ready ? false : WHILE_NOT_READY_MS),
  });
  // The effect also depends on onReady, which may be a new function on each render; this flag
  // keeps the call to one.
  const hasTold = useRef(false);
  useEffect(() => {
    if (!data?.ready || hasTold.current) return;
    hasTold.current = true;
    onReady?.();
  }, [data?.ready, onReady]);

  // An error replaces the list only when there is no data yet. If a later poll fails, the last
  // known list stays.
  if (!data)
    return error ? <CardError message={error.message} /> : <StatusDot tone="pending">Loading…</StatusDot>;
  // Ready items without an integration are hidden as there is nothing left to do; those with one
  // stay, so that the account can still be changed.
  return (
    <ul className="space-y-3">
      {data.items
        .filter(({ integrationId, status }) => integrationId !== null || status !== 'ready')
        .map((item) => (
          <Requirement key={item.key} item={item} revision={revision} actions={actionsOf?.(item)} />
        ))}
    </ul>
  );
}
