/*
 * Lays out one chat with its thread above the input. Both take the same session from the context,
 * so this has to be rendered inside its provider. Where the thread wants to lead the owner, the
 * router takes over.
 */
import { useNavigate } from 'react-router';
import { ChatInput } from '#renderer/chat/composer/ChatInput.tsx';
import { useChatSessionContext } from '#renderer/chat/session/chatSessionContext.ts';
import { ChatThread } from '#renderer/chat/thread/ChatThread.tsx';

/** The chat of the provider around it, without the list of chats. */
export function Conversation({ greeting }: { greeting: string }) {
  const chat = useChatSessionContext();
  const navigate = useNavigate();
  return (
    <main className="flex min-h-0 min-w-0 flex-1 flex-col gap-2 px-4 pb-4">
      <ChatThread
        chat={chat}
        greeting={greeting}
        onOpenSettings={() => void navigate('/settings?section=credentials')}
        onNavigate={(path) => void navigate(path)}
      />
      <ChatInput chat={chat} />
    </main>
  );
}
