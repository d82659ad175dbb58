/*
 * Reads a tool's value twice, as search hits and as displayable output, and draws the first form
 * that fits: hits, table, key-value pairs or plain text. The raw value stands below it, either
 * openly or behind a button. Where no output can be made of the value, the raw form is shown
 * without a button, so something is drawn in any case.
 */
import { useMemo, useState } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { resolveDisplayableOutput } from '../model/output/displayableOutput.ts';
import { extractSearchHits, type SearchHit } from '../model/output/searchHits.ts';
import { ExternalLink } from './ExternalLink.tsx';
import { KeyValueResult } from './KeyValueResult.tsx';
import { RawValue } from './RawValue.tsx';
import { TabularResult } from './TabularResult.tsx';

interface ToolOutputPreviewProps {
  value: unknown;
  className?: string;
  /** Limits what scrolls. */
  maxHeightClass?: string;
  /** Keeps the raw data behind a button where there is a better form. */
  hideRawWhenStructured?: boolean;
}

/** What a tool returned, in the form that reads best. */
export function ToolOutputPreview({
  value,
  className,
  maxHeightClass = 'max-h-64',
  hideRawWhenStructured = true,
}: ToolOutputPreviewProps) {
  // Counts only while the button is there: without an output, or with hideRawWhenStructured off,
  // the raw value shows whatever this says.
  const [showRaw, setShowRaw] = useState(false);
  // Both readings are kept for as long as `value` is the same reference; a caller that builds a
  // new object for each render has them made anew each time.
  const output = useMemo(() => resolveDisplayableOutput(value), [value]);
  // Hits come before any output in the choice of form, but the button depends on the output alone.
  // An empty list would still count as hits and read "0 results"; only a missing one passes the
  // choice on.
  const hits = useMemo(() => extractSearchHits(value), [value]);
  return (
    <div className={cn('space-y-1.5 text-ui', className)}>
      {hits ? (
        <SearchHitsList hits={hits} maxHeightClass={maxHeightClass} />
      ) : output?.kind === 'table' ? (
        <TabularResult rows={output.rows} rawResult={value} maxHeightClass={maxHeightClass} />
      ) : output?.kind === 'key-value' ? (
        <KeyValueResult entries={output.entries} />
      ) : output ? (
        <p className={cn('overflow-auto wrap-anywhere whitespace-pre-wrap', maxHeightClass)}>{output.text}</p>
      ) : null}
      {output && hideRawWhenStructured && (
        <button
          type="button"
          aria-expanded={showRaw}
          onClick={() => setShowRaw(!showRaw)}
          className="rounded-1 text-small text-ink-3 hover:text-ink"
        >
          {showRaw ? 'Hide raw JSON' : 'Show raw JSON'}
        </button>
      )}
      {(!output || showRaw || !hideRawWhenStructured) && (
        <RawValue value={value} className={maxHeightClass} />
      )}
    </div>
  );
}

interface SearchHitsListProps {
  hits: SearchHit[];
  maxHeightClass?: string;
}

/**
 * The height limit applies to the list, so the count above it stays in view while the hits scroll.
 * A hit with a title and a url links its title, one with only a url shows the url itself, and one
 * with neither keeps its number and snippet.
 */
function SearchHitsList({ hits, maxHeightClass = 'max-h-64' }: SearchHitsListProps) {
  return (
    <div>
      <h4 className="text-small font-medium text-ink-3">
        {hits.length} {hits.length === 1 ? 'result' : 'results'}
      </h4>
      <ol className={cn('overflow-auto', maxHeightClass)}>
        {hits.map(({ title, url, snippet }, index) => (
          // Hits have no id, and a result never changes.
          // eslint-disable-next-line react/no-array-index-key
          <li key={index} className="flex gap-2 border-t border-line py-1.5 first:border-t-0">
            <span className="text-ink-3">{index + 1}.</span>
            <div className="min-w-0">
              {title && (
                <p className="font-medium">
                  {url ? (
                    <ExternalLink url={url} marked>
                      {title}
                    </ExternalLink>
                  ) : (
                    title
                  )}
                </p>
              )}
              {url && !title && (
                <ExternalLink url={url} marked className="break-all">
                  {url}
                </ExternalLink>
              )}
              {snippet && <p className="line-clamp-4 text-small text-ink-2">{snippet}</p>}
            </div>
          </li>
        ))}
      </ol>
    </div>
  );
}
