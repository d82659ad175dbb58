/*
 * Words the notes that the hooks pass to the model when a search goes in circles or a fetch is
 * made again. The text is plain advice: nothing here blocks a call.
 */
import type { Recommendation } from './RedundancyTracker.ts';

export function renderRecommendationNudge({ tool, queryClass, count, suggestion }: Recommendation): string {
  switch (suggestion) {
    // There is no default, so under strict type checks a suggestion without a case here fails to
    // compile.
    case 'narrow':
      return (
        `[System notice] You have searched query class "${queryClass}" ${count} times with \`${tool}\`. Narrow the ` +
        'query (more specific terms, a date range, or fewer OR-style keywords) before retrying, or switch to a ' +
        'different source.'
      );
    // Unlike the other two cases, this one leaves the query class unnamed, since the advice is
    // about the source.
    case 'try_different_source':
      return (
        `[System notice] You have called \`${tool}\` ${count} times for the same query class. The same source is ` +
        'unlikely to return new results — try a different tool or source.'
      );
    case 'stop':
      return (
        `[System notice] You have probed query class "${queryClass}" ${count} times this iteration. Stop probing ` +
        'this class and either ask the user with `ask_user` or call `request_review` to surface the gap.'
      );
  }
}

/**
 * The collection goes in as a ready-made call, so the model needn't guess its name.
 */
export const renderReuseNudge = (collection: string): string =>
  '[System notice] You already gathered this data earlier this run — it is staged as collection ' +
  `\`${collection}\`. Call \`query_records({ collection: "${collection}" })\` to read it (URLs/IDs live in ` +
  'record.<field>) instead of re-fetching. Only re-fetch if you specifically need fresher results.';
