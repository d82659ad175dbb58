import { ScanSearch } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { RfpScanReport } from '#shared/rfp/index.ts';
import { ScanReportCard } from './ScanReportCard.tsx';
import { progressParts } from './scanWords.ts';
import { useRfpScan } from './useRfpScan.ts';

interface ProgressLineProps {
  report: RfpScanReport;
  onStop: () => void;
  stopping: boolean;
}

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
    const { scanId } = running;
    return (
      <RfpScanProgressLine key={scanId} report={running} onStop={() => stop(scanId)} stopping={isStopping} />
    );
  }
  if (!canScan) return null;
  return (
    <Button size="sm" className="mt-1 self-start" pending={isStarting} onClick={() => scan('room_action')}>
      {!isStarting && <ScanSearch />}
      Find opportunities
    </Button>
  );
}
