import { MessageSquare } from 'lucide-react';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { MenuItem } from '#renderer/ui/Menu.tsx';

interface OpenItsChatProps {
  workspaceId: string;
  sessionId: string;
}

/** The way back from a document to the chat in which it was written, as long as there is one. */
export function OpenItsChat({ workspaceId, sessionId }: OpenItsChatProps) {
  const navigate = useNavigate();
  const openChat = useUIStore((store) => store.setActiveChatSessionId);
  const { data: chats } = api.chat.listSessions.useQuery({ workspaceId });
  const isThere = chats?.some(({ id, authoringSessionId }) => id === sessionId && !authoringSessionId);
  if (!isThere) return null;
  return (
    <MenuItem
      icon={MessageSquare}
      onSelect={() => {
        openChat(sessionId);
        void navigate('/?view=chat');
      }}
    >
      Open the chat that made it
    </MenuItem>
  );
}
