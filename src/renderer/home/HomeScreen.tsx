import { lazy, Suspense } from 'react';
import { useSearchParams } from 'react-router';
import { forgetChatRequest, useChatRequest } from '#renderer/shell/askChat.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { HomePage } from './page/HomePage.tsx';

const loadChat = () => import('#renderer/chat/standalone/ChatView.tsx');
const ChatView = lazy(async () => ({ default: (await loadChat()).ChatView }));

/** What the owner comes back to. With "view=chat" in its address the chat takes its place. */
export function HomeScreen() {
  const [params] = useSearchParams();
  const workspaceId = useActiveProjectId();
  const { request } = useChatRequest();
  if (params.get('view') === 'chat') {
    return (
      <Suspense>
        <ChatView pendingRequest={request} onPendingRequestConsumed={forgetChatRequest} />
      </Suspense>
    );
  }
  // Another workspace is another page: nothing of the last one shows there.
  return <HomePage key={workspaceId} onApproachChat={() => void loadChat()} />;
}
