import { useEffect, useEffectEvent, useState } from 'react';
import { useLocation, useNavigate, type Location } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { offer } from '#renderer/ui/offer.ts';
import { createRunWatcher } from './createRunWatcher.ts';
import { runNotice, type Notice } from './runNotice.ts';
import { scanGroupNotification } from './scanGroupNotification.ts';
import { runNotificationUrl, type WatchedRun } from './watchedRun.ts';

const RFP_ROOM = '/programs/rfp';

/** What went well is read where it leads. Here it would lie over the page's heading. */
const IN_SHORT = { title: 'line-clamp-1!', description: 'line-clamp-1!' };

/** The owner is on the page of the run, or in the room that gets its answer, and reads it there. */
const isAnsweredOnScreen = (run: WatchedRun, { pathname, search }: Location): boolean =>
  pathname + search === runNotificationUrl(run) ||
  (run.status === 'completed' &&
    typeof run.inputs?.roomProgramId === 'string' &&
    pathname === `/programs/${encodeURIComponent(run.inputs.roomProgramId)}`);

/** Tells the owner, wherever they are, what has ended. */
export function RunToasts({ runs }: { runs: readonly WatchedRun[] | undefined }) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const location = useLocation();
  const utils = api.useUtils();
  const [watcher] = useState(createRunWatcher);

  const show = ({ kind, title, description }: Notice, address: string) =>
    toast[kind](title, {
      description,
      ...(kind === 'success' && { classNames: IN_SHORT }),
      ...offer('View', () => void navigate(address)),
    });

  const showScanGroup = async (groupId: string) => {
    try {
      const group = await utils.rfp.scanGroup.fetch({ workspaceId, groupId }, { staleTime: 0 });
      const notice = scanGroupNotification(group);
      if (notice) show(notice, RFP_ROOM);
      else watcher.release(groupId);
    } catch {
      watcher.release(groupId);
    }
  };

  const tellNews = useEffectEvent((listed: readonly WatchedRun[]) => {
    const ended = watcher.next(listed);
    // Home shows what came of them no later than the toast.
    if (ended.length > 0)
      for (const list of [utils.home.decisionStack, utils.feed.listItems]) void list.invalidate();
    for (const news of ended) {
      if (news.kind === 'scanGroup') {
        void showScanGroup(news.groupId);
        continue;
      }
      if (isAnsweredOnScreen(news.run, location)) continue;
      const notice = runNotice(news.run);
      if (notice) show(notice, runNotificationUrl(news.run));
    }
  });
  useEffect(() => {
    if (runs) tellNews(runs);
  }, [runs]);
  return null;
}
