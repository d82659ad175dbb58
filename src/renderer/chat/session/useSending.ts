import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { StoreApi } from 'zustand';
import { api } from '#renderer/shell/procedures/index.ts';
import { typedWords } from '#renderer/shell/pastedText.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import type { AnswerEnding } from '#shared/schemas/answerEnding.ts';
import { beginTurn, initialLiveTurn, type LiveTurn } from './liveTurn.ts';
import type { Echo } from './sessionMessages.ts';
import { newSessionAgentId } from './useAgentChoice.ts';
import type { Draft } from './useDraft.ts';

interface SendingOptions {
  live: StoreApi<LiveTurn>;
  activeSessionId: string | null;
  /** `live` is about the chat that is shown, which may be another one after a wait. */
  isShown: (sessionId: string | null) => boolean;
  createSession: (agentId: string) => Promise<{ id: string }>;
  openSession: (id: string) => void;
  /** The picker's choice, and the agent that it comes down to. */
  selectedAgentId: string;
  isAutoMode: boolean;
  agentId: string;
  modelOverride: string | null;
  researchMode: boolean;
  bindResearchMode: (sessionId: string) => void;
  giveBack: (draft: Draft, sessionId: string | null) => void;
  keepSending: (draft: Draft, sessionId: string | null) => () => void;
  /** For a chat whose state here is out of date. */
  reread: (sessionId: string) => void;
}

export interface SendOptions {
  /** A question that the agent must ask before it acts. */
  requiredReview?: unknown;
  /** Not in the owner's own words alone. */
  isComposed?: boolean | undefined;
}

interface Message extends SendOptions {
  agentId: string;
  draft: Draft;
  mode?: 'chat' | 'action';
  askedWith?: AnswerEnding['askedWith'];
  /** What the owner was looking at when they sent it. */
  pageContext?: ReturnType<typeof shownPage>;
}

interface DirectMessage {
  sessionId?: string;
  agentId: string;
  content: string;
  mode?: 'chat' | 'action';
  /** For a question that is asked again. */
  askedWith?: AnswerEnding['askedWith'];
}

