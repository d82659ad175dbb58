import { useRef } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useAskChat, type ChatRequest } from '#renderer/shell/askChat.ts';
import { useModelAccess } from '../session/useModelAccess.ts';

/** Begins a piece of work, unless no model can be used: then the owner is told what to do. */
export function useModelGuard(): (begin: () => void) => void {
  const navigate = useNavigate();
  const { canUseLLM, isLoading, askAgain } = useModelAccess();
  const isAsking = useRef(false);
  return (begin) => {
    if (canUseLLM || isLoading) return begin();
    if (isAsking.current) return;
    isAsking.current = true;
    // A key may have come since the window last heard of it.
    void askAgain().then((canStart) => {
      isAsking.current = false;
      if (canStart) return begin();
      toast.warning('Add an AI key to get started', {
        description: 'Agents need an API key to run. You add one in Settings.',
        action: { label: 'Open Settings', onClick: () => void navigate('/settings?section=credentials') },
      });
    });
  };
}

/** Opens the chat and sends the message in the owner's name, unless no model can be used. `onSent`: it is on its way. */
export function useHandToAgent(): (
  message: string,
  options?: ChatRequest['options'],
  onSent?: () => void,
) => void {
  const askChat = useAskChat();
  const whenReady = useModelGuard();
  return (message, options, onSent) =>
    whenReady(() => {
      askChat(message, options);
      onSent?.();
    });
}
