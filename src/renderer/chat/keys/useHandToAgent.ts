import { useRef } from 'react';
import { useAskChat, type ChatRequest } from '#renderer/shell/askChat.ts';
import { useModelAccess } from '../session/useModelAccess.ts';
import { useKeyRequest } from './keyRequest.ts';

/** Begins a piece of work. Where no model can be used, the owner is asked for a key first. */
export function useModelGuard(): (begin: () => void) => void {
  const { lacksModel, askAgain } = useModelAccess();
  const isAsking = useRef(false);
  return (begin) => {
    if (!lacksModel) return begin();
    if (isAsking.current) return;
    isAsking.current = true;
    // A key may have come since the window last heard of it.
    void askAgain().then((canStart) => {
      isAsking.current = false;
      if (canStart) begin();
      else useKeyRequest.setState({ begin });
    });
  };
}

/** Opens the chat and sends the message in the owner's name, once a model can be used. `onSent`: it is on its way. */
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
