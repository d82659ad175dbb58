/*
 * Polls whether any source of bids can search, and calls onReady the first time one can. Until
 * then it shows why not, with a link to the fitting settings page and a button that checks at
 * once. That button's mutation writes its result into the cache entry that the poll reads, so both
 * ways of checking feed the same status line, buttons and effect.
 */
import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react';
import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { CardError, StatusDot } from './SetupCard.tsx';

const POLL_MS = 10_000;

const BLOCKED = {
  missing_key: 'No source can search yet. Add a key for one of them.',
  managed_disabled: 'The sources that come with your account are switched off. Add a key of your own.',
  status_unreachable: 'Tavrin could not find out whether the sources can search. Check your connection.',
  signed_out: 'The sources that come with your account need you to be signed in.',
};

interface RfpSourcesConnectProps {
  workspaceId: string;
  onReady: () => void;
  children: ReactNode;
}

/** Waits until a source of bids can search, and says what would make one. */
export function RfpSourcesConnect({ workspaceId, onReady, children }: RfpSourcesConnectProps) {
  const { sourceHealth } = api.useUtils().rfp;
  const health = api.rfp.sourceHealth.useQuery({ workspaceId }, { staleTime: 0, refetchInterval: POLL_MS });
  const recheck = api.rfp.refreshSourceHealth.useMutation({
    // The key must equal the query's input, { workspaceId }, or the fresh result would land in an
    // entry that this component does not read.
    onSuccess: (fresh) => sourceHealth.setData({ workspaceId }, fresh),
  });
  const searchable = health.data?.searchable ?? false;
  // Stays true once set, so sources that drop out and come back do not call onReady a second time.
  const hasTold = useRef(false);
  // Calls the newest onReady without making it a dependency, so a parent that passes a new
  // function on each render does not rerun the effect.
  const tell = useEffectEvent(onReady);
  useEffect(() => {
    if (!searchable || hasTold.current) return;
    hasTold.current = true;
    tell();
  }, [searchable]);

  const isBlocked = !health.isLoading && !searchable;
  // No data after loading means that the status itself could not be fetched. Data without a
  // blockedReason counts as a missing key; while a source is searchable the value goes unused.
  const reason = health.data ? (health.data.blockedReason ?? 'missing_key') : 'status_unreachable';
  const isSignedOut = reason === 'signed_out';
  return (
    <>
      {health.isLoading && <StatusDot tone="pending">Checking the sources…</StatusDot>}
      {searchable && <StatusDot tone="ok">The sources can search.</StatusDot>}
      {isBlocked && <StatusDot tone="blocked">{BLOCKED[reason]}</StatusDot>}
      <CardError message={recheck.error?.message} />
      <div className="flex flex-wrap gap-2 *:only:-ml-2.75">
        {isBlocked && reason !== 'status_unreachable' && (
          <Link
            to={isSignedOut ? '/settings' : '/settings?section=connections'}
            className={buttonStyles({ size: 'sm', variant: 'accent' })}
          >
            {isSignedOut ? 'Sign in ↗' : 'Add keys ↗'}
          </Link>
        )}
        {isBlocked && (
          <Button size="sm" disabled={recheck.isPending} onClick={() => recheck.mutate({ workspaceId })}>
            {recheck.isPending ? 'Checking…' : 'Check again'}
          </Button>
        )}
        {children}
      </div>
    </>
  );
}
