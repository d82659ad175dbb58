import { TriangleAlert } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { api } from './procedures/index.ts';

/** The files are checked while the window is open already, which takes a while for large ones. */
const ASK_AGAIN_MS = 10_000;

/**
 * Tells of damage to the owner's data, above the page: it may have to be read while the page is used. Each notice stays
 * until the owner has put it away, and never comes back.
 */
export function DataNotices() {
  const { application } = api.useUtils();
  const { data: notices = [] } = api.application.dataNotices.useQuery(undefined, {
    refetchInterval: ASK_AGAIN_MS,
  });
  const markRead = api.application.markDataNoticeRead.useMutation({
    onSuccess: () => application.dataNotices.invalidate(),
    onError: toastError,
  });
  return notices.map(({ id, title, text }) => (
    <div
      key={id}
      role="status"
      className="flex shrink-0 items-start gap-2.5 border-b border-line bg-needs-tint py-2 pr-7 pl-8 text-ui text-needs-ink"
    >
      <TriangleAlert className="mt-0.5" />
      <p className="max-w-176 min-w-0 flex-1 wrap-anywhere">
        <b className="block font-semibold">{title}</b>
        {text}
      </p>
      <Button
        size="sm"
        className="ml-auto"
        pending={markRead.isPending && markRead.variables.id === id}
        onClick={() => markRead.mutate({ id })}
      >
        Got it
      </Button>
    </div>
  ));
}
