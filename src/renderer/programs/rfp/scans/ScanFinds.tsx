/*
 * Shows what one search found as two collapsible lists, each a paged query keyed by the active
 * project and the scan. Both list components flatten the pages loaded so far into rows and hand
 * the raw query to a shared frame, which draws loading, error, empty and paging states the same
 * way. The rows themselves go through one item component, which leaves out whatever a find lacks.
 */
import type { ReactNode } from 'react';
import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { Note, Problem } from '#renderer/rooms/details/paneParts.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { DISPOSITIONS } from './scanWords.ts';

/** Everything that a finished search found: what it weighed, and what it only saw. */
export const ScanFinds = ({ scanId }: { scanId: string }) => (
  <>
    <Disclosure label="All that was weighed">
      <Weighed scanId={scanId} />
    </Disclosure>
    <Disclosure label="Seen, but not looked at closely">
      <Deferred scanId={scanId} />
    </Disclosure>
  </>
);

/**
 * A null cursor tells the query library that the last page is reached; hasNextPage then turns
 * false and "Show more" goes away.
 */
const nextPage = { getNextPageParam: (last: { nextCursor: string | null }) => last.nextCursor };

function Weighed({ scanId }: { scanId: string }) {
  const list = api.rfp.scanResults.useInfiniteQuery({ workspaceId: useActiveProjectId(), scanId }, nextPage);
  // Rows stay undefined until a first page has arrived, so a list that is loading or failed at
  // once is not reported as empty.
  const rows = list.data?.pages.flatMap((page) => page.rows);
  // A score of 71.6 reads "fit 72" and a score of 0 still reads "fit 0". Only null gives false,
  // which the item drops from its detail line.
  return (
    <Finds list={list} isEmpty={rows?.length === 0}>
      {rows?.map(({ key, title, url, agency, score, disposition, rationale }) => (
        <Find
          key={key}
          title={title}
          url={url}
          detail={[DISPOSITIONS[disposition], score !== null && `fit ${Math.round(score)}`, agency]}
        >
          {rationale}
        </Find>
      ))}
    </Finds>
  );
}

function Deferred({ scanId }: { scanId: string }) {
  const key = { workspaceId: useActiveProjectId(), scanId };
  const list = api.rfp.deferredDiscoveries.useInfiniteQuery(key, nextPage);
  const rows = list.data?.pages.flatMap((page) => page.rows);
  return (
    <Finds list={list} isEmpty={rows?.length === 0}>
      {rows?.map(({ id, title, url }) => (
        <Find key={id} title={title} url={url} />
      ))}
    </Finds>
  );
}

interface FindsProps {
  /**
   * Names just the query fields used here, so two queries with different row types both fit.
   */
  list: {
    error: { message: string } | null;
    isPending: boolean;
    hasNextPage: boolean;
    isFetchingNextPage: boolean;
    fetchNextPage: () => unknown;
  };
  isEmpty: boolean;
  children: ReactNode;
}

const Finds = ({ list, isEmpty, children }: FindsProps) => (
  <div className="space-y-1.5 py-1">
    {list.isPending && <LoadingRows rows={2} />}
    <Problem of={list.error} />
    {isEmpty && <Note>Nothing.</Note>}
    <ul className="space-y-1.5 empty:hidden">{children}</ul>
    {list.hasNextPage && (
      <Button
        size="sm"
        variant="quiet"
        pending={list.isFetchingNextPage}
        onClick={() => void list.fetchNextPage()}
      >
        Show more
      </Button>
    )}
  </div>
);

interface FindProps {
  title: string;
  url: string | null;
  detail?: (string | false | null)[];
  children?: string;
}

/**
 * A missing url is passed on as an empty string. Without detail the whole optional chain yields
 * undefined, the span stays empty and its empty:hidden class removes it from the layout.
 */
const Find = ({ title, url, detail, children }: FindProps) => (
  <li>
    <ExternalLink url={url ?? ''} className="font-medium">
      {title}
    </ExternalLink>
    <span className="block text-small text-ink-3 empty:hidden">{detail?.filter(Boolean).join(' · ')}</span>
    <span className="block text-ink-2 empty:hidden">{children}</span>
  </li>
);
