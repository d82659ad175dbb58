import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { columnKind } from './columnKind.ts';

const dayOf = (time: string): string =>
  new Date(time).toLocaleDateString(undefined, { day: 'numeric', month: 'short', year: 'numeric' });

/** Every table of a workspace, to look at its columns, keep it beyond its run or chat, or delete it. */
export function WorkspaceDatasetsList({ workspaceId }: { workspaceId: string }) {
  const utils = api.useUtils();
  const { data: datasets, error, refetch } = api.datasets.listAll.useQuery({ workspaceId });
  const [describedId, setDescribedId] = useState<string | null>(null);
  const [droppedId, setDroppedId] = useState<string | null>(null);
  const outcome = { onError: toastError, onSuccess: () => utils.datasets.invalidate() };
  const promote = api.datasets.promote.useMutation(outcome);
  const drop = api.datasets.drop.useMutation(outcome);

  if (error) return <ErrorState text={error.message} onRetry={() => void refetch()} />;
  if (!datasets) {
    return (
      <p role="status" className="flex items-center gap-2 text-ui text-ink-2">
        <Spinner /> loading…
      </p>
    );
  }
  if (datasets.length === 0) {
    return (
      <p className="text-ui text-ink-2">
        No lists yet. Import a CSV or Excel file, and agents can calculate with it.
      </p>
    );
  }
  const described = datasets.find(({ id }) => id === describedId);
  const dropped = datasets.find(({ id }) => id === droppedId);

  return (
    <>
      <ul className="max-w-140 text-ui">
        {datasets.map(({ id, name, rowCount, scopeKind, expiresAt }) => (
          <li key={id} className="flex items-center rounded-2 hover:bg-hover">
            <button
              type="button"
              onClick={() => setDescribedId(id)}
              className="flex h-7.5 min-w-0 flex-1 items-center gap-2 rounded-2 px-2 text-left"
            >
              <span className="truncate font-medium">{name}</span>
              <span className="shrink-0 text-small text-ink-2">
                {rowCount.toLocaleString()} {rowCount === 1 ? 'row' : 'rows'}
              </span>
              {scopeKind === 'workspace' && <Pill title="It stays until you delete it">kept</Pill>}
              {expiresAt && <span className="shrink-0 text-small text-ink-2">until {dayOf(expiresAt)}</span>}
            </button>
            <Menu align="end" trigger={<IconButton icon={Ellipsis} label={`Actions for ${name}`} />}>
              <MenuItem onSelect={() => setDescribedId(id)}>Show columns</MenuItem>
              <MenuItem
                disabled={scopeKind === 'workspace' || promote.isPending}
                onSelect={() => promote.mutate({ datasetId: id })}
              >
                Keep
              </MenuItem>
              <MenuSeparator />
              <MenuItem destructive disabled={drop.isPending} onSelect={() => setDroppedId(id)}>
                Delete
              </MenuItem>
            </Menu>
          </li>
        ))}
      </ul>
      {described && (
        <Dialog
          open
          onOpenChange={() => setDescribedId(null)}
          title={described.name}
          description={described.description || `${described.rowCount.toLocaleString()} rows`}
        >
          <Table>
            <thead>
              <tr>
                <Th>Column</Th>
                <Th>Type</Th>
              </tr>
            </thead>
            <tbody>
              {described.schema.map(({ name, duckType }) => (
                <tr key={name}>
                  <Td className="truncate">{name}</Td>
                  <Td className="text-ink-2">{columnKind(duckType)}</Td>
                </tr>
              ))}
            </tbody>
          </Table>
        </Dialog>
      )}
      {dropped && (
        <ConfirmDialog
          open
          onOpenChange={() => setDroppedId(null)}
          title={`Delete “${dropped.name}”?`}
          description="Figures in documents that come from this list can no longer be refreshed. Your own file stays."
          confirmLabel="Delete"
          variant="danger"
          pending={drop.isPending}
          onConfirm={() => drop.mutate({ datasetId: dropped.id })}
        />
      )}
    </>
  );
}
