/*
 * Warns above a document of claims that are stale, failed, assumed or forecast, and shows nothing
 * when there are none or once it is dismissed. The counts come live from the claim store, so a
 * refresh that mends the last such claim also takes the banner away.
 */
import { RefreshCw, TriangleAlert, X } from 'lucide-react';
import { useState } from 'react';
import { countOf } from '#shared/countOf.ts';
import type { ContainerType } from '#shared/schemas/sourcedClaim.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Notice } from '../page/Notice.tsx';
import { type ContainerSummary, refreshContainer, useSourcedClaimContainerSummary } from './claimStore.ts';
import { useRefreshing } from './useRefreshing.ts';

/**
 * A test and not a count: a stale assumption adds to two of the four numbers.
 */
const hasUnreliableClaims = ({ stale, error, assumption, forecast }: ContainerSummary) =>
  stale + error + assumption + forecast > 0;

/**
 * Failures come first. With three stale claims and nothing else the text is "3 out of date".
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

export function ClaimGovernanceBanner({ containerType, containerId, content }: BannerProps) {
  // Passing the text leaves out claims whose id no longer occurs in it.
  const summary = useSourcedClaimContainerSummary(containerType, containerId, content);
  const { refreshing, refresh } = useRefreshing(() => refreshContainer(containerType, containerId));
  // Held by the component alone, so the warning is back after a remount.
  const [dismissed, setDismissed] = useState(false);
  if (dismissed || !hasUnreliableClaims(summary)) return null;
  // Refresh is offered for stale or failed claims; assumptions and forecasts by themselves bring
  // up the warning without it.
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
