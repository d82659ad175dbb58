import { useState } from 'react';
import { useNavigate } from 'react-router';
import { useModelGuard } from '#renderer/chat/keys/useHandToAgent.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';

const MAX_TITLE_CHARS = 80;

interface ChatFromRun {
  runId: string;
  title: string;
  agentId?: string;
  /** What the owner wants to know or have done about the result. */
  message?: string;
  /** The message is on its way. */
  onBegun?: () => void;
}

/** Goes on from a run's result in a chat, which can look things up and act. */
export function useChatFromRun() {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const whenReady = useModelGuard();
  const [isPending, setPending] = useState(false);

  async function begin({
    runId,
    title,
    agentId = DEFAULT_ASSISTANT_AGENT_ID,
    message,
    onBegun,
  }: ChatFromRun) {
    setPending(true);
    const leadOn = fromHere();
    try {
      const { createSessionFromRun, sendMessage } = utils.client.chat;
      const about = { workspaceId, agentId, title: title.slice(0, MAX_TITLE_CHARS), sourceRunId: runId };
      const { id: sessionId } = await createSessionFromRun.mutate(about);
      if (message) await sendMessage.mutate({ sessionId, workspaceId, agentId, content: message });
      onBegun?.();
      // The chat screen leaves a chat that its list does not hold.
      await utils.chat.listSessions.reset();
      leadOn(`A chat about “${title}” has begun`, () => {
        useUIStore.getState().setActiveChatSessionId(sessionId);
        void navigate('/?view=chat');
      });
    } catch (error) {
      toastError(error);
    } finally {
      setPending(false);
    }
  }
  return { isPending, begin: (chat: ChatFromRun) => whenReady(() => void begin(chat)) };
}
