import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useHandToAgent } from '#renderer/chat/keys/useHandToAgent.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { todoRunPrompt } from '#shared/todoRunPrompt.ts';

type RunTodo = Parameters<typeof todoRunPrompt>[0] & { id: string };

/** Has an agent do a to-do. One that was asked before goes on in its chat, so that nothing is done a second time. */
export function useRunTodo(): (todo: RunTodo) => void {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const handToAgent = useHandToAgent();
  const { client } = api.useUtils();
  return (todo) =>
    void client.todos.chatOf.query({ workspaceId, id: todo.id }).then(({ sessionId }) => {
      if (!sessionId) return handToAgent(todoRunPrompt(todo), { isComposed: true });
      useUIStore.getState().setActiveChatSessionId(sessionId);
      void navigate('/?view=chat');
      toast.info('An agent has worked on this already. Tell it here what is still to do.');
    }, toastError);
}
