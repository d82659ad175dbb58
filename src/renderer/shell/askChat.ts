import { useNavigate } from 'react-router';
import { create } from 'zustand';
import type { RoomRequiredReview } from '#shared/rooms/index.ts';
import { notePaste } from './pastedText.ts';
import { useActiveProjectId } from './uiStore.ts';
import { keepUnsent, sendingKey } from './unsentWork.ts';

export interface ChatRequest {
  message: string;
  /** They go with it. Then the owner sends it himself, once they are read. */
  files?: readonly File[] | undefined;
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
  if (!waiting || (waiting.message === next.message && !waiting.files)) return next;
  const files = [waiting, next].flatMap((request) => request.files ?? []);
  const [review, another] = [waiting, next].flatMap(({ options }) => options?.requiredReview ?? []);
  return {
    message: [waiting.message, next.message].filter(Boolean).join('\n\n'),
    ...(files.length > 0 && { files }),
    options: {
      ...([waiting, next].some(({ options }) => options?.isComposed) && { isComposed: true }),
      requiredReview: review && another ? { question: `${review.question}\n${another.question}` } : review,
    },
  };
}

/** Opens the chat and sends a message in the owner's name, or begins it there where files go with it. */
export function useAskChat(): (
  message: string,
  options?: ChatRequest['options'],
  files?: ChatRequest['files'],
) => void {
  const navigate = useNavigate();
  const workspaceId = useActiveProjectId();
  return (message, options, files) => {
    // It may come back into the composer, and must not leave it as the owner's own words.
    if (options?.isComposed) notePaste(message);
    const { request: waiting, keptAs = sendingKey(workspaceId, null) } = useChatRequest.getState();
    const request = joined(waiting, { message, options, files });
    keepUnsent(keptAs, JSON.stringify({ content: request.message }));
    useChatRequest.setState({ request, keptAs });
    void navigate('/?view=chat');
  };
}
