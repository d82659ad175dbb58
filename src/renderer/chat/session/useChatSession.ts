import { useEffect, useMemo, useRef, useState } from 'react';
import { createStore, useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { initialLiveTurn, type GatePanel, type LiveTurn } from './liveTurn.ts';
import { rereadMessages } from './rereadMessages.ts';
import { withEchoes } from './sessionMessages.ts';
import { AUTO_AGENT_ID, useAgentChoice } from './useAgentChoice.ts';
import { useAttachments } from './useAttachments.ts';
import { useDraft } from './useDraft.ts';
import { useFollowedChat } from './useFollowedChat.ts';
import { useMentionCandidates } from './useMentionCandidates.ts';
import { useChatPreferences, useModelAccess } from './useModelAccess.ts';
import { isAllowedWith, takesSentence, usePanels } from './usePanels.ts';
import { useResearchMode } from './useResearchMode.ts';
import { useScrollFollowing } from './useScrollFollowing.ts';
import { useSending, type SendOptions } from './useSending.ts';
import { useSessionTabs } from './useSessionTabs.ts';

export interface ChatSessionOptions {
  /** Chosen by the screen around the chat, with the way to drop that choice. */
  selectedAgent?: { id: string };
  onClearAgent?: () => void;
  /** The one chat of a screen, which is not in the owner's list. It stays with `selectedAgent`. */
  pinnedSessionId?: string;
  /** Takes the text of a form that was filled in, in place of the chat. */
  onLocalFormMessage?: (text: string) => void;
  /** For rooms: only what waits for the owner, not the turn itself. */
  roomGatesOnly?: boolean;
}

/** How soon the warning under an unsaved answer goes, once it is saved. */
const UNSAVED_REFRESH_MS = 3000;

export type ChatSession = ReturnType<typeof useChatSession>;

/** Everything that a chat's parts share. What changes with every frame of a reply stands in `live`. */
export function useChatSession({
  selectedAgent,
  onClearAgent,
  pinnedSessionId,
  onLocalFormMessage,
  roomGatesOnly = false,
}: ChatSessionOptions = {}) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const [live] = useState(() => createStore<LiveTurn>(() => initialLiveTurn));
  const turn = useStore(live, useShallow(withoutText));
  const { isStreaming, gatePanel } = turn;

  const tabs = useSessionTabs(pinnedSessionId);
  const { activeSessionId, activeSession, createSession, isShown, setActiveSessionId } = tabs;
  const draft = useDraft(activeSessionId, pinnedSessionId);
  const { input, setInput, mentions, setMentions, excludedContextIds, setExcludedContextIds } = draft;
  const access = useModelAccess();
  const { model, setModel } = useChatPreferences();
  const research = useResearchMode(activeSessionId, input);
  const agents = useAgentChoice({
    activeSession,
    selectedAgent,
    startingNewConversationRef: tabs.startingNewConversationRef,
  });

  const [begunId, setBegunId] = useState<string>();
  const reread = async (sessionId: string) => {
    await Promise.all([
      rereadMessages(utils, sessionId),
      utils.chat.listSessions.invalidate({ workspaceId }),
      // An answer may have opened a room.
      utils.programs.list.invalidate({ workspaceId }),
    ]);
  };
  const attachments = useAttachments(draft.addMentions, activeSessionId);
  const sending = useSending({
    live,
    activeSessionId,
    isShown,
    createSession: async (agentId) => {
      const session = await createSession(agentId).catch((error: unknown) => {
        draft.endBorrowing();
        throw error;
      });
      draft.moveTo(session.id);
      attachments.followBegun(session.id);
      setBegunId(session.id);
      return session;
    },
    openSession: setActiveSessionId,
    selectedAgentId: agents.selectedAgentId,
    isAutoMode: agents.isAutoMode && !selectedAgent,
    agentId: agents.agentId,
    modelOverride: model,
    researchMode: research.researchMode,
    bindResearchMode: research.bindResearchMode,
    giveBack: draft.giveBack,
    keepSending: draft.keepSending,
    reread: (sessionId) => void reread(sessionId),
  });

  const { data: stored, isLoading: isReadingMessages } = api.chat.getMessages.useQuery(
    { sessionId: activeSessionId ?? '' },
    {
      enabled: activeSessionId !== null && !roomGatesOnly,
      // A chat that is opened again may have gone on meanwhile.
      staleTime: 0,
      refetchInterval: ({ state }) => (state.data?.at(-1)?.unsaved ? UNSAVED_REFRESH_MS : false),
    },
  );
  const messages = useMemo(
    () => withEchoes(stored ?? [], sending.echoes, activeSessionId),
    [stored, sending.echoes, activeSessionId],
  );

  const panels = usePanels({
    live,
    gatePanel,
    activeSessionId,
    isShown,
    onFormClosed: tabs.allowAutoSelect,
    onFormMessage: (text) => {
      if (onLocalFormMessage) onLocalFormMessage(text);
      else if (activeSessionId) void sending.sendDirectMessage({ agentId: agents.agentId, content: text });
      else draft.suggest(text);
    },
  });
  useFollowedChat({
    sessionId: activeSessionId,
    live,
    gatesOnly: roomGatesOnly,
    answersItself: (panel: GatePanel) => {
      const allowedOn = panels.approveAllTools;
      const isAllowed = allowedOn !== undefined && isAllowedWith(allowedOn, panel);
      if (isAllowed) void panels.answerGate(panel, { action: 'approve' });
      return isAllowed;
    },
    onTurnEnd: (sessionId) => {
      // What comes into the chat next, the owner did not know when he allowed the rest.
      panels.setApproveAllTools(undefined);
      sending.noteTurnEnd();
      void reread(sessionId);
    },
  });
  const [compileAgents, setCompileAgents] = useState(0);

  const handleSend = (options: SendOptions = {}): void => {
    if (input.trim() === '' || sending.isRouting || access.lacksModel) return;
    live.setState({ followupSuggestions: [], coverageFollowups: [], errorMessage: null });
    setInput('');
    const { pendingPanel } = panels;
    if (takesSentence(pendingPanel)) {
      void panels.answerGate(pendingPanel, { answer: input.trim() }).then((isUsed) => {
        if (!isUsed)
          draft.giveBack({ content: input, mentions: [], excludedContextIds: [] }, activeSessionId);
      });
      return;
    }
    if (isStreaming && activeSessionId) {
      // What the message refers to cannot join a running turn, so it stays for the next one.
      sending.sendIntoTurn(activeSessionId, input, options);
      return;
    }
    setMentions([]);
    setExcludedContextIds([]);
    void sending.sendDraft({ content: input, mentions, excludedContextIds }, options);
  };

  const autoSubmitRef = useRef(false);
  const autoSubmitOptionsRef = useRef<SendOptions>(undefined);
  useEffect(() => {
    if (!autoSubmitRef.current || access.isLoading || activeSessionId !== null || input === '') return;
    autoSubmitRef.current = false;
    if (access.canUseLLM) handleSend(autoSubmitOptionsRef.current);
    else {
      sending.endLaunch();
      draft.endBorrowing();
    }
  });

  return {
    ...tabs,
    ...sending,
    ...panels,
    ...attachments,
    ...research,
    ...turn,
    ...access,
    ...useMentionCandidates(input),
    ...useScrollFollowing(),
    /** The reply that is coming: read it with `useLiveTurn`. */
    live,
    isPinned: pinnedSessionId !== undefined,
    messages,
    messagesLoading: activeSessionId !== null && stored === undefined,
    /** Unlike `messagesLoading`, it ends also when they cannot be read. */
    isReadingMessages,
    /** From a send until there is something of it to see. */
    launching: sending.launching && !sending.isRouting && !isStreaming && messages.length === 0,

    async handleDeleteSession(id: string): Promise<void> {
      await tabs.handleDeleteSession(id);
      const isLeft = utils.chat.listSessions.getData({ workspaceId })?.some((session) => session.id === id);
      if (!isLeft) draft.forget(id);
    },

    input,
    setInput,
    readInput: draft.readInput,
    /** The chat that the composer's first message began last: until then it was none. */
    begunId,
    /** Writes into the composer what the owner could say, after what already stands there. */
    suggest: draft.suggest,
    handleSend,
    /** Asks again what the last reply failed to answer. */
    handleRetry(): void {
      const asked = messages.findLast(({ role, notSent }) => role === 'user' && !notSent);
      if (!asked || isStreaming) return;
      live.setState({ errorMessage: null });
      const askedWith = messages.findLast(({ role }) => role === 'assistant')?.ending?.askedWith;
      void sending.sendDirectMessage({ agentId: agents.agentId, content: asked.content, askedWith });
    },
    mentions,
    setMentions,
    excludedContextIds,
    setExcludedContextIds,

    activeAgent: agents.activeAgent,
    activeAgents: agents.activeAgents,
    pickerAgents: agents.pickerAgents,
    selectedAgentId: agents.selectedAgentId,
    handleAgentChange(id: string, { persistToSession = true }: { persistToSession?: boolean } = {}): void {
      onClearAgent?.();
      agents.setSelectedAgentId(id);
      if (!persistToSession || !activeSessionId || id === AUTO_AGENT_ID) return;
      const agentId = agents.activeAgents.some((agent) => agent.id === id) ? id : null;
      utils.chat.listSessions.setData({ workspaceId }, (known) =>
        known?.map((session) => (session.id === activeSessionId ? { ...session, agentId } : session)),
      );
      utils.client.chat.updateSession
        .mutate({ id: activeSessionId, agentId })
        .catch((error: Error) => live.setState({ errorMessage: error.message }));
    },

    selectedModel: model,
    handleModelChange: setModel,

    setErrorMessage: (errorMessage: string | null) => live.setState({ errorMessage }),
    setCoverageFollowups: (coverageFollowups: LiveTurn['coverageFollowups']) =>
      live.setState({ coverageFollowups }),
    resetTrace: () => live.setState({ traceState: initialLiveTurn.traceState }),

    /** A playbook is being compiled for this chat: what it reports needs a reply to land in. */
    compileAgentActive: compileAgents > 0,
    markCompileAgentStarted: () => setCompileAgents((count) => count + 1),
    markCompileAgentEnded: () => setCompileAgents((count) => Math.max(0, count - 1)),

    autoSubmitRef,
    autoSubmitOptionsRef,
    /** Opens a new conversation for a message that was begun elsewhere, with files for it. */
    beginMessage(content: string, files: readonly File[]): void {
      tabs.handleNewTab();
      draft.giveBack({ content, mentions: [], excludedContextIds: [] }, null);
      void attachments.handleDrop(files, null);
    },
    /** Begins a conversation with a message that was written elsewhere. */
    startConversation(message: string, options?: SendOptions): void {
      tabs.beginConversation();
      research.resetResearchMode();
      sending.beginLaunch();
      draft.borrow(message);
      autoSubmitOptionsRef.current = options;
      autoSubmitRef.current = true;
    },
  };
}

/** What does not change with every piece of a reply. */
const withoutText = ({
  isStreaming,
  isStopping,
  thinkingPhase,
  contextTokens,
  contextBudget,
  gatePanel,
  followupSuggestions,
  coverageFollowups,
  errorMessage,
}: LiveTurn) => ({
  isStreaming,
  isStopping,
  thinkingPhase,
  contextTokens,
  contextBudget,
  gatePanel,
  followupSuggestions,
  coverageFollowups,
  errorMessage,
});
