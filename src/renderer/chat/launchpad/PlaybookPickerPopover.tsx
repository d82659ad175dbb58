/*
 * Lists the most used playbooks in a popover that opens from the given tile, with a last row that
 * leads to all of them. The parent owns the open state, and the query waits for it, so nothing is
 * fetched before the first opening. Choosing a row closes the popover and then navigates.
 */
import { Play } from 'lucide-react';
import type { ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Popover } from '#renderer/ui/Popover.tsx';

const SHOWN = 3;

interface PlaybookPickerPopoverProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onNavigate: (path: string) => void;
  /** What it opens from: one button. */
  tile: ReactNode;
}

/** The playbooks that the owner runs most. */
export function PlaybookPickerPopover({ open, onOpenChange, onNavigate, tile }: PlaybookPickerPopoverProps) {
  const workspaceId = useActiveProjectId();
  const { data } = api.playbooks.list.useQuery({ workspaceId }, { enabled: open });
  // `toSorted` copies, which leaves the array in the query cache untouched. A missing count ranks
  // as 0, and ties keep the order of the answer.
  const most = (data ?? []).toSorted((a, b) => (b.usageCount ?? 0) - (a.usageCount ?? 0)).slice(0, SHOWN);
  const go = (path: string) => {
    onOpenChange(false);
    onNavigate(path);
  };
  // The empty notice needs `data`, so it does not flash up while the list is loading. The last row
  // is there in either case.
  return (
    <Popover trigger={tile} label="Run a workflow" open={open} onOpenChange={onOpenChange} className="p-1.5">
      {data && most.length === 0 && <p className="px-2.5 py-1.5 text-ink-2">No workflows yet</p>}
      {most.map(({ id, name }) => (
        <PickerRow key={id} onClick={() => go(`/playbooks/${encodeURIComponent(id)}?run=true`)}>
          <Play className="size-3.5! text-ink-2" />
          <span title={name} className="truncate">
            {name}
          </span>
        </PickerRow>
      ))}
      <PickerRow onClick={() => go('/playbooks')}>See all workflows</PickerRow>
    </Popover>
  );
}

const PickerRow = ({ onClick, children }: { onClick: () => void; children: ReactNode }) => (
  <button
    type="button"
    onClick={onClick}
    className="flex min-h-7.5 w-full items-center gap-2.5 rounded-2 px-2.5 text-left hover:bg-hover"
  >
    {children}
  </button>
);
