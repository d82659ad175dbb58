/*
 * Draws the open chat: a title strip, the thread with its composer, and the reasoning beside it or
 * in a sheet. `ChatContent` takes the one chat object from the session context and wraps the
 * layout in the insights provider, so `ChatPanels` can open and close tabs there. Whether the
 * reasoning shows is kept in two places: the UI store for a wide window, the insights context for
 * a narrow one. A request for a reply's details first puts its trace into the query cache and then
 * opens the panel on that reply.
 */
import { EyeOff, PanelRight } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { Group, Panel, Separator, useDefaultLayout } from 'react-resizable-panels';
import { AddToTeamOffer } from '#renderer/shell/identity/AddToTeamOffer.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { TopStrip } from '#renderer/shell/TopStrip.tsx';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { Chip } from '#renderer/ui/Chip.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import { useFileDrop } from '#renderer/ui/useFileDrop.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { ChatInput } from '../composer/ChatInput.tsx';
import { ResearchModeHint } from '../composer/ResearchMode.tsx';
import { CoverageFollowups } from '../extras/CoverageFollowups.tsx';
import { useInsightsContext } from '../insights/insightsContext.ts';
import { InsightsPanel } from '../insights/InsightsPanel.tsx';
import { InsightsProvider } from '../insights/InsightsProvider.tsx';
import { useChatSessionContext, useLiveTurn } from '../session/chatSessionContext.ts';
import { traceStateOf, type SessionMessage } from '../session/sessionMessages.ts';
import type { ChatSession } from '../session/useChatSession.ts';
import { ChatThread } from '../thread/ChatThread.tsx';
import { chatTitle } from './chatTitle.ts';
import { greetingFor } from './greetingFor.ts';
import { SessionDrawer } from './SessionDrawer.tsx';
import { splitterStyles } from './splitterStyles.ts';
import { useIsNarrow } from './useIsNarrow.ts';

/** The chat that is open, with the reasoning behind its replies beside it. */
export function ChatContent() {
  const chat = useChatSessionContext();
  return (
    <ChatInsights chat={chat}>
      <ChatPanels chat={chat} />
    </ChatInsights>
  );
}

/** Follows the reply that is coming by itself, so that the conversation is not drawn again with it. */
function ChatInsights({ chat, children }: { chat: ChatSession; children: ReactNode }) {
  // The children arrive as a ready element, so a new trace state renders this component and the
  // provider without making the layout's element anew.
  const traceState = useLiveTurn(chat, (turn) => turn.traceState);
  // The wrappers are rebuilt only when the message list itself changes, so the provider gets the
  // same array for as long as only the live trace moves.
  const messages = useMemo(() => chat.messages.map(withTrace), [chat.messages]);
  return (
    <InsightsProvider messages={messages} liveTraceState={traceState} isStreaming={chat.isStreaming}>
      {children}
    </InsightsProvider>
  );
}

/** Traces are read when the panel asks for them, not all at once. */
const withTrace = (message: SessionMessage) => ({
  id: message.id,
  role: message.role,
  // A getter, so `traceStateOf` runs when the property is read and not while the list is mapped.
  // Nothing is kept between reads, and spreading such an object would run it at once.
  get traceState() {
    return traceStateOf(message);
  },
});

/**
 * Keeps the width of the window and the two open flags in step. It must be drawn inside
 * `InsightsProvider`, since it reads the insights context.
 */