const shownPage = () => useUIStore.getState().pageContext;

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** Sends messages: finds or makes their chat, chooses who answers, and gives back what does not get through. */
export function useSending(options: SendingOptions) {
  const { live, activeSessionId, isShown, createSession, openSession, agentId, giveBack, reread } = options;
  const workspaceId = useActiveProjectId();
  const { client, chat } = api.useUtils();
  const [echoes, setEchoes] = useState<Echo[]>([]);
  const echoCount = useRef(0);
  const [queuedMessageIds, setQueuedMessageIds] = useState<ReadonlySet<string>>(new Set());
  const [routingIn, setRoutingIn] = useState<string>();
  const isRouting = routingIn === activeSessionId;
  const [routedAgentName, setRoutedAgentName] = useState<string | null>(null);
  const [launching, setLaunching] = useState(false);
  /** By echo: forgets the stored copy. */
  const onTheirWay = useRef(new Map<string, () => void>());
  // Blocks a second send into the same chat at once, before anything is drawn again.
  const preparing = useRef(new Set<string | null>());
  const endedTurns = useRef(0);
  const isGone = useRef(false);
  useEffect(() => {
    isGone.current = false;
    return () => void (isGone.current = true);
  }, []);
  /** In its chat, or outside it when the owner has gone elsewhere. */
  const tell = (sessionId: string | null, error: unknown, prefix = ''): void => {
    if (isShown(sessionId) && !isGone.current) live.setState({ errorMessage: messageOf(error) });
    else toast.error(`${prefix}${messageOf(error)}`);
  };
  const [shownId, setShownId] = useState(activeSessionId);
  if (shownId !== activeSessionId) {
    // A chat that is opened again tells itself what waits in it.
    setShownId(activeSessionId);
    setQueuedMessageIds(new Set());
    setRoutedAgentName(null);
  }

  const changeEcho = (key: string, changes: Partial<Echo>) =>
    setEchoes((known) => known.map((echo) => (echo.key === key ? { ...echo, ...changes } : echo)));

  function startEcho(draft: Draft, sessionId: string | null): string {
    const key = `sent-${++echoCount.current}`;
    onTheirWay.current.set(key, options.keepSending(draft, sessionId));
    const echo = { key, sessionId, content: draft.content, timestamp: new Date().toISOString() };
    setEchoes((known) => [...known, echo]);
    return key;
  }

  /** In its chat, or back in the composer. */
  function noteArrival(echoKey: string): void {
    onTheirWay.current.get(echoKey)?.();
    onTheirWay.current.delete(echoKey);
  }

  function fail(error: unknown, draft: Draft, echoKey: string, sessionId: string | null): void {
    setEchoes((known) => known.filter(({ key }) => key !== echoKey));
    setLaunching(false);
    giveBack(draft, sessionId);
    noteArrival(echoKey);
    tell(sessionId, error, 'Your message was not sent: ');
  }

  async function deliver(sessionId: string, message: Message, echoKey: string): Promise<void> {
    const {
      agentId: recipient,
      draft,
      requiredReview,
      isComposed,
      mode,
      askedWith,
      pageContext = shownPage(),
    } = message;
    const turnsBefore = endedTurns.current;
    try {
      const { userMessageId, queued } = await client.chat.sendMessage.mutate({
        sessionId,
        workspaceId,
        agentId: recipient,
        content: draft.content,
        modelOverride: options.modelOverride,
        researchMode: options.researchMode,
        ...(mode && { mode }),
        ...(pageContext && { pageContext }),
        ...(draft.mentions.length > 0 && {
          contextRefs: draft.mentions.map(({ type, id }) => ({ type, id })),
        }),
        ...(draft.excludedContextIds.length > 0 && { excludeContextIds: draft.excludedContextIds }),
        ...(requiredReview !== undefined && { requiredReview }),
        ...(isComposed && { isComposed }),
        typed: typedWords(draft.content),
        ...askedWith,
      });
      noteArrival(echoKey);
      changeEcho(echoKey, { userMessageId });
      const isOpen = isShown(sessionId);
      if (queued && isOpen) setQueuedMessageIds((ids) => new Set([...ids, userMessageId]));
      // Its first events, or all of them, can be faster than this answer.
      if (!queued && isOpen && !live.getState().isStreaming && turnsBefore === endedTurns.current) {
        live.setState(beginTurn);
        void noticeUnseenEnd(sessionId, live.getState());
      }
      setLaunching(false);
      // The message is on the screen already; the chat is read again once it is answered. Its name may be new.
      void chat.listSessions.invalidate({ workspaceId });
    } catch (error) {
      fail(error, draft, echoKey, sessionId);
    }
  }

  /** A new chat's turn can be over before the window listens to it: nothing else would say so. */
  async function noticeUnseenEnd(sessionId: string, begun: LiveTurn): Promise<void> {
    const running = await client.chat.getStreamReplay.query({ sessionId }).catch(() => undefined);
    if (running !== null || live.getState() !== begun) return;
    live.setState(initialLiveTurn);
    reread(sessionId);
  }

  /** Answers who takes the message: the best match, or the assistant when nobody can tell. */
  async function route(sessionId: string, query: string): Promise<string> {
    setRoutingIn(sessionId);
    try {
      const { agentId: chosen, agentName } = await client.chat.routeAgent.mutate({
        workspaceId,
        query,
        modelOverride: options.modelOverride,
      });
      if (isShown(sessionId)) setRoutedAgentName(agentName);
      if (chosen !== DEFAULT_ASSISTANT_AGENT_ID) {
        await client.chat.updateSession.mutate({ id: sessionId, agentId: chosen });
        await chat.listSessions.invalidate({ workspaceId });
      }
      return chosen;
    } catch {
      toast.warning('Auto-routing unavailable, using default assistant.');
      setRoutedAgentName(null);
      return DEFAULT_ASSISTANT_AGENT_ID;
    } finally {
      setRoutingIn(undefined);
    }
  }

  return {
    echoes,
    queuedMessageIds,
    isRouting,
    routedAgentName,
    launching,
    beginLaunch: () => setLaunching(true),
    endLaunch: () => setLaunching(false),

    /** Joins the turn that is running. */
    sendIntoTurn(sessionId: string, content: string, send: SendOptions): void {
      const draft = { content, mentions: [], excludedContextIds: [] };
      void deliver(sessionId, { agentId, draft, ...send }, startEcho(draft, sessionId));
    },

    /** Starts a turn, in a new chat when none is open. */
    async sendDraft(draft: Draft, send: SendOptions): Promise<void> {
      if (preparing.current.has(activeSessionId)) return giveBack(draft, activeSessionId);
      preparing.current.add(activeSessionId);
      setLaunching(true);
      live.setState(({ contextTokens, contextBudget }) => ({
        ...initialLiveTurn,
        contextTokens,
        contextBudget,
      }));
      const echoKey = startEcho(draft, activeSessionId);
      const pageContext = shownPage();
      let sessionId = activeSessionId;
      try {
        if (!sessionId) {
          ({ id: sessionId } = await createSession(newSessionAgentId(options.selectedAgentId)));
          changeEcho(echoKey, { sessionId });
          if (isShown(activeSessionId)) openSession(sessionId);
        }
        options.bindResearchMode(sessionId);
        const recipient = options.isAutoMode ? await route(sessionId, draft.content) : agentId;
        if (!options.isAutoMode) setRoutedAgentName(null);
        void deliver(sessionId, { agentId: recipient, draft, ...send, pageContext }, echoKey);
      } catch (error) {
        fail(error, draft, echoKey, sessionId);
      } finally {
        preparing.current.delete(activeSessionId);
      }
    },

    /** Sends a text that did not come from the composer. */
    async sendDirectMessage({ content, mode, askedWith, ...to }: DirectMessage): Promise<void> {
      const sessionId = to.sessionId ?? activeSessionId;
      if (!sessionId) return;
      const draft = { content, mentions: [], excludedContextIds: [] };
      await deliver(
        sessionId,
        { agentId: to.agentId, draft, askedWith, ...(mode && { mode }) },
        startEcho(draft, sessionId),
      );
    },

    handleCancel: async (): Promise<void> => {
      if (!activeSessionId) return;
      live.setState({ isStopping: true });
      try {
        const { success } = await client.chat.cancelMessage.mutate({ sessionId: activeSessionId });
        if (success || !isShown(activeSessionId)) return;
        // Nothing was running: what the window shows of it is out of date.
        live.setState(initialLiveTurn);
        setQueuedMessageIds(new Set());
        setRoutedAgentName(null);
        reread(activeSessionId);
      } catch (error) {
        if (isShown(activeSessionId)) live.setState({ isStopping: false });
        tell(activeSessionId, error);
      }
    },

    noteTurnEnd(): void {
      endedTurns.current++;
      setQueuedMessageIds(new Set());
      setRoutedAgentName(null);
    },
  };
}
