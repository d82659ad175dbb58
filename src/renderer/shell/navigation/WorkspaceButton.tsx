import {
  Archive,
  ChevronsUpDown,
  LogOut,
  MessageSquareText,
  Moon,
  PanelLeftClose,
  PanelLeftOpen,
  Pencil,
  Plus,
  Power,
  Sun,
} from 'lucide-react';
import { useState } from 'react';
import { useFeedbackDialog } from '#renderer/shell/feedback/useFeedbackDialog.ts';
import { useSignOut } from '#renderer/shell/sign-in/accountChange.ts';
import { useTheme } from '#renderer/shell/theme.tsx';
import { LoseTextDialog, QuitDialog } from '#renderer/shell/workspaces/QuitDialog.tsx';
import { useQuit } from '#renderer/shell/workspaces/useQuit.ts';
import { useWorkspaces } from '#renderer/shell/workspaces/useWorkspaces.ts';
import { useWorkspaceDialog } from '#renderer/shell/workspaces/workspaceDialog.ts';
import { WorkspaceMark } from '#renderer/shell/workspaces/WorkspaceMark.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Menu, MenuChoice, MenuItem, MenuLabel, MenuSeparator, MenuSub } from '#renderer/ui/Menu.tsx';
import { api } from '../procedures/index.ts';
import { useSignInStatus } from '../sign-in/useSignIn.ts';
import { usePerformSwitch, useReopenWorkspace } from '../workspaces/useEnterWorkspace.ts';
import { tileStyles } from './tileStyles.ts';

interface WorkspaceButtonProps {
  name: string;
  collapsed: boolean;
  /** Absent where the rail has to stay collapsed. */
  onToggleRail?: () => void;
}

/** The workspace's name, and behind it the others and what concerns the whole window. */
export function WorkspaceButton({ name, collapsed, onToggleRail }: WorkspaceButtonProps) {
  const [open, setOpen] = useState(false);
  const { workspaces, active } = useWorkspaces();
  const { data: archived = [] } = api.projects.listArchived.useQuery(undefined, { enabled: open });
  const reopen = useReopenWorkspace();
  const performSwitch = usePerformSwitch(() => setOpen(false));
  const showDialog = useWorkspaceDialog((state) => state.show);
  const openFeedback = useFeedbackDialog((state) => state.setOpen);
  const { theme, setTheme } = useTheme();
  const { data: status } = useSignInStatus();
  const { quit, workingRuns, confirm, cancel, isTextAtRisk, giveUpText, closeTextQuestion } = useQuit();
  const logout = useSignOut();
  return (
    <>
      <Menu
        open={open}
        onOpenChange={setOpen}
        trigger={
          <button
            type="button"
            title={name}
            className={cn(
              'flex w-full items-center rounded-2 -outline-offset-2 hover:bg-rail-hover data-[state=open]:bg-rail-hover',
              collapsed ? tileStyles : 'min-h-7 gap-2.25 px-2',
            )}
          >
            <WorkspaceMark emoji={active?.emoji} color={active?.color} large={collapsed} />
            <b
              className={cn(
                'min-w-0',
                collapsed ? 'line-clamp-2 max-w-full wrap-anywhere low:sr-only' : 'truncate',
              )}
            >
              {name}
            </b>
            {!collapsed && <ChevronsUpDown className="ml-auto size-3.5" />}
          </button>
        }
      >
        {active && (
          <>
            <MenuChoice
              label="Workspace"
              keepOpen
              value={active.id}
              onValueChange={(id) => void performSwitch(id)}
              options={workspaces.map(({ id, name: label, emoji, color }) => ({
                value: id,
                label,
                mark: <WorkspaceMark emoji={emoji} color={color} />,
              }))}
            />
            <MenuSeparator />
            <MenuItem icon={Plus} onSelect={() => showDialog('new')}>
              New workspace
            </MenuItem>
            <MenuItem icon={Pencil} onSelect={() => showDialog('edit')}>
              Edit workspace
            </MenuItem>
            {archived.length > 0 && (
              <MenuSub icon={Archive} label="Archived workspaces">
                {archived.map(({ id, name: label }) => (
                  <MenuItem key={id} onSelect={() => void reopen(id)}>
                    {label}
                  </MenuItem>
                ))}
              </MenuSub>
            )}
            <MenuSeparator />
          </>
        )}
        <MenuChoice
          label="Theme"
          value={theme}
          onValueChange={setTheme}
          options={[
            { value: 'light', label: 'Light', icon: Sun },
            { value: 'dark', label: 'Dark', icon: Moon },
          ]}
        />
        <MenuSeparator />
        {onToggleRail && (
          <MenuItem icon={collapsed ? PanelLeftOpen : PanelLeftClose} onSelect={onToggleRail}>
            {collapsed ? 'Expand navigation' : 'Collapse navigation'}
          </MenuItem>
        )}
        <MenuItem icon={MessageSquareText} onSelect={() => openFeedback(true)}>
          Send feedback
        </MenuItem>
        <MenuSeparator />
        {status?.user && <MenuLabel>{status.user.email}</MenuLabel>}
        <MenuItem icon={LogOut} disabled={logout.isPending} onSelect={() => logout.mutate()}>
          Sign out
        </MenuItem>
        <MenuItem icon={Power} onSelect={quit}>
          Quit Tavrin
        </MenuItem>
      </Menu>
      {isTextAtRisk && <LoseTextDialog onConfirm={giveUpText} onClose={closeTextQuestion} />}
      {workingRuns > 0 && <QuitDialog workingRuns={workingRuns} onConfirm={confirm} onClose={cancel} />}
    </>
  );
}
