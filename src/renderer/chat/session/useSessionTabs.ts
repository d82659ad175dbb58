import { useCallback, useEffect, useRef, useState, type MouseEvent } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';

const tell = (error: unknown) => toast.error(error instanceof Error ? error.message : String(error));

/** The chats of the workspace and the one that is shown: `pinnedId`, or else the one that the owner chose. */
export function useSessionTabs(pinnedId?: string) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const activeSessionId = useUIStore((state) => pinnedId ?? state.activeChatSessionId);
  const setActiveSessionId = useUIStore((state) => state.setActiveChatSessionId);
  const { data, isLoading } = api.chat.listSessions.useQuery({ workspaceId });
  const sessions = data ?? [];
  const activeSession = sessions.find(({ id }) => id === activeSessionId);

  /** Set while a conversation is begun that has no chat yet, and none must take its place. */
  const suppressAutoSelectRef = useRef(false);
  const startingNewConversationRef = useRef(false);

  // The chat that was shown last may be gone, or belong to another workspace.
  // That of a planner is read beside its workflow.
  const isGone =
    !pinnedId &&
    data !== undefined &&
    activeSessionId !== null &&
    (!activeSession || Boolean(activeSession.authoringSessionId));
  const newest = data?.find(({ authoringSessionId }) => !authoringSessionId)?.id ?? null;
  useEffect(() => {
    if (isGone && !suppressAutoSelectRef.current) setActiveSessionId(newest);
  }, [isGone, newest, setActiveSessionId]);

  const [editingSessionId, setEditingSessionId] = useState<string | null>(null);
  const [editTitle, setEditTitle] = useState('');

  const [newTabs, setNewTabs] = useState(0);

  const reread = () => utils.chat.listSessions.invalidate({ workspaceId });

  const openSession = useCallback(
    (id: string | null) => {
      suppressAutoSelectRef.current = false;
      startingNewConversationRef.current = false;
      setActiveSessionId(id);
    },
    [setActiveSessionId],
  );

  /** Answers with the new chat, known to the list at once. */
  const createSession = async (agentId: string, incognito = false) => {
    const session = await utils.client.chat.createSession.mutate({
      workspaceId,
      agentId,
      ...(incognito && { incognito }),
    });
    // A list that was asked for before would take the new chat away again.
    await utils.chat.listSessions.cancel({ workspaceId });
    utils.chat.listSessions.setData({ workspaceId }, (known = []) => [
      { ...session, authoringSessionId: null },
      ...known.filter(({ id }) => id !== session.id),
    ]);
    void reread();
    return session;
  };

  const handleDeleteSession = async (id: string) => {
    const remaining = sessions.filter((session) => session.id !== id);
    try {
      await utils.client.chat.deleteSession.mutate({ id });
      utils.chat.listSessions.setData({ workspaceId }, remaining);
      if (id === useUIStore.getState().activeChatSessionId) {
        const next = remaining.findLast(({ authoringSessionId }) => !authoringSessionId);
        openSession(next?.id ?? null);
      }
    } catch (error) {
      tell(error);
    }
    await reread();
  };

  return {
    sessions,
    sessionsLoading: isLoading,
    activeSessionId,
    /** Asked after a wait, when the owner may have opened another chat. */
    isShown: (id: string | null) => id === (pinnedId ?? useUIStore.getState().activeChatSessionId),
    setActiveSessionId: openSession,
    activeSession,
    suppressAutoSelectRef,
    startingNewConversationRef,
    /** Nothing takes the place of a conversation that has no chat yet. */
    beginConversation: useCallback(() => {
      setActiveSessionId(null);
      suppressAutoSelectRef.current = true;
      startingNewConversationRef.current = true;
    }, [setActiveSessionId]),
    allowAutoSelect: () => void (suppressAutoSelectRef.current = false),
    createSession,
    handleDeleteSession,

    /** How often the owner has asked for a new chat: the one that is shown may be new already. */
    newTabs,
    handleNewTab: useCallback(() => {
      openSession(null);
      setNewTabs((count) => count + 1);
    }, [openSession]),
    handleNewIncognitoTab: async () => {
      try {
        openSession((await createSession(DEFAULT_ASSISTANT_AGENT_ID, true)).id);
      } catch (error) {
        tell(error);
      }
    },
    handleCloseTab: async (id: string, event: Pick<MouseEvent, 'stopPropagation'>) => {
      event.stopPropagation();
      if (sessions.length > 1) await handleDeleteSession(id);
    },

    editingSessionId,
    editTitle,
    setEditTitle,
    handleRenameStart: (id: string) => {
      setEditingSessionId(id);
      setEditTitle(sessions.find((session) => session.id === id)?.title ?? '');
    },
    handleRenameCancel: () => setEditingSessionId(null),
    handleRenameCommit: async () => {
      const [id, title] = [editingSessionId, editTitle.trim()];
      setEditingSessionId(null);
      if (!id || !title || title === sessions.find((session) => session.id === id)?.title) return;
      utils.chat.listSessions.setData({ workspaceId }, (known) =>
        known?.map((session) => (session.id === id ? { ...session, title } : session)),
      );
      await utils.client.chat.updateSession.mutate({ id, title }).catch(tell);
      await reread();
    },
  };
}
