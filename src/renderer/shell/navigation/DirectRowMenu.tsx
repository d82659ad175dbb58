import { Bot, CheckCheck, X } from 'lucide-react';
import { useLocation, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { directPath } from './directSection.ts';

interface DirectRowMenuProps {
  agentId: string;
  unread: boolean;
}

/** What can be done with a one-to-one conversation. The caller owns the menu around it. */
export function DirectRowMenu({ agentId, unread }: DirectRowMenuProps) {
  const workspaceId = useActiveProjectId();
  const { pathname } = useLocation();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const refresh = () => utils.programs.directThreads.invalidate({ workspaceId });
  const markViewed = api.programs.markDirectThreadViewed.useMutation({
    onSuccess: refresh,
    onError: (error) => toast.error(error.message),
  });
  const close = api.programs.closeDirectThread.useMutation({
    onSuccess: () => {
      if (pathname === directPath(agentId)) void navigate('/programs');
      return refresh();
    },
    onError: (error) => toast.error(error.message),
  });
  return (
    <>
      <MenuItem icon={Bot} onSelect={() => void navigate(`/agents/${encodeURIComponent(agentId)}`)}>
        Agent settings
      </MenuItem>
      {unread && (
        <MenuItem icon={CheckCheck} onSelect={() => markViewed.mutate({ workspaceId, agentId })}>
          Mark as read
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={X} onSelect={() => close.mutate({ workspaceId, agentId })}>
        Close conversation
      </MenuItem>
    </>
  );
}
