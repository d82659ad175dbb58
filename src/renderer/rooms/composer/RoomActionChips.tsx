/*
 * Works out which one-click actions a room offers and draws them as a row of buttons. A pure
 * function derives the actions from the program's work contract and the state of the first task;
 * the components know nothing of scans and only follow the fields of each action. An action either
 * runs directly or opens a menu of options, and a running one shows its busy label instead.
 */
import { ChevronDown, History, Play, ScanSearch, type LucideIcon } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';
import type { ProgramDefinition } from '#shared/rooms/index.ts';
import type { RoomFirstTask } from '../screen/useFirstTask.ts';

interface RoomAction {
  id: string;
  label: string;
  icon: LucideIcon;
  /** Given while it runs. */
  busyLabel?: string;
  /**
   * When set, the chip is disabled and this text becomes its tooltip.
   */
  disabledReason?: string;
  run?: () => void;
  /**
   * When present, the chip opens a menu and each option brings its own run.
   */
  options?: { id: string; label: string; detail?: string; run: () => void }[];
}

/** What a room can be told with one click. */
export function roomActionsOf({ workContract }: ProgramDefinition, first: RoomFirstTask): RoomAction[] {
  // Without a contract there is at most one action, and it opens the first task through setOpen
  // rather than starting it.
  if (!workContract) {
    const run = () => first.setOpen(true);
    const busyLabel = first.isBusy ? 'Working…' : undefined;
    return !first.hasTask ? [] : [{ id: 'task', label: 'Run first task', icon: Play, busyLabel, run }];
  }
  const { firstTask, scanOptions, unit } = workContract;
  const scan = { id: 'scan', icon: ScanSearch, busyLabel: first.isBusy ? 'Reviewing…' : undefined };
  // The module path passes no mode or label and ends here, so it offers neither scan options nor a
  // resume.
  if (first.usesModule) return [{ ...scan, label: 'Check now', run: () => first.runFirstTask() }];
  // With a limit of 20 and the plural "files" the detail reads "Up to 20 files".
  const option = (id: 'incremental' | 'full', label: string, most: number) => ({
    id,
    label,
    detail: `Up to ${most} ${unit.plural}`,
    run: () => first.runFirstTask(id, label),
  });
  // The menu needs both scan options and a ready source. Otherwise one click starts the task with
  // an undefined mode under the contract's own title. Exactly one of options and run is set.
  const how =
    scanOptions && first.sourceReady
      ? {
          options: [
            option('incremental', 'New since last scan', scanOptions.incrementalMaxItems),
            option('full', 'Full source scan', scanOptions.fullMaxItems),
          ],
        }
      : { run: () => first.runFirstTask(undefined, firstTask.title) };
  const resume = {
    id: 'resume',
    label: 'Resume scan',
    icon: History,
    disabledReason: first.isBusy ? 'A review is under way.' : undefined,
    run: () => first.resumeScan('Resume scan'),
  };
  // Resume stays visible but disabled during a review, while the scan chip shows that it is busy.
  return [{ ...scan, label: firstTask.title, ...how }, ...(first.canResume ? [resume] : [])];
}

export function RoomActionChips({ actions }: { actions: readonly RoomAction[] }) {
  if (actions.length === 0) return null;
  return (
    <div role="toolbar" aria-label="Room actions" className="mt-1 flex flex-wrap gap-2">
      {actions.map((action) => (
        <RoomActionChip key={action.id} {...action} />
      ))}
    </div>
  );
}

function RoomActionChip({ label, icon: Icon, busyLabel, disabledReason, run, options }: RoomAction) {
  // The presence of a busy label is the only sign of running work, so it must be undefined when
  // idle.
  const isBusy = busyLabel !== undefined;
  const chip = (
    <Button
      size="sm"
      pending={isBusy}
      disabled={disabledReason !== undefined}
      title={disabledReason}
      onClick={run}
    >
      {!isBusy && <Icon />}
      {busyLabel ?? label}
      {options && <ChevronDown />}
    </Button>
  );
  // A busy chip is returned without its menu, so no second option can be picked from it meanwhile.
  if (!options || isBusy) return chip;
  return (
    <Menu side="top" trigger={chip}>
      {options.map((option) => (
        <MenuItem key={option.id} onSelect={option.run}>
          <span className="py-1">
            {option.label}
            <span className="block text-small text-ink-2">{option.detail}</span>
          </span>
        </MenuItem>
      ))}
    </Menu>
  );
}
