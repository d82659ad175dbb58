import { useNavigate } from 'react-router';
import { create } from 'zustand';
import type { RoomRequiredReview } from '#shared/rooms/index.ts';
import { notePaste } from './pastedText.ts';
import { useActiveProjectId } from './uiStore.ts';
import { keepUnsent, sendingKey } from './unsentWork.ts';

export interface ChatRequest {
  message: string;
  /**
   * `requiredReview`: a question that the agent must ask before it acts. `isComposed`: the message tells of things that
   * somebody else may have written, such as an invitation.
   */
  options?: { requiredReview?: RoomRequiredReview | undefined; isComposed?: boolean } | undefined;
}

/**
 * The message that the chat begins a conversation with as soon as it is drawn. A window that ends before must not send it
 * again, but offers it there: until then it is stored under `keptAs`.
 */
export const useChatRequest = create<{ request?: ChatRequest; keptAs?: string }>(() => ({}));

export function forgetChatRequest(): void {
  const { keptAs } = useChatRequest.getState();
  if (keptAs) keepUnsent(keptAs, undefined);
  useChatRequest.setState({ request: undefined, keptAs: undefined });
}

/** The screen before the chat stays until that is drawn, and the owner may go on writing there. */
function joined(waiting: ChatRequest | undefined, next: ChatRequest): ChatRequest {
  if (!waiting || waiting.message === next.message) return next;
  const [review, another] = [waiting, next].flatMap(({ options }) => options?.requiredReview ?? []);
  return {
    message: `${waiting.message}\n\n${next.message}`,
    options: {
      ...([waiting, next].some(({ options }) => options?.isComposed) && { isComposed: true }),
      requiredReview: review && another ? { question: `${review.question}\n${another.question}` } : review,
    },
  };
}

/** Opens the chat and sends a message in the owner's name. */
export function useAskChat(): (message: string, options?: ChatRequest['options']) => void {
  const navigate = useNavigate();
  const workspaceId = useActiveProjectId();
  return (message, options) => {
    // It may come back into the composer, and must not leave it as the owner's own words.
    if (options?.isComposed) notePaste(message);
    const { request: waiting, keptAs = sendingKey(workspaceId, null) } = useChatRequest.getState();
    const request = joined(waiting, { message, options });
    keepUnsent(keptAs, JSON.stringify({ content: request.message }));
    useChatRequest.setState({ request, keptAs });
    void navigate('/?view=chat');
  };
}
