/*
 * Shortens any conversation by one fixed recipe. The constructor turns the model's window into a
 * limit in characters, and compress passes that limit with the constants here to compressHistory,
 * which returns the same list while nothing needs shortening.
 */
import type { LlmMessage } from '#main/models/index.ts';
import {
  compressHistory,
  DEFAULT_CONTEXT_WINDOW,
  thresholdOf,
  type CompressionCall,
} from './compressHistory.ts';

/**
 * An upper bound when the turn's window is known: long messages can lower it. It grows when the
 * cut would part a result from its call.
 */
const KEEP_RECENT = 12;

const SYSTEM_PROMPT = `Summarize this conversation excerpt for continuity. Prioritize in this order:
1. User corrections and preferences ("don't do X", "always use Y format", "I prefer...")
2. Decisions made and their reasoning
3. Specific names, numbers, deadlines, and entity references established
4. Key facts and context that inform the ongoing task
5. Actions taken and their outcomes (especially tool calls that failed)
Be concise. Omit pleasantries, restatements, and tool call mechanics.`;

const TEXTS = {
  started: 'Compressing conversation history',
  failed: 'Compression LLM call failed or timed out — skipping compression this iteration',
  incomplete: 'compression LLM call did not complete',
  done: 'Compressed conversation',
};

/** Keeps a conversation within what its model can read. */
export class SlidingWindowCompressor {
  readonly thresholdChars: number;

  constructor(contextWindowTokens = DEFAULT_CONTEXT_WINDOW) {
    // The default of 200,000 tokens gives 200,000 × 0.6 × 3 = 360,000 characters.
    this.thresholdChars = thresholdOf(contextWindowTokens);
  }

  compress(messages: LlmMessage[], call?: CompressionCall): Promise<LlmMessage[]> {
    const { thresholdChars } = this;
    const compression = {
      thresholdChars,
      keepRecent: KEEP_RECENT,
      systemPrompt: SYSTEM_PROMPT,
      texts: TEXTS,
    };
    return compressHistory(messages, compression, call);
  }
}
