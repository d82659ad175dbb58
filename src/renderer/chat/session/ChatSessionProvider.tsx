import { useEffect, useEffectEvent, type ReactNode } from 'react';
import { DocxModeModal } from '../panels/documents/DocxModeModal.tsx';
import { LocalFormModalHost } from '../panels/DynamicPanelHost.tsx';
import { ChatSessionContext } from './chatSessionContext.ts';
import { useChatSession, type ChatSessionOptions } from './useChatSession.ts';
import type { SendOptions } from './useSending.ts';

/** A message that starts a conversation of its own. */
export interface PendingRequest {
  message: string;
  options?: SendOptions;
  /** With them it is not sent yet. */
  files?: readonly File[] | undefined;
}

interface ChatSessionProviderProps extends Pick<
  ChatSessionOptions,
  'selectedAgent' | 'onClearAgent' | 'pinnedSessionId'
> {
  pendingRequest?: PendingRequest;
  onPendingRequestConsumed?: () => void;
  children: ReactNode;
}

/** One chat for all components of a screen. */
export function ChatSessionProvider({
  pendingRequest,
  onPendingRequestConsumed,
  children,
  ...options
}: ChatSessionProviderProps) {
  const chat = useChatSession(options);

  const startConversation = useEffectEvent(({ message, options: sendOptions, files }: PendingRequest) => {
    if (files) chat.beginMessage(message, files);
    else chat.startConversation(message, sendOptions);
    onPendingRequestConsumed?.();
  });
  useEffect(() => {
    if (pendingRequest) startConversation(pendingRequest);
  }, [pendingRequest]);

  // Until the request is taken up, nothing of an empty chat may show.
  const value = pendingRequest ? { ...chat, launching: true } : chat;
  return (
    <ChatSessionContext value={value}>
      {children}
      <LocalFormModalHost chat={chat} />
      {chat.pendingDocxBatch && (
        <DocxModeModal
          pending={chat.pendingDocxBatch}
          onAllResolved={(kept) => void chat.resolveDocxBatch(kept)}
          onClose={() => void chat.resolveDocxBatch([])}
        />
      )}
    </ChatSessionContext>
  );
}
