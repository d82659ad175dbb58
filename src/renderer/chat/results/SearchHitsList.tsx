/*
 * Lists search hits under a count, numbered in the order they come. Each part of a hit may be
 * absent: a title with an address becomes a link, a title alone stays text, and an address alone
 * serves as its own link text. `ExternalLink` has the last word on whether an address can be
 * clicked.
 */
import { cn } from '#renderer/ui/cn.ts';
import type { SearchHit } from '../model/output/searchHits.ts';
import { ExternalLink } from './ExternalLink.tsx';

interface SearchHitsListProps {
  hits: SearchHit[];
  maxHeightClass?: string;
}

/**
 * No hits give "0 results" above an empty list. The list scrolls within `maxHeightClass` while the
 * count stays in view above it.
 */
export function SearchHitsList({ hits, maxHeightClass = 'max-h-64' }: SearchHitsListProps) {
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
