/*
 * Lists the imported tables as tiles, narrowed by the search text, and offers the button that
 * imports more. The two components share no state: a successful import invalidates the list's
 * query, and the list then fetches itself again. Long lists are revealed page by page from data
 * that is already loaded.
 */
import { Database, Upload } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { countOf } from '#shared/countOf.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { DatasetThumb } from '../thumbnails/DatasetThumb.tsx';
import { shortDate } from './documentList.ts';

/**
 * Counts tiles drawn, not tables fetched: with 130 tables, 60 are shown, then 120, then all.
 */
const PAGE_SIZE = 60;

/**
 * Gives “1 row” but “0 rows”, with larger numbers grouped as the user's locale has it.
 */
const rowsText = (count: number) => `${count.toLocaleString()} ${count === 1 ? 'row' : 'rows'}`;

export function ImportDataButton() {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const { mutate, isPending } = api.datasets.pickAndImport.useMutation({
    onError: toastError,
    // One import may partly succeed, so successes and failures are reported independently.
    // Cancelling the file choice reports nothing and leaves the list alone.
    onSuccess: ({ canceled, imported, failures }) => {
      if (canceled) return;
      void utils.datasets.listAll.invalidate();
      const [first] = imported;
      if (imported.length > 1) toast.success(`Imported ${imported.length} tables`);
      else if (first) toast.success(`Imported “${first.name}” · ${rowsText(first.rowCount)}`);
      // Each failed file gets a toast of its own, as the reasons may differ.
      for (const { name, reason } of failures) toast.error(`${name}: ${reason}`);
    },
  });
  return (
    <Button variant="accent" pending={isPending} onClick={() => mutate({ workspaceId })}>
      <Upload />
      Import data
    </Button>
  );
}

export function DocumentsDataTab({ query, now }: { query: string; now: number }) {
  const { data, error, refetch } = api.datasets.listAll.useQuery({ workspaceId: useActiveProjectId() });
  const [limit, setLimit] = useState(PAGE_SIZE);
  // Data is checked before the error, so a failed refetch leaves the tables already loaded on
  // screen.
  if (!data)
    return error ? <ErrorState text={error.message} onRetry={() => void refetch()} /> : <LoadingRows />;
  // Ignores case and outer spaces. An empty query is part of every name, so it keeps all tables.
  const found = data.filter(({ name }) => name.toLowerCase().includes(query.trim().toLowerCase()));
  if (found.length === 0) {
    return (
      <EmptyState
        icon={Database}
        title={data.length === 0 ? 'No data yet' : 'No table matches'}
        text="Import a CSV, JSON or Excel file. Agents can then calculate with it, and quote its figures in your documents."
      />
    );
  }
  return (
    <>
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(12rem,1fr))] gap-5 text-ui">
        {found.slice(0, limit).map((dataset) => (
          <li key={dataset.id} className="min-w-0">
            <DatasetThumb dataset={dataset} />
            <p title={dataset.name} className="mt-2 line-clamp-2 font-semibold wrap-anywhere">
              {dataset.name}
            </p>
            <p className="mt-1 truncate text-small text-ink-2">
              {rowsText(dataset.rowCount)} · {countOf(dataset.schema.length, 'column')} ·{' '}
              {shortDate(dataset.updatedAt, now)}
            </p>
          </li>
        ))}
      </ul>
      {found.length > limit && (
        <Button className="mt-5" onClick={() => setLimit(limit + PAGE_SIZE)}>
          Show more
        </Button>
      )}
    </>
  );
}
