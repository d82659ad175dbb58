import type { LlmStreamRequest } from './types.ts';

/** A text cut in the middle of an emoji is no valid JSON to the vendors, and would fail every later call. */
export function withWellFormedText(request: LlmStreamRequest): LlmStreamRequest {
  return {
    ...request,
    systemPrompt: request.systemPrompt?.toWellFormed(),
    messages: request.messages.map((message) => ({
      ...message,
      content: message.content.toWellFormed(),
      ...(message.toolResults && {
        toolResults: message.toolResults.map((answer) => ({
          ...answer,
          result: answer.result.toWellFormed(),
        })),
      }),
    })),
  };
}
