import { isToldByCard } from '#shared/rooms/index.ts';
import { RETRY_AT_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import { hasHeldBack } from '#shared/schemas/runStatus.ts';
import { runNotificationName, visibleText, withoutMarkdown, type WatchedRun } from './watchedRun.ts';

export interface Notice {
  kind: 'success' | 'warning' | 'error';
  title: string;
  description: string;
}

/** What a finished run has to say, unless it reaches the owner in another way or has nothing to tell. */
function completionNotification(run: WatchedRun): Omit<Notice, 'kind'> | null {
  const { triggeredBy, runSummary, inputs, outputSnippet } = run;
  if (triggeredBy || runSummary?.silent === true || inputs?.notifyOnBrief === true) return null;
  const title = visibleText(runSummary?.headline) ?? `${runNotificationName(run)} finished`;
  const description =
    visibleText(runSummary?.teaser) ??
    visibleText(withoutMarkdown(outputSnippet ?? '')) ??
    'No result summary is available. Open the run to review its log.';
  // A short answer is its own summary, and is said once.
  return { title, description: description === title ? '' : description };
}

const isInFuture = (time: unknown): boolean => typeof time === 'string' && Date.parse(time) > Date.now();

/** What to tell the owner of a run that has just stopped being active. */
export function runNotice(run: WatchedRun): Notice | null {
  const inputs = run.inputs ?? {};
  // A purchase that the owner has approved and that was not posted is news wherever they are by now.
  const isPosting = inputs.roomWorkRole === 'expense_commit';
  if (isToldByCard(inputs) && (!isPosting || run.status === 'completed')) return null;
  const name = runNotificationName(run);
  switch (run.status) {
    case 'completed': {
      const notice = completionNotification(run);
      return notice && { kind: 'success', ...notice };
    }
    case 'completed_with_errors':
      return {
        kind: 'warning',
        title: `${name} finished with issues`,
        description: (hasHeldBack(run) && run.error) || 'Some checks failed. Open the run to see which ones.',
      };
    case 'failed':
      // The owner has just decided so, and needs no alarm about it.
      if (run.rejectedByOwner) return null;
      return {
        kind: 'error',
        title: `${name} ran into a problem`,
        description: run.error?.trim() || 'Open the run to see what happened.',
      };
    case 'interrupted':
      // It is tried again by itself in a moment.
      if (isInFuture(inputs[RETRY_AT_INPUT_KEY])) return null;
      return {
        kind: 'warning',
        title: `${name} needs your attention`,
        description: 'It was interrupted — resume or review it to continue.',
      };
    default:
      return null;
  }
}
