/*
 * Starts a graph build and turns its result into one toast. The hook hands back the mutation, and
 * the caller supplies the wording for a success. A setback is reported before anything else, then
 * new entities or pages, then an unchanged graph, and last a run that found nothing.
 */
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { countOf } from '#shared/countOf.ts';
import type { BuildResult } from './entities.ts';

/**
 * Outcomes without an entry count as no setback and fall through to the other messages.
 */
const SETBACKS: Partial<Record<BuildResult['outcome'], string>> = {
  over_budget: 'This month’s AI budget is spent. Raise it under Settings, then build again.',
  failed: 'The AI model could not read your knowledge. Nothing is lost. Try again in a moment.',
};

/** Why a build stopped short, where that is not the lack of a model or of anything to find. */
export const setbackOf = ({ outcome }: BuildResult): string | undefined => SETBACKS[outcome];

export const countMemories = (count: number): string => `${count} ${count === 1 ? 'memory' : 'memories'}`;

/** Builds the graph, has every knowledge screen reload, and says what came of it. */
export function useBuildGraph(describeSuccess: (result: BuildResult) => string) {
  const { knowledge } = api.useUtils();
  return api.knowledge.buildGraph.useMutation({
    onError: toastError,
    onSuccess: async (result) => {
      // Awaited so that the screens have fresh data before the toast speaks of it.
      await knowledge.invalidate();
      const { outcome, entitiesCreated, wikiPagesCreated, processed, failed } = result;
      const setback = setbackOf(result);
      const unread =
        failed > 0 ? `${countOf(failed, 'text')} could not be read. Build again to retry.` : undefined;
      // Comes first, so a build that stopped short is not announced as a success even if it had
      // created some entities.
      if (setback) toast.error(setback);
      else if (entitiesCreated > 0 || wikiPagesCreated > 0)
        toast.success(describeSuccess(result), { description: unread });
      else if (outcome === 'up_to_date') toast.info('Nothing new to read. The graph is up to date.');
      else {
        const advice = outcome === 'no_model' ? ' Configure an AI model to enable LLM extraction.' : '';
        toast.info(`Processed ${countMemories(processed)} — no entities extracted yet.${advice}`, {
          description: unread,
        });
      }
    },
  });
}
