/*
 * Sorts one chunk of a model's stream to the handler for its type, and emits text and reasoning as
 * events on the way. Callers pass the chunks one at a time; nothing is kept between them.
 */
import type { LlmStopReason, LlmStreamChunk, LlmToolCall } from '#main/models/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

/**
 * The optional handlers may be left out, and their chunks are then dropped, except that reasoning
 * is still emitted.
 */
export interface ChunkHandlers {
  onToken(text: string): void;
  onFinalText?(text: string): void;
  onReasoning?(event: AgentEvent): void;
  onToolCall(call: LlmToolCall): void;
  onUsage(input: number, output: number, cacheWrite: number, cacheRead: number): void;
  onStop?(reason: LlmStopReason): void;
}

/** `reasoningBlockBase` keeps the blocks of a turn's model calls apart: each call numbers its own from 0. */
export function processChunk(
  chunk: LlmStreamChunk,
  emit: (event: AgentEvent) => void,
  handlers: ChunkHandlers,
  reasoningBlockBase = 0,
): void {
  const emitReasoning = (event: AgentEvent) => {
    emit(event);
    handlers.onReasoning?.(event);
  };
  switch (chunk.type) {
    case 'token':
      emit({ type: 'token', content: chunk.content });
      return handlers.onToken(chunk.content);
    // Handed on without an event, unlike a token.
    case 'final_text':
      return handlers.onFinalText?.(chunk.content);
    case 'thinking_start':
      return;
    case 'thinking_delta':
      // With a base of 3, the call's block 0 is emitted as block 3, and its closing event must use
      // the same sum to match.
      return emitReasoning({
        type: 'reasoning',
        content: chunk.content,
        blockIndex: reasoningBlockBase + chunk.blockIndex,
      });
    case 'thinking_final':
      return emitReasoning({
        type: 'reasoning_complete',
        blockIndex: reasoningBlockBase + chunk.blockIndex,
      });
    case 'tool_call': {
      const { id, name, input, signature } = chunk;
      // The signature key is left out altogether when the chunk has none, rather than set to
      // undefined.
      return handlers.onToolCall({ id, name, input, ...(signature !== undefined && { signature }) });
    }
    case 'usage':
      // Cache counts that were not reported become 0, with writes before reads.
      return handlers.onUsage(
        chunk.inputTokens,
        chunk.outputTokens,
        chunk.cacheCreationInputTokens ?? 0,
        chunk.cacheReadInputTokens ?? 0,
      );
    case 'stop':
      return handlers.onStop?.(chunk.reason);
  }
}
