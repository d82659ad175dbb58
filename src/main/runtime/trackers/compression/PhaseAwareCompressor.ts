/*
 * Shortens the history of work that runs in phases. Options and defaults become one settings
 * object, and compressHistory does the measuring, splitting and asking with it. The phase names go
 * into the prompt, while the progress line above the summary is read from the report_progress
 * calls themselves and so does not depend on what the model writes.
 */
import type { LlmMessage } from '#main/models/index.ts';
import {
  compressHistory,
  DEFAULT_CONTEXT_WINDOW,
  thresholdOf,
  type CompressionCall,
} from './compressHistory.ts';

const KEEP_RECENT = 15;

const SYSTEM_PROMPT = `Summarize this conversation excerpt for continuity. Prioritize in this order:
1. User corrections and preferences
2. Decisions made and their reasoning
3. Specific names, numbers, and data established
4. Actions taken and results obtained (especially tool calls that failed)
5. Which phases have been completed and their outcomes
Be concise. Omit pleasantries and tool call mechanics.`;

/**
 * Without a `done` text, compressHistory logs no line when a summary succeeds.
 */
const TEXTS = {
  started: 'Phase-aware compression triggered',
  failed: 'Phase-aware compression LLM call failed or timed out — skipping',
  incomplete: 'phase-aware compression LLM call did not complete',
};

export interface PhaseAwareOptions {
  thresholdChars?: number;
  keepRecent?: number;
  phaseNames?: readonly string[];
}

/** For work in phases: the summary also says which of them the agent has reported. */
export class PhaseAwareCompressor {
  private readonly options: PhaseAwareOptions;

  constructor(options: PhaseAwareOptions = {}) {
    this.options = options;
  }

  compress(messages: LlmMessage[], call?: CompressionCall): Promise<LlmMessage[]> {
    const { phaseNames = [], keepRecent = KEEP_RECENT } = this.options;
    const phases =
      phaseNames.length > 0
        ? `\nThe task has these phases: ${phaseNames.join(', ')}. Note which phases have been completed.`
        : '';
    const compression = {
      thresholdChars: this.options.thresholdChars ?? thresholdOf(DEFAULT_CONTEXT_WINDOW),
      keepRecent,
      systemPrompt: SYSTEM_PROMPT + phases,
      headingOf: (summarized: readonly LlmMessage[]) => {
        const progress = this.extractPhaseProgress(summarized);
        // isSummary knows a summary by this form of heading. In another form, the next compression
        // would send the old summary to the model again. Undefined, when nothing was reported,
        // makes compressHistory drop the line.
        return progress && `[Phase progress: ${progress}]`;
      },
      texts: TEXTS,
    };
    return compressHistory(messages, compression, call);
  }

  /** "research -> review", in the order in which the phases were reported. */
  extractPhaseProgress(messages: readonly LlmMessage[]): string | undefined {
    // Repeats are kept: reports of research, review and research again give "research -> review ->
    // research".
    const phases = messages
      .filter(({ toolResults }) => !toolResults?.length)
      .flatMap(({ toolCalls = [] }) => toolCalls)
      .filter(({ name, input }) => name === 'report_progress' && input.phase)
      .map(({ input }) => String(input.phase));
    return phases.join(' -> ') || undefined;
  }
}
