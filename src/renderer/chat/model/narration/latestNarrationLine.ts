/*
 * Picks one call to tell about, the last live one or else the last of all, and words it. A browser
 * call takes the label of the latest browser action if there is one. Otherwise a declined call is
 * named as such, then the usual narration is tried, and the name of the current step is the last
 * resort.
 */
import { isBrowserToolName } from '#shared/browser/tools.ts';
import type { ActivityState } from '../activity/activityState.ts';
import { collectToolCalls } from '../activity/toolCalls.ts';
import { getToolNarration } from './getToolNarration.ts';
import { getToolLabel } from './toolLabels.ts';

/** What an agent is at, in one line. */
export function latestNarrationLine(state: ActivityState): string | undefined {
  const calls = collectToolCalls(state);
  const isLive = ({ status }: { status: string }) => status === 'requested' || status === 'running';
  const call = calls.findLast(isLive) ?? calls.at(-1);
  if (call && isBrowserToolName(call.tool)) {
    const action = state.browser.runs.at(-1)?.actions.at(-1);
    const label = action?.status === 'running' ? action.runningLabel : action?.doneLabel;
    if (label) return label;
  }
  if (call?.declined) return `You declined ${getToolLabel(call.tool)}`;
  const told = call && getToolNarration(call.tool, call.input, call.result, call.status);
  if (told) return told.target ? `${told.verb} ${told.target}` : told.verb;
  return state.currentStep?.stepName || undefined;
}