function ChatPanels({ chat }: { chat: ChatSession }) {
  const { activeSession, messages, contextTokens, contextBudget } = chat;
  const utils = api.useUtils();
  const navigate = useNavigate();
  const greeting = greetingFor(new Date(useMinute()));
  const isNarrow = useIsNarrow();
  const isPanelOpen = useUIStore((state) => state.insightsPanelOpen);
  const setPanelOpen = useUIStore((state) => state.setInsightsPanelOpen);
  const { isOpen: isSheetOpen, activeTab, openTab, closePanel } = useInsightsContext();
  // The strip's button has to tell the truth in both layouts, so it follows the sheet in a narrow
  // window and the stored flag in a wide one.
  const isOpen = isNarrow ? isSheetOpen : isPanelOpen;

  // The stored flag is left alone when the window gets narrow, so the panel is back once there is
  // room again.
  const hasPanel = !isNarrow && isPanelOpen;
  // Both panels are named, although the second is drawn only while `hasPanel` holds.
  const layout = useDefaultLayout({
    id: 'chat-thread-layout',
    panelIds: ['talk', 'reasoning'],
    storage: localStorage,
  });
  // Three cases: a reasoning size of 0 closes the panel and is not saved; no reasoning size means
  // that the panel is not drawn, and the lone size of the talk must not replace the saved pair;
  // anything else, such as 70 and 30, is saved.
  const keepLayout: typeof layout.onLayoutChanged = (sizes, meta) => {
    // Dragged shut, it opens again as wide as it was.
    if (sizes.reasoning === 0) setPanelOpen(false);
    else if (sizes.reasoning !== undefined) layout.onLayoutChanged(sizes, meta);
  };

  // Undefined while the default assistant answers, or when the active agent is not among the
  // active ones. The offer below then gets neither id nor name.
  const teammate = chat.activeAgents.find(
    ({ id }) => id === chat.activeAgent?.id && id !== DEFAULT_ASSISTANT_AGENT_ID,
  );

  // In a narrow window the sheet opens again on the tab that was active last.
  const toggle = () => {
    if (!isNarrow) setPanelOpen(!isPanelOpen);
    else if (isSheetOpen) closePanel();
    else openTab(activeTab);
  };
  // The trace has to be in the cache before the panel opens. If the query fails, the promise
  // rejects before `openTab`, so the panel stays as it was and the caller shows the error. A trace
  // once read clears `traceOmitted`, so asking again while it is cached sends no second query.
  const showDetails = async (messageId: string) => {
    const sessionId = activeSession?.id;
    if (sessionId && messages.find(({ id }) => id === messageId)?.traceOmitted) {
      // Without its own, the panel would tell of the latest reply.
      const executionTrace = await utils.client.chat.getMessageTrace.query({ messageId });
      // `sessionId` was taken before the wait, so the trace goes to the chat of its message even
      // if another one has been opened meanwhile.
      utils.chat.getMessages.setData({ sessionId }, (known) =>
        known?.map((row) => (row.id === messageId ? { ...row, executionTrace, traceOmitted: false } : row)),
      );
    }
    // In a narrow window this alone brings up the sheet; a wide one also needs the stored flag.
    openTab('tools', messageId);
    if (!isNarrow) setPanelOpen(true);
  };

  // Most people drop a file into the middle of the conversation.
  const { isDragging, dropTarget } = useFileDrop((files) => void chat.handleDrop(files));
  const talk = (
    <main
      {...dropTarget}
      className={cn(
        'flex h-full min-w-0 flex-col gap-2 px-4 pb-4 -outline-offset-2 outline-focus',
        isDragging && 'outline-2 outline-dashed',
      )}
    >
      <ChatThread
        chat={chat}
        variant="home"
        greeting={greeting}
        onOpenSettings={() => void navigate('/settings?section=credentials')}
        onNavigate={(path) => void navigate(path)}
        onShowDetails={(messageId) => void showDetails(messageId).catch(toastError)}
      />
      <ResearchModeHint
        show={chat.researchHint && !chat.isStreaming}
        onEnable={() => chat.setResearchMode(true)}
      />
      <CoverageFollowups
        followups={chat.coverageFollowups}
        onPick={(query) => {
          // Picking one follow-up uses up all of them: the list is emptied as it is on dismissal.
          chat.suggest(query);
          chat.setCoverageFollowups([]);
        }}
        onDismiss={() => chat.setCoverageFollowups([])}
      />
      {activeSession && <AddToTeamOffer agentId={teammate?.id} agentName={teammate?.name} />}
      <ChatInput chat={chat} />
    </main>
  );
  // The stored layout is handed to the group only while both panels are drawn, because it holds a
  // size for each. The reasoning starts at its stored share, or at 25% without one, and stays
  // between 18% and 40% unless it is dragged shut to 0, which `keepLayout` takes as closing it.
  return (
    <div className="flex h-full flex-col">
      <TopStrip className="pl-4">
        {isNarrow && <SessionDrawer />}
        <h1 className="min-w-0 truncate text-head" title={chatTitle(activeSession, messages)}>
          {chatTitle(activeSession, messages)}
        </h1>
        <Tooltip text={isOpen ? 'Hide the reasoning' : 'Show the reasoning'} side="bottom">
          <Chip on={isOpen} aria-label="Reasoning" onClick={toggle} className="ml-auto">
            <PanelRight className="size-3.5!" />
            {/* An open panel says so itself. */}
            {!hasPanel && 'Reasoning'}
          </Chip>
        </Tooltip>
      </TopStrip>
      {activeSession?.incognito && (
        <p className="mx-4 mb-2 flex items-center gap-2 rounded-2 bg-selected px-3 py-1.5 text-ui">
          <EyeOff className="size-3.5!" />
          Incognito chat — nothing from this conversation is remembered. Documents that you ask for stay.
        </p>
      )}
      <Group
        defaultLayout={hasPanel ? layout.defaultLayout : undefined}
        onLayoutChanged={keepLayout}
        className="min-h-0 flex-1"
      >
        <Panel id="talk" defaultSize="75%" minSize="40%">
          {talk}
        </Panel>
        {hasPanel && <Separator className={splitterStyles} aria-label="Width of the reasoning" />}
        {hasPanel && (
          <Panel
            id="reasoning"
            defaultSize={`${layout.defaultLayout?.reasoning ?? 25}%`}
            minSize="18%"
            maxSize="40%"
            collapsible
            collapsedSize={0}
          >
            <aside aria-label="Reasoning" className="flex h-full flex-col gap-2 pr-4 pb-4 text-ui">
              <h3 className="text-title">Reasoning</h3>
              <div className="min-h-0 flex-1">
                <InsightsPanel variant="panel" {...{ contextTokens, contextBudget }} />
              </div>
            </aside>
          </Panel>
        )}
      </Group>
      {isNarrow && <InsightsPanel variant="sheet" {...{ contextTokens, contextBudget }} />}
    </div>
  );
}
