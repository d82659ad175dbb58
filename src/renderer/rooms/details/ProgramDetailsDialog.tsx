/*
 * Shows a room's settings as a dialog with five tabs. The caller owns the selected tab and the
 * open job and is told of changes through callbacks, so nothing here remembers them. The machinery
 * query runs at this level because two panes, crew and schedule, share its result; the room itself
 * comes from useRoom.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { TabPanel, Tabs, type Tab } from '#renderer/ui/Tabs.tsx';
import { useRoom, type Room } from '../screen/roomContext.ts';
import { AboutPane } from './AboutPane.tsx';
import { AdvancedPane } from './AdvancedPane.tsx';
import { CrewPane } from './CrewPane.tsx';
import { KnowledgePane } from './KnowledgePane.tsx';
import { FRESH, Problem } from './paneParts.tsx';
import { SchedulePane } from './schedule/SchedulePane.tsx';

/**
 * Taken from the first parameter of the room's openDetails, so the tabs here and the tabs that
 * other screens can ask for cannot drift apart without a type error.
 */
type DetailsTab = Parameters<Room['openDetails']>[0];

/**
 * The array order is the order of the tabs on screen. The values are also the keys of the panes
 * object below, so a new tab needs an entry in both.
 */
const TABS: readonly Tab<DetailsTab>[] = [
  { value: 'about', label: 'About' },
  { value: 'crew', label: 'Crew' },
  { value: 'direvi', label: 'Schedule' },
  { value: 'knowledge', label: 'Knowledge' },
  { value: 'advanced', label: 'Advanced' },
];

interface ProgramDetailsDialogProps {
  tab: DetailsTab;
  /** The job whose record is open. */
  job: string | undefined;
  onTabChange: (tab: DetailsTab) => void;
  /**
   * Called on any open change that the dialog reports. The dialog is rendered with open fixed to
   * true, so it goes away only when the parent stops rendering it.
   */
  onClose: () => void;
}

/** A room's standing settings. */
export function ProgramDetailsDialog({ tab, job, onTabChange, onClose }: ProgramDetailsDialogProps) {
  const { key, program } = useRoom();
  // An error from this query is shown at the top of whichever tab is rendered, including tabs that
  // do not use machinery.
  const { data, error } = api.programs.machinery.useQuery(key, FRESH);
  // Turns null into undefined, so the panes have a single "no value" case to handle, whether the
  // query is still loading, has failed or returned null.
  const machinery = data ?? undefined;
  // Creating these elements does not mount the panes; a pane starts its own queries only once its
  // TabPanel renders it.
  const panes = {
    about: <AboutPane />,
    crew: <CrewPane machinery={machinery} />,
    direvi: <SchedulePane machinery={machinery} job={job} />,
    knowledge: <KnowledgePane />,
    advanced: <AdvancedPane />,
  };
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={program.roomHandle}
      description={
        program.description && (
          <span title={program.description} className="line-clamp-2">
            {program.description}
          </span>
        )
      }
      className="max-w-176"
    >
      <Tabs label="Room details" tabs={TABS} value={tab} onValueChange={onTabChange}>
        {TABS.map(({ value }) => (
          <TabPanel
            key={value}
            value={value}
            className="relative -mr-3.5 -ml-1 h-[min(65vh,560px,100vh-14rem)] space-y-6 overflow-y-auto px-1 pt-4 pb-1 text-ui -outline-offset-2 [scrollbar-gutter:stable]"
          >
            <Problem of={error} />
            {panes[value]}
          </TabPanel>
        ))}
      </Tabs>
    </Dialog>
  );
}
