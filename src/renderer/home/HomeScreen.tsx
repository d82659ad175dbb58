import { Activity } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { useSearchParams } from 'react-router';
import { greetingFor } from '#renderer/chat/standalone/greetingFor.ts';
import { forgetChatRequest, useAskChat, useChatRequest } from '#renderer/shell/askChat.ts';
import { TopStrip } from '#renderer/shell/TopStrip.tsx';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ScrollArea } from '#renderer/ui/ScrollArea.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { ComposeBar } from './ComposeBar.tsx';
import { useToday } from './useToday.ts';
import { WaitingChats } from './WaitingChats.tsx';

const loadChat = () => import('#renderer/chat/standalone/ChatView.tsx');
const ChatView = lazy(async () => ({ default: (await loadChat()).ChatView }));

/** What the owner comes back to. With "view=chat" in its address the chat takes its place. */
export function HomeScreen() {
  const [params] = useSearchParams();
  const askChat = useAskChat();
  const { request } = useChatRequest();
  if (params.get('view') === 'chat') {
    return (
      <Suspense>
        <ChatView pendingRequest={request} onPendingRequestConsumed={forgetChatRequest} />
      </Suspense>
    );
  }
  return <HomePage onLoadChat={() => void loadChat()} onAskChat={askChat} />;
}

interface HomePageProps {
  /** The chat can be fetched before it is opened. */
  onLoadChat: () => void;
  onAskChat: (message: string) => void;
}

function HomePage({ onLoadChat, onAskChat }: HomePageProps) {
  useSetPageContext('home');
  const [greeting] = useState(() => greetingFor(new Date()));
  return (
    <>
      <TopStrip className="text-ink-2">{useToday()}</TopStrip>
      <ScrollArea className="flex-1" viewportClassName="px-8 pt-1.5 pb-6">
        <main className="max-w-196">
          <h1 className="text-page">{greeting}</h1>
          <WaitingChats />
          <Sheet data-tour="briefings" className="mt-4">
            <EmptyState
              icon={Activity}
              title="No briefings yet"
              text="Completed work will show up here as short briefings."
            />
          </Sheet>
        </main>
      </ScrollArea>
      <ComposeBar onApproach={onLoadChat} onAskChat={onAskChat} />
    </>
  );
}
