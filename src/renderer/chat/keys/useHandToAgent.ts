import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useAskChat, type ChatRequest } from '#renderer/shell/askChat.ts';
import { useModelAccess } from '../session/useModelAccess.ts';

/** Whether an agent could start now. Tells the owner what to do while no model can be used. */
export function useModelGuard(): () => boolean {
  const navigate = useNavigate();
  const { canUseLLM, isLoading } = useModelAccess();
  return () => {
    if (canUseLLM || isLoading) return true;
    toast.warning('Add an AI key to get started', {
      description: 'Agents need an API key to run. You add one in Settings.',
      action: { label: 'Open Settings', onClick: () => void navigate('/settings') },
    });
    return false;
  };
}

/** Opens the chat and sends the message in the owner's name. False, with a warning, while no model can be used. */
export function useHandToAgent(): (message: string, options?: ChatRequest['options']) => boolean {
  const askChat = useAskChat();
  const canStart = useModelGuard();
  return (message, options) => {
    if (!canStart()) return false;
    askChat(message, options);
    return true;
  };
}
