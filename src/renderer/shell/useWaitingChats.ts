import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import type { WaitingChat } from '#shared/schemas/chatStream.ts';
import { api } from './procedures/index.ts';

/** The workspace's chats in which an agent has stopped for the owner. */
export function useWaitingChats(): readonly WaitingChat[] {
  const workspaceId = useActiveProjectId();
  return api.chat.onWaiting.useSubscription({ workspaceId }).data ?? [];
}
