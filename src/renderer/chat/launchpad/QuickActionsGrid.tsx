/*
 * Draws the quick actions as tiles and carries out what each one stands for. A press is first
 * reported to the main process and then handled by the kind of its behavior: a path goes to
 * `onNavigate`, a text to `onPromptClick`. Actions of the kind `playbook_picker` are wrapped in a
 * popover instead, which fetches playbooks once it opens. The icon lookup here also serves the
 * attention strip of the launchpad.
 */
import {
  CircleAlert,
  Clock,
  FileText,
  ListChecks,
  Play,
  Plug,
  Search,
  Sparkles,
  Users,
  type LucideIcon,
} from 'lucide-react';
import { useState, type ComponentProps, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Popover } from '#renderer/ui/Popover.tsx';
import type { QuickAction } from '#shared/homepage.ts';

interface QuickActionsGridProps {
  actions: readonly QuickAction[];
  onPromptClick: (text: string) => void;
  onNavigate: (path: string) => void;
}

/**
 * Exported so that the loading placeholders stand in the same columns as the tiles that replace
 * them.
 */
export const gridStyles = 'grid grid-cols-2 gap-2 wide:grid-cols-3';
/** So few would hang to the left of three columns. */
const narrowGridStyles = 'mx-auto grid max-w-110 auto-cols-fr grid-flow-col gap-2';

/** Things to begin with. */
export function QuickActionsGrid({ actions, onPromptClick, onNavigate }: QuickActionsGridProps) {
  const workspaceId = useActiveProjectId();
  const { client } = api.useUtils();
  // The id of the action whose picker is open. One value for the whole grid means that two pickers
  // cannot be open at once.
  const [openPicker, setOpenPicker] = useState<string>();

  function press({ id, title, behavior }: QuickAction): void {
    // Only counted: the action goes on whether that works or not.
    client.suggestions.trackClick
      .mutate({ workspaceId, suggestionId: id, type: 'action', text: title })
      .catch(() => {});
    // `playbook_picker` has no branch, because its popover does the work. `open_command_palette`
    // fills the composer with the start of a sentence; the space at its end lets the owner type
    // straight on.
    if (behavior.kind === 'navigate') onNavigate(behavior.path);
    else if (behavior.kind === 'prefill_chat') onPromptClick(behavior.text);
    else if (behavior.kind === 'open_command_palette') onPromptClick('Search my workspace for ');
  }

  // Three or more actions fill the regular grid; one or two share equal columns in a narrower,
  // centred one.
  return (
    <div className={actions.length > 2 ? gridStyles : narrowGridStyles}>
      {actions.map((action) => {
        const tile = (
          <ActionTile action={action} icon={actionIcon(action.icon)} onClick={() => press(action)} />
        );
        // The tile is the popover's trigger here. Otherwise its wrapper has `contents`, which
        // gives it no box of its own, so the button itself becomes the grid item and stretches
        // with its row.
        return action.behavior.kind === 'playbook_picker' ? (
          <PlaybookPickerPopover
            key={action.id}
            open={openPicker === action.id}
            onOpenChange={(open) => setOpenPicker(open ? action.id : undefined)}
            onNavigate={onNavigate}
            tile={tile}
          />
        ) : (
          <div key={action.id} className="contents">
            {tile}
          </div>
        );
      })}
    </div>
  );
}

/**
 * Takes all button props, so that whoever wraps the tile can put handlers and attributes on the
 * real button.
 */
interface ActionTileProps extends ComponentProps<'button'> {
  action: QuickAction;
  icon: LucideIcon;
}

/**
 * `rest` must reach the button, or `onClick` and anything added from outside would be lost.
 * `className` comes after the spread, so a class passed in has no effect.
 */
function ActionTile({ action, icon: Icon, ...rest }: ActionTileProps) {
  // A missing badge counts as 0, and `badge > 0` then yields `false`, which React does not draw; a
  // bare `badge &&` would print the 0.
  const { title, subtitle, badge = 0 } = action;
  return (
    <button
      type="button"
      {...rest}
      className="rounded-3 border border-line p-3 text-left text-ui hover:bg-hover"
    >
      <span className="flex items-center gap-2 text-ink-2">
        <Icon />
        {badge > 0 && (
          <span className="ml-auto rounded-full bg-needs-tint px-1.75 text-small font-medium text-needs-ink">
            {badge}
          </span>
        )}
      </span>
      <b className="mt-1.5 block font-medium">{title}</b>
      <span className="block text-small text-ink-2">{subtitle}</span>
    </button>
  );
}

/**
 * Keys are matched exactly, including case. An icon that is not entered here falls back to the
 * default of the lookup that was asked.
 */
const icons = new Map<string, LucideIcon>([
  ['Clock', Clock],
  ['AlertCircle', CircleAlert],
  ['ListChecks', ListChecks],
  ['Users', Users],
  ['Plug', Plug],
  ['Sparkles', Sparkles],
  ['FileText', FileText],
  ['Play', Play],
  ['Search', Search],
]);

/**
 * An unknown key becomes a warning sign here but sparkles for a quick action, in keeping with what
 * each list is about.
 */
export const attentionIcon = (key: string): LucideIcon => icons.get(key) ?? CircleAlert;
const actionIcon = (key: string): LucideIcon => icons.get(key) ?? Sparkles;

const SHOWN = 3;

interface PlaybookPickerPopoverProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onNavigate: (path: string) => void;
  /** What it opens from: one button. */
  tile: ReactNode;
}

/** The playbooks that the owner runs most. */
function PlaybookPickerPopover({ open, onOpenChange, onNavigate, tile }: PlaybookPickerPopoverProps) {
  const workspaceId = useActiveProjectId();
  // Each picker tile mounts this component, open or not, so `enabled` keeps closed ones from
  // fetching.
  const { data } = api.playbooks.list.useQuery({ workspaceId }, { enabled: open });
  // Sorted as a copy, since the array belongs to the query cache. With counts 3, none, 7, 0 and 7
  // the result is 7, 7, 3: the missing count ranks as 0, and the two sevens keep their order.
  const most = (data ?? []).toSorted((a, b) => (b.usageCount ?? 0) - (a.usageCount ?? 0)).slice(0, SHOWN);
  // Closes by hand, because the open state lives in the grid and following a row does not reset
  // it.
  const go = (path: string) => {
    onOpenChange(false);
    onNavigate(path);
  };
  // Ids are encoded because they become one segment of the path; a slash or question mark inside
  // one would otherwise change the route.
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
