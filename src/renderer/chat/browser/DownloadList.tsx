/*
 * Lists the files that a browser run downloaded, with their size and whether they were read. When
 * a room is given, each file also gets a button that adds it to that room's files. Every button
 * keeps its own request, so adding one file neither blocks nor marks the others.
 */
import { FileDown } from 'lucide-react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { formatBytes } from '../model/activity/browserRow.ts';
import type { BrowserDownload } from '../model/activity/browserRuns.ts';

interface DownloadListProps {
  downloads: BrowserDownload[];
  /**
   * Undefined where there is no room to add to; the files are then listed without buttons.
   */
  programId: string | undefined;
}

export const DownloadList = ({ downloads, programId }: DownloadListProps) => (
  <div>
    <p className="text-small font-medium text-ink-3">Downloaded file{downloads.length === 1 ? '' : 's'}</p>
    <ul>
      {downloads.map(({ path, name, bytes, read, note }) => (
        <li key={path} className="py-0.5 text-ui">
          <p className="flex items-center gap-2">
            <FileDown className="size-3.5! text-ink-3" />
            <span title={name} className="min-w-0 truncate">
              {name}
            </span>
            <span className="shrink-0 text-small text-ink-3">{formatBytes(bytes)}</span>
            {read && <Pill className="h-4.5">Read</Pill>}
            {programId && <AddToRoomButton {...{ programId, path, name }} />}
          </p>
          {note && <p className="pl-5.5 text-small text-ink-3">{note}</p>}
        </li>
      ))}
    </ul>
  </div>
);

function AddToRoomButton({ programId, path, name }: { programId: string; path: string; name: string }) {
  const workspaceId = useActiveProjectId();
  // "Added" lives in this mutation's state, so it lasts only while the button stays mounted.
  const add = api.browser.addDownloadToRoom.useMutation({
    onSuccess: () => toast.success(`Added ${name} to room files`),
    onError: ({ message }) => toast.error(message || 'Could not add the file to room files'),
  });
  // Disabled after success, so the same button cannot add its file twice. After a failure it can
  // be pressed again.
  return (
    <Button
      size="sm"
      className="ml-auto"
      pending={add.isPending}
      disabled={add.isSuccess}
      onClick={() => add.mutate({ workspaceId, programId, path })}
    >
      {add.isSuccess ? 'Added' : 'Add to room files'}
    </Button>
  );
}
