/*
 * Starts a search for bids, shows its progress and lets it be stopped. The hook useRfpScan polls
 * the latest report, and that report decides which of the two faces is drawn: the progress line
 * while a search is active, the start button otherwise. When the report moves on, the hook also
 * refreshes the lists elsewhere in the room that depend on it. Starting and stopping refetch the
 * report at once instead of waiting for the next poll.
 */
import { useMutation } from '@tanstack/react-query';
import { ScanSearch } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { isActiveRfpState, type RfpScanReport } from '#shared/rfp/index.ts';
import { ScanReportCard } from './ScanReportCard.tsx';
import { progressParts } from './scanWords.ts';

interface ProgressLineProps {
  report: RfpScanReport;
  onStop: () => void;
  stopping: boolean;
}

/**
 * The parent keys this line by scan id, so the opened details close again when another search
 * takes over.
 */
function RfpScanProgressLine({ report, onStop, stopping }: ProgressLineProps) {
  const [isOpen, setOpen] = useState(false);
  const progress = progressParts(report).join(' · ');
  return (
    <section aria-label="RFP search progress" className="mt-1 rounded-3 bg-sheet text-ui shadow-1">
      <div className="flex items-center gap-1 py-1 pr-1 pl-3">
        <Spinner className="mr-1 size-3.5 shrink-0 text-running-ink" />
        <p role="status" title={progress} className="min-w-0 flex-1 truncate text-ink-2">
          <b className="font-semibold text-ink">Searching</b> · {progress}
        </p>
        <Button size="sm" variant="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? 'Hide details' : 'Details'}
        </Button>
        <Button size="sm" disabled={stopping} onClick={onStop}>
          Stop search
        </Button>
      </div>
      {isOpen && (
        <div className="space-y-2 border-t border-line p-3">
          <p>{report.headline}</p>
          <ScanReportCard report={report} />
        </div>
      )}
    </section>
  );
}

/** Above the composer: the button that starts a search, or the search that is under way. */
export function RfpScanControl() {
  const { canScan, isStarting, isStopping, running, scan, stop } = useRfpScan();
  if (running) {
    // Taken out here so that the stop button names the search on screen.
    const { scanId } = running;
    return (
      <RfpScanProgressLine key={scanId} report={running} onStop={() => stop(scanId)} stopping={isStopping} />
    );
  }
  // Checked after the running search, which therefore stays visible and can be stopped even when
  // starting one is not on offer.
  if (!canScan) return null;
  return (
    <Button size="sm" className="mt-1 self-start" pending={isStarting} onClick={() => scan('room_action')}>
      {!isStarting && <ScanSearch />}
      Find opportunities
    </Button>
  );
}

const REPORT_POLL_MS = 2000;
const NOT_STARTED = 'Could not start the scan';

/** Starts and stops searches, and keeps the latest report fresh. */
function useRfpScan() {
  const key = { workspaceId: useActiveProjectId() };
  const utils = api.useUtils();
  const isShown = api.settings.getScanShowEnabled.useQuery().data === true;
  // Not fetched while the setting is off or still loading. The empty list then hides the button
  // and makes scan do nothing.
  const landing = api.rfp.landingPlaybooks.useQuery(key, { enabled: isShown }).data ?? [];
  const report = api.rfp.latestScanReport.useQuery(key, {
    staleTime: 0,
    refetchInterval: REPORT_POLL_MS,
  }).data;

  // A string, so it compares by content: a poll that brings the same id, lifecycle and counts does
  // not set off the effect.
  const stand = report && JSON.stringify([report.scanId, report.lifecycle, report.counts]);
  const known = useRef(stand);
  useEffect(() => {
    // The first report to arrive is just remembered, since there was nothing before it. A later
    // change, such as a new count or the end of the search, refreshes the lists.
    const hasMoved = known.current !== undefined && known.current !== stand;
    known.current = stand;
    const { hubStatus, hubRecentScans, roomMoments } = utils.programs;
    if (hasMoved)
      for (const query of [utils.rfp.listOpportunities, hubStatus, hubRecentScans, roomMoments])
        void query.invalidate();
  }, [stand, utils]);

  const refresh = () =>
    Promise.all([utils.rfp.latestScanReport.invalidate(), utils.rfp.landingPlaybooks.invalidate()]);
  const start = useMutation({
    async mutationFn(origin?: 'room_action') {
      const { rfp, solutionPacks } = utils.client;
      // Exactly one entry means that its counterpart is missing, which is when the install is
      // tried. With two or more it is skipped.
      const [only, other] = landing;
      // Installing one scout again brings the other with it. Without that, the one searches alone.
      if (only && !other) await solutionPacks.install.mutate({ ...key, packId: only.packId }).catch(() => {});
      // A new key is made for each start, so two separate clicks are never sent under the same
      // one.
      const request = { ...key, researchProductContext: true, requestKey: crypto.randomUUID(), origin };
      const { scanId, runIds, errors, isNew } = await rfp.startScan.mutate(request);
      // Errors alone do not make a failure. If there is a scan id or at least one run, the start
      // counts as successful; otherwise the first error becomes the toast.
      if (!scanId && runIds.length === 0) throw new Error(errors[0] ?? NOT_STARTED);
      return isNew;
    },
    // A start can succeed without beginning anything: isNew is false when a search was already
    // running, and the toast says so.
    onSuccess(isNew) {
      toast.success(isNew ? 'Scan started' : 'A search is already under way', {
        description: 'A thorough pass usually takes 4–10 minutes. You’ll hear back once it’s all done.',
      });
      return refresh();
    },
    onError: ({ message }) => void toast.error(message || NOT_STARTED),
  });
  const stop = api.rfp.stopScan.useMutation({ onSuccess: refresh, onError: toastError });

  return {
    canScan: isShown && landing.length > 0,
    isStarting: start.isPending,
    isStopping: stop.isPending,
    running: report && isActiveRfpState(report.lifecycle) ? report : undefined,
    scan(origin?: 'room_action') {
      // Repeats the condition that the button is drawn under, so a second call during a start
      // sends nothing.
      if (landing.length > 0 && !start.isPending) start.mutate(origin);
    },
    stop: (scanId: string) => stop.mutate({ ...key, scanId }),
  };
}
