/*
 * Runs before each model call of a turn and replaces turn.messages with what the chosen compressor
 * returns. The turn's model sets the limit, its task decides which compressor is used, and
 * summaryModel picks the writer once the length of the text is known.
 */
import { isRoutable, resolveFixedModel, type LlmMessage } from '#main/models/index.ts';
import { getCatalogEntry } from '#shared/schemas/modelCatalog.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import type { Turn } from '../../turn/turn.ts';
import { DEFAULT_CONTEXT_WINDOW, thresholdOf, type CompressionCall } from './compressHistory.ts';
import { PhaseAwareCompressor } from './PhaseAwareCompressor.ts';
import { SlidingWindowCompressor } from './SlidingWindowCompressor.ts';
import { isSaid } from './standingMessages.ts';

interface Compressor {
  compress(messages: LlmMessage[], call?: CompressionCall): Promise<LlmMessage[]>;
}

/**
 * A model that the catalog does not know is treated as having 200,000 tokens.
 */
const windowOf = (model: string): number => getCatalogEntry(model)?.contextWindow ?? DEFAULT_CONTEXT_WINDOW;

const compressorFor = ({ task: { type, compiledSteps = [] }, model }: Turn): Compressor =>
  type === 'playbook-step' && compiledSteps.length > 1
    ? new PhaseAwareCompressor({
        thresholdChars: thresholdOf(windowOf(model)),
        phaseNames: compiledSteps.map(({ title }) => title),
      })
    : new SlidingWindowCompressor(windowOf(model));

/** What is private goes to no other model than the turn's own, nor does what only that one can hold. */
function summaryModel({ task, model }: Turn, chars: number): string {
  const usual = resolveFixedModel('context_compression');
  // With a usual window of 200,000 tokens, text over 360,000 characters goes to the turn's model,
  // but only if that one has the larger window.
  const isTooLong = chars > thresholdOf(windowOf(usual)) && windowOf(model) > windowOf(usual);
  return task.private || isTooLong || !isRoutable(usual) ? model : usual;
}

/** Shortens the conversation before it outgrows the model. */
export const historyCompression: TurnHooks = {
  name: 'history compression',
  async beforeModelCall(turn) {
    const { task, signal } = turn;
    // The newest said message that contains userMessage is the request; without a userMessage, the
    // newest said message is taken. An abort is thrown from here, while other failures of the
    // summary leave the list unchanged.
    turn.messages = await compressorFor(turn).compress(turn.messages, {
      chooseModel: (chars) => summaryModel(turn, chars),
      contextWindow: windowOf(turn.model),
      request: turn.messages.findLast(
        (message) => isSaid(message) && message.content.includes(task.userMessage ?? ''),
      ),
      workspaceId: task.workspaceId,
      signal,
    });
  },
};
