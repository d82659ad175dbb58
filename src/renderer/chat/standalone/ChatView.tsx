/*
 * Lays the list of chats and the open chat side by side as resizable panels within one session
 * provider, so both work on the same state. A narrow window gets the chat alone, and `ChatContent`
 * then offers the list in a drawer.
 */
import { useNavigate } from 'react-router';
import { Group, Panel, Separator, useDefaultLayout } from 'react-resizable-panels';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { ChatSessionProvider, type PendingRequest } from '../session/ChatSessionProvider.tsx';
import { ChatContent } from './ChatContent.tsx';
import { SessionSidebar } from './SessionSidebar.tsx';
import { splitterStyles } from './splitterStyles.ts';
import { useIsNarrow } from './useIsNarrow.ts';

interface ChatViewProps {
  /** Begins a conversation as soon as the view is there. */
  pendingRequest?: PendingRequest;
  /**
   * Lets the parent drop the request once it has been taken up, so that it is not handed in again.
   */
  onPendingRequestConsumed?: () => void;
}

/** The chat on a screen of its own: all conversations beside the one that is open. */
export function ChatView(request: ChatViewProps) {
  // Messages that are sent from here carry this page as their context.
  useSetPageContext('chat');
  const navigate = useNavigate();
  const isNarrow = useIsNarrow();
  const layout = useDefaultLayout({ id: 'chat-standalone', storage: localStorage });
  // Spreading `false` adds no props, so in a narrow window the group neither gets the stored
  // widths nor saves its single panel over them. The list starts at its stored share, or at 20%
  // without one.
  return (
    <ChatSessionProvider {...request}>
      <Group {...(!isNarrow && layout)} className="min-h-0 flex-1">
        {!isNarrow && (
          <Panel
            id="sessions"
            defaultSize={`${layout.defaultLayout?.sessions ?? 20}%`}
            minSize="12%"
            maxSize="40%"
          >
            <SessionSidebar onBack={() => void navigate('/')} />
          </Panel>
        )}
        {!isNarrow && <Separator className={splitterStyles} aria-label="Width of the list of chats" />}
        <Panel id="chat" minSize="50%">
          <ChatContent />
        </Panel>
      </Group>
    </ChatSessionProvider>
  );
}
