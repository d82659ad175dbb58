import { useEffect } from 'react';
import { toast } from 'sonner';
import { api } from './procedures/index.ts';

/** The files are checked while the window is open already, which takes a while for large ones. */
const ASK_AGAIN_MS = 10_000;

/** Tells of damage to the owner's data. Each notice stays until the owner has put it away, and never comes back. */
export function DataNotices() {
  const { data: notices } = api.application.dataNotices.useQuery(undefined, {
    refetchInterval: ASK_AGAIN_MS,
  });
  const { mutate: markRead } = api.application.markDataNoticeRead.useMutation();
  useEffect(() => {
    for (const { id, title, text } of notices ?? []) {
      const onRead = () => markRead({ id });
      toast.warning(title, {
        id,
        description: text,
        duration: Infinity,
        action: { label: 'Got it', onClick: onRead },
        onDismiss: onRead,
      });
    }
  }, [notices, markRead]);
  return null;
}
