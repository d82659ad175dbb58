import { useNavigate } from 'react-router';
import { create } from 'zustand';

/** The message that the chat begins a conversation with as soon as it is drawn. A reload must not send it again. */
export const useChatRequest = create<{ request?: { message: string } }>(() => ({}));

export const forgetChatRequest = (): void => useChatRequest.setState({ request: undefined });

/** Opens the chat and sends a message in the owner's name. */
export function useAskChat(): (message: string) => void {
  const navigate = useNavigate();
  return (message) => {
    useChatRequest.setState({ request: { message } });
    void navigate('/?view=chat');
  };
}
