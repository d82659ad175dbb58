import { resolveFixedModel, type LlmMessage } from '#main/models/index.ts';
import { isRoutable } from '../../turn/chooseModel.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import type { Turn } from '../../turn/turn.ts';
import type { CompressionCall } from './compressHistory.ts';
import { PhaseAwareCompressor } from './PhaseAwareCompressor.ts';
import { SlidingWindowCompressor } from './SlidingWindowCompressor.ts';

interface Compressor {
  compress(messages: LlmMessage[], call?: CompressionCall): Promise<LlmMessage[]>;
}

const compressorFor = ({ type, compiledSteps = [] }: Turn['task']): Compressor =>
  type === 'playbook-step' && compiledSteps.length > 1
    ? new PhaseAwareCompressor({ phaseNames: compiledSteps.map(({ title }) => title) })
    : new SlidingWindowCompressor();

/** What is private goes to no other model than the turn's own. */
function summaryModel({ task, model }: Turn): string {
  const usual = resolveFixedModel('context_compression');
  return task.private || !isRoutable(usual) ? model : usual;
}

/** Shortens the conversation before it outgrows the model. */
export const historyCompression: TurnHooks = {
  name: 'history compression',
  async beforeModelCall(turn) {
    const { task, signal } = turn;
    turn.messages = await compressorFor(task).compress(turn.messages, {
      chooseModel: () => summaryModel(turn),
      workspaceId: task.workspaceId,
      signal,
    });
  },
};
