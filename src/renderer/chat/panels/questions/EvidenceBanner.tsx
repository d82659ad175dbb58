/*
 * Sums up the results behind a gate as counted pills, with up to three recent failures listed
 * below them. The summary arrives untyped, so each member is checked before use: a count that is
 * no number becomes 0, and a failure that is no record is dropped. The counts decide whether the
 * banner appears at all; failures alone don't bring it up.
 */
import { isRecord } from '#shared/isRecord.ts';
import { Pill } from '#renderer/ui/Pill.tsx';

const MAX_REASON = 80;
const MAX_FAILURES = 3;

const countOf = (value: unknown): number => (typeof value === 'number' ? value : 0);

/** What the work rests on that the owner has to judge. */
export function EvidenceBanner({ summary }: { summary: Record<string, unknown> }) {
  const { structuralResults, rawResults, failedResults, deniedResults, recentFailures } = summary;
  const chips = [
    { count: countOf(structuralResults), word: 'structured', tone: 'done' },
    { count: countOf(rawResults), word: 'raw', tone: 'needs' },
    { count: countOf(failedResults), word: 'failed', tone: 'failed' },
    { count: countOf(deniedResults), word: 'denied', tone: 'failed' },
  ] as const;
  // Zero counts get no pill, and with all four at zero nothing is rendered, whatever
  // `recentFailures` holds.
  const shown = chips.filter(({ count }) => count > 0);
  if (shown.length === 0) return null;

  // Filtered before it is cut to `MAX_FAILURES`, so a malformed entry doesn't take one of the
  // three places.
  const failures = (Array.isArray(recentFailures) ? recentFailures : []).filter(isRecord);
  return (
    <div className="space-y-1.5 rounded-2 border border-line bg-sheet px-3 py-2">
      <p className="flex flex-wrap items-center gap-1.5 text-small text-ink-2">
        Upstream evidence this gate rests on:
        {shown.map(({ count, word, tone }) => (
          <Pill key={word} tone={tone}>
            {count} {word}
          </Pill>
        ))}
      </p>
      {failures.length > 0 && (
        <ul className="text-small text-ink-2">
          {failures.slice(0, MAX_FAILURES).map((failure, index) => (
            // One tool may fail twice for one reason.
            // eslint-disable-next-line react/no-array-index-key
            <li key={index} className="wrap-anywhere">
              {describe(failure)}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

function describe({ tool, reason }: Record<string, unknown>): string {
  const name = typeof tool === 'string' ? tool : 'Unknown tool';
  // Without a usable reason the name stands alone, with no dangling colon. A reason of 80
  // characters stays whole; one of 81 becomes its first 80 and an ellipsis.
  if (typeof reason !== 'string' || reason === '') return name;
  return `${name}: ${reason.length > MAX_REASON ? `${reason.slice(0, MAX_REASON)}…` : reason}`;
}
