import { useNavigate } from 'react-router';
import { create } from 'zustand';

export interface ChatRequest {
  message: string;
  /** `requiredReview`: a question that the agent must ask before it acts. */
  options?: { requiredReview?: unknown };
}

/** The message that the chat begins a conversation with as soon as it is drawn. A reload must not send it again. */
export const useChatRequest = create<{ request?: ChatRequest }>(() => ({}));

export const forgetChatRequest = (): void => useChatRequest.setState({ request: undefined });

/** Opens the chat and sends a message in the owner's name. */
export function useAskChat(): (message: string, options?: ChatRequest['options']) => void {
  const navigate = useNavigate();
  return (message, options) => {
    useChatRequest.setState({ request: { message, ...(options && { options }) } });
    void navigate('/?view=chat');
  };
}
