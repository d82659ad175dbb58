import { TriangleAlert } from 'lucide-react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { toldAfter } from '#shared/approval/index.ts';

/** Beside a reply that is about to go out: what the owner has told since it was written, which it may contradict. */
export function ToldSince({ written, message }: { written: string | undefined; message: string }) {
  const workspaceId = useActiveProjectId();
  const { data: told = [] } = api.memory.toldSince.useQuery(
    { workspaceId, written: written ?? '', message },
    { enabled: written !== undefined, staleTime: 0 },
  );
  return (
    told.length > 0 && (
      <p className="flex gap-2 text-ui">
        <TriangleAlert className="mt-px text-needs-ink" />
        <span className="min-w-0 wrap-anywhere">{toldAfter(told)}</span>
      </p>
    )
  );
}
