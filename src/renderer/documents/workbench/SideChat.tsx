/*
 * Puts a chat column beside an open document. The outer component opens a chat session through the
 * provider, and the inner one reads that session from context, so it has to be rendered beneath
 * the provider. The session's live turn goes to markEditedTabs, which marks the tabs being
 * written, while its streaming flag decides when the list of documents is read again.
 */
import { SquarePen, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useNavigate } from 'react-router';
import { ChatInput } from '#renderer/chat/composer/ChatInput.tsx';
import { useChatSessionContext } from '#renderer/chat/session/chatSessionContext.ts';
import { ChatSessionProvider, type PendingRequest } from '#renderer/chat/session/ChatSessionProvider.tsx';
import type { ChatSession } from '#renderer/chat/session/useChatSession.ts';
import { chatTitle } from '#renderer/chat/standalone/chatTitle.ts';
import { ChatThread } from '#renderer/chat/thread/ChatThread.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { markEditedTabs } from './markEditedTabs.ts';

interface SideChatProps {
  /** A chat that is put away goes on following its turn. */
  isShown: boolean;
  pendingRequest?: PendingRequest | undefined;
  onPendingRequestConsumed?: () => void;
  onClose: () => void;
}

/** The owner's chat beside the document. Every message tells the agent which one is open. */
export function SideChat({ isShown, onClose, ...request }: SideChatProps) {
  // Hiding is done by class alone: the provider and Talk stay mounted, so their effects keep
  // running while `isShown` is false.
  return (
    <ChatSessionProvider {...request}>
      <aside
        aria-label="Chat"
        className={cn('w-88 shrink-0 flex-col gap-2 pr-4 pb-4', isShown ? 'flex' : 'hidden')}
      >
        <Talk onClose={onClose} />
      </aside>
    </ChatSessionProvider>
  );
}

function Talk({ onClose }: { onClose: () => void }) {
  const chat = useChatSessionContext();
  const navigate = useNavigate();
  // The function that comes back is the effect's cleanup. It unsubscribes and clears the marks on
  // unmount, or before another `live` store is followed.
  useEffect(() => markEditedTabs(chat.live), [chat.live]);
  useListAfterTurn(chat);
  return (
    <>
      <div className="-mb-2 flex h-(--bar) shrink-0 items-center gap-1 pl-1">
        <h2 className="mr-auto truncate text-title">{chatTitle(chat.activeSession, chat.messages)}</h2>
        <IconButton icon={SquarePen} label="New chat" onClick={() => chat.handleNewTab()} />
        <IconButton icon={X} label="Hide the chat" onClick={onClose} />
      </div>
      <ChatThread
        chat={chat}
        greeting="What should change?"
        hasLaunchpad={false}
        onOpenSettings={() => void navigate('/settings?section=credentials')}
        onNavigate={(path) => void navigate(path)}
      />
      <ChatInput chat={chat} />
    </>
  );
}

/** A turn may have made new documents. */
function useListAfterTurn({ isStreaming }: ChatSession): void {
  const utils = api.useUtils();
  // The flag as the last effect run saw it. It is a ref because writing it must not cause a
  // render.
  const wasStreaming = useRef(false);
  useEffect(() => {
    // Only a step from true to false reads the list again. On mount the ref is false, so an idle
    // chat triggers nothing.
    if (wasStreaming.current && !isStreaming) void utils.artifacts.list.invalidate();
    wasStreaming.current = isStreaming;
  }, [isStreaming, utils]);
}
