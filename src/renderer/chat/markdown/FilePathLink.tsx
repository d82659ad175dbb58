import { getUntypedClient } from '@trpc/client';
import { FolderOpen } from 'lucide-react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';

export const fileBasename = (path: string): string =>
  path.slice(path.lastIndexOf(path.includes('\\') ? '\\' : '/') + 1);

/** Shows a file in the system's file manager. */
export function FilePathLink({ filePath }: { filePath: string }) {
  const { client } = api.useUtils();
  const reveal = () => {
    // The file may be gone: then nothing opens, and the path is still there to read.
    getUntypedClient(client)
      .mutation('artifacts.revealInFinder', { filePath })
      .catch(() => undefined);
  };
  return (
    <Tooltip text={<span className="break-all">{filePath}</span>}>
      <button
        type="button"
        onClick={reveal}
        className="inline-flex max-w-full items-baseline gap-1 rounded-1 font-medium text-accent-ink underline decoration-line-2 underline-offset-3 select-text hover:decoration-current"
      >
        <FolderOpen className="size-3.5! self-center" />
        <span className="truncate">{fileBasename(filePath)}</span>
      </button>
    </Tooltip>
  );
}
