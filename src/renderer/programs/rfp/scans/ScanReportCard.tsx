/*
 * Renders the report of a search: its tasks with their status, a line of totals, the cost against
 * the budget and some rejected examples. The card draws purely from the report it is given, while
 * the section below it fetches the latest report and shows it only once that search has ended.
 * There the headline and coverage note stand in the open, and the card and the full lists of finds
 * sit inside a disclosure.
 */
import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { localTime } from '#renderer/rooms/details/paneParts.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';
import { countOf } from '#shared/countOf.ts';
import { isActiveRfpState, type RfpDisposition, type RfpScanReport } from '#shared/rfp/index.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import { ScanFinds } from './ScanFinds.tsx';
import { DISPOSITIONS, taskLabel, taskStatus } from './scanWords.ts';

/**
 * Costs arrive in millionths: a costMicros of 2_500_000 is divided to 2.5 before formatCredits
 * sees it.
 */
const MICROS_PER_USD = 1_000_000;

/** Where a search looked, what it made of that, and what it has cost. */
export function ScanReportCard({ report }: { report: RfpScanReport }) {
  const { tasks, counts, searchDepth, budget, reducer, examples } = report;
  // The order of DISPOSITIONS is the order on screen, and zero counts are dropped. With
  // published_new 2, rejected 5 and the rest 0 this gives "2 new" and "5 ruled out". The cast is
  // needed because Object.keys returns plain strings.
  const outcomes = (Object.keys(DISPOSITIONS) as RfpDisposition[])
    .filter((key) => counts[key] > 0)
    .map((key) => `${counts[key]} ${DISPOSITIONS[key]}`);
  const work = [
    countOf(searchDepth.completedQueries, 'search', 'searches'),
    `${countOf(searchDepth.sourceRecordsReviewed, 'listing')} seen`,
    ...outcomes,
  ];
  return (
    <div className="space-y-2 text-ui wrap-anywhere">
      <ul className="space-y-1">
        {tasks.map((task) => (
          <li key={`${task.channel} ${task.sourceRole} ${task.runId}`}>
            <div className="flex items-center justify-between gap-3">
              {taskLabel(task)}
              <StatusPill {...taskStatus(task)} />
            </div>
            {task.error && <p className="text-small text-ink-2">{task.error}</p>}
          </li>
        ))}
      </ul>
      {reducer?.error && <p className="text-failed-ink">{reducer.error}</p>}
      <p className="text-ink-2">{work.join(' · ')}</p>
      {budget && (
        <p className="text-ink-2">
          {formatCredits(budget.costMicros / MICROS_PER_USD)} used of the{' '}
          {formatCredits(budget.maxCostMicros / MICROS_PER_USD)} for this search
        </p>
      )}
      {examples.length > 0 && (
        <div className="space-y-1.5">
          <p className="kind">Looked at and left out</p>
          {examples.map(({ title, url, agency, rationale }) => (
            <p key={`${title} ${url} ${agency}`}>
              <ExternalLink url={url ?? ''} className="font-medium">
                {title}
              </ExternalLink>
              <span className="block text-ink-2">{rationale}</span>
            </p>
          ))}
        </div>
      )}
    </div>
  );
}

/** How the last search ended. What it could not reach is said without a click. */
export function LastScanReport() {
  // Data is undefined while loading and after a failed first load, and the section then renders
  // nothing.
  const report = api.rfp.latestScanReport.useQuery({ workspaceId: useActiveProjectId() }).data;
  if (!report || isActiveRfpState(report.lifecycle)) return null;
  // The creation time stands in when no finish time was recorded. Keying the finds by scanId
  // remounts them for a newer scan, so no component state carries over from the previous one.
  return (
    <section aria-label="Last search" className="space-y-1 border-b border-line px-4 py-3 text-ui">
      <p className="font-medium">{report.headline}</p>
      {report.coverageNote && <p className="text-needs-ink">{report.coverageNote}</p>}
      <Disclosure label={`Search report · ${localTime(report.finishedAt ?? report.createdAt)}`}>
        <ScanReportCard report={report} />
        <ScanFinds key={report.scanId} scanId={report.scanId} />
      </Disclosure>
    </section>
  );
}
