/*
 * Loads the claims of one container into the shared store when the editor mounts, and hands the
 * container's type and id down through a context. A surface that finds its claim absent takes them
 * from there and asks for the listing again on a fixed schedule. The banner reads its counts from
 * the same store, narrowed to the claims that still occur in the text. The client must reach the
 * store before the first load, which would otherwise return without asking.
 */
import { RefreshCw, TriangleAlert, X } from 'lucide-react';
import { createContext, useContext, useEffect, useMemo, useState, type ReactNode } from 'react';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { countOf } from '#shared/countOf.ts';
import type { ContainerType, SourcedClaimRecord } from '#shared/schemas/sourcedClaim.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Notice } from '../page/Notice.tsx';
import {
  configureSourcedClaimStore,
  loadContainer,
  refreshContainer,
  reloadContainer,
  useContainerEntry,
  useSourcedClaimContainerSummary,
  type ContainerSummary,
} from './claimStore.ts';
import { useRefreshing } from './useRefreshing.ts';

/** From the moment a claim is found absent; further apart than the store's pause between reloads. */
const RETRY_SCHEDULE_MS = [200, 1300, 2400, 4000];
/**
 * Time for the last reload to answer. A claim counts as missing after 4000 + 300 = 4300 ms.
 */
const LAST_ANSWER_MS = 300;

interface ContainerInfo {
  type: ContainerType;
  id: string;
  /** While it is false, no claim can be removed. */
  isEditable?: boolean;
}

/**
 * Undefined outside a container, so whoever reads it needs a fallback.
 */
const ContainerContext = createContext<ContainerInfo | undefined>(undefined);

export const useSourcedClaimContainerInfo = () => useContext(ContainerContext);

interface ClaimContainerProps extends ContainerInfo {
  /** The text that the editor holds now: a claim that was taken out of it is not warned of. */
  content: string;
  children: ReactNode;
}

/** Stands around an editor: loads its claims, and warns above it of those that cannot be relied on. */
export function ClaimContainer({ type, id, isEditable = true, content, children }: ClaimContainerProps) {
  const { error } = useSourcedClaimContainer(type, id);
  // Keeps the same object until a field changes. A new one at each render would make every reader
  // of the context render again with each edit of the text.
  const info = useMemo(() => ({ type, id, isEditable }), [type, id, isEditable]);
  // A failed load is told only if the text mentions a claim node. The banner is keyed by the
  // container's id, so a dismissal does not carry over to the next container.
  return (
    <ContainerContext value={info}>
      {error !== undefined && content.includes('sourcedClaim') && (
        <Notice
          tone="failed"
          actions={
            <Button size="sm" onClick={() => void loadContainer(type, id)}>
              Try again
            </Button>
          }
        >
          The sourced claims could not be loaded. {error}
        </Notice>
      )}
      <ClaimGovernanceBanner key={id} containerType={type} containerId={id} content={content} />
      {children}
    </ContainerContext>
  );
}

/**
 * Setting the client comes first, because loadContainer does nothing without one. The entry
 * returned is live: it changes as the load starts, ends or fails.
 */
function useSourcedClaimContainer(type: ContainerType, id: string) {
  const { client } = api.useUtils();
  useEffect(() => {
    configureSourcedClaimStore(client);
    void loadContainer(type, id);
  }, [client, type, id]);
  return useContainerEntry(type, id);
}

/** Looks a few times for a claim that the store lacks: an agent may have only just written it. */
export function useEnsureClaimLoaded(claimId: string | undefined, claim: SourcedClaimRecord | undefined) {
  // Outside a container both are undefined: no reload is sent, yet the claim still ends up as
  // missing.
  const { type, id } = useSourcedClaimContainerInfo() ?? {};
  const [attempt, setAttempt] = useState(0);
  const [retriesExhausted, setRetriesExhausted] = useState(false);
  const isAbsent = Boolean(claimId) && !claim;

  // Each absent claim runs its own timers, but the store lets one reload per container through in
  // a second. The gaps of 1100, 1100 and 1600 ms keep a claim's own reloads clear of that pause.
  useEffect(() => {
    if (!isAbsent) return;
    const reload = () => type && id && void reloadContainer(type, id);
    const timers = [
      ...RETRY_SCHEDULE_MS.map((delay) => setTimeout(reload, delay)),
      setTimeout(() => setRetriesExhausted(true), Math.max(...RETRY_SCHEDULE_MS) + LAST_ANSWER_MS),
    ];
    // Runs when the claim arrives, when another id is shown and on a retry, so an old schedule
    // cannot mark the new search as exhausted.
    return () => {
      timers.forEach(clearTimeout);
      setRetriesExhausted(false);
    };
  }, [claimId, isAbsent, type, id, attempt]);

  // A new attempt number restarts the effect, and with it the whole schedule.
  return { retriesExhausted, retry: () => setAttempt((count) => count + 1) };
}

const hasUnreliableClaims = ({ stale, error, assumption, forecast }: ContainerSummary) =>
  stale + error + assumption + forecast > 0;

/**
 * Counts of zero are falsy and drop out: one failed and two stale claims give "1 failed, 2 out of
 * date".
 */
const buildMessage = ({ stale, error, assumption, forecast }: ContainerSummary) =>
  [
    error && `${error} failed`,
    stale && `${stale} out of date`,
    assumption && countOf(assumption, 'assumption'),
    forecast && countOf(forecast, 'forecast'),
  ]
    .filter(Boolean)
    .join(', ');

interface BannerProps {
  containerType: ContainerType;
  containerId: string;
  content: string;
}

function ClaimGovernanceBanner({ containerType, containerId, content }: BannerProps) {
  const summary = useSourcedClaimContainerSummary(containerType, containerId, content);
  const { refreshing, refresh } = useRefreshing(() => refreshContainer(containerType, containerId));
  const [dismissed, setDismissed] = useState(false);
  if (dismissed || !hasUnreliableClaims(summary)) return null;
  return (
    <Notice
      role="status"
      tone={summary.error > 0 ? 'failed' : 'needs'}
      actions={
        <>
          {summary.stale + summary.error > 0 && (
            <Button size="sm" pending={refreshing} onClick={refresh}>
              {!refreshing && <RefreshCw />}
              Refresh
            </Button>
          )}
          <IconButton icon={X} label="Dismiss governance warning" onClick={() => setDismissed(true)} />
        </>
      }
    >
      <TriangleAlert className="mr-2 inline size-3.5" />
      {`This document has unreliable sourced claims — ${buildMessage(summary)}. Refresh or audit before sharing.`}
    </Notice>
  );
}
