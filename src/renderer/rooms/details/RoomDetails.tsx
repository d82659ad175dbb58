import { lazy, Suspense } from 'react';
import { useSearchParams } from 'react-router';
import { useRoom } from '../screen/roomContext.ts';
import { useParamWriter } from '../screen/useRoomWall.ts';

const PANELS = ['about', 'crew', 'direvi', 'knowledge', 'advanced'] as const;

const ProgramDetailsDialog = lazy(async () => ({
  default: (await import('./ProgramDetailsDialog.tsx')).ProgramDetailsDialog,
}));

/** The address says whether the details are open, and where, so that any screen can lead there. */
function useProgramDetailsPanel() {
  const [params] = useSearchParams();
  const writeParams = useParamWriter();
  const tab = PANELS.find((panel) => panel === params.get('panel'));
  return {
    open: tab !== undefined,
    tab: tab ?? 'about',
    job: params.get('job') ?? undefined,
    openPanel: useRoom().openDetails,
    closePanel: () => writeParams({ panel: undefined, job: undefined }),
  };
}

/** Closed, it loads and reads nothing. */
export function RoomDetails() {
  const { open, tab, job, openPanel, closePanel } = useProgramDetailsPanel();
  return (
    <Suspense>
      {open && <ProgramDetailsDialog tab={tab} job={job} onTabChange={openPanel} onClose={closePanel} />}
    </Suspense>
  );
}
