import { hasPassed } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { classifyAttemptForDependents } from '../stepTests/outputs.ts';
import { computeAffectedSlice } from '../subgraph/stepIdentity.ts';
import { loadRunOutputs } from './briefing.ts';
import { log } from './buildRun.ts';
import { appendChatMessage } from './plannerChat.ts';

function sayThatNothingWasFound(chatSessionId: string, rootStepId: string, name: string): void {
  const content =
    `“${name}” found nothing this time, so the steps that work on its result could not be tried one by one. ` +
    'The rehearsal shows what you get when there is nothing.';
  try {
    appendChatMessage(chatSessionId, { role: 'assistant', content, mode: 'action' });
  } catch (err) {
    log.warn({ err, rootStepId }, 'could not tell the chat of an empty result (non-fatal)');
  }
}

/**
 * What reads from a step that found nothing cannot be tested by itself and is passed over; the rehearsal of the whole
 * covers it. A step with data sets its readers free again. One that did not really run proves nothing about them.
 */
export function cascadeDependentsAfterStep({
  authoringSessionId: sessionId,
  completedStepId: rootStepId,
  rootBlockTracker,
  chatSessionId,
}: {
  authoringSessionId: string;
  completedStepId: string;
  /** The steps whose empty result has been told in this build. */
  rootBlockTracker: Set<string>;
  chatSessionId: string;
}): void {
  const root = stepStateService.find(sessionId, rootStepId);
  if (!root || !hasPassed(root) || !root.lastTestRunId) return;
  const { lastTestStatus, validationMode, physicalStepSnapshot: step } = root;
  const hasRun = lastTestStatus === 'succeeded' && validationMode !== 'mocked';
  const status = hasRun ? 'succeeded' : 'skipped';
  const output = loadRunOutputs(root.lastTestRunId);
  const classification = classifyAttemptForDependents({ status, output }, step?.outputKey);
  const stepIds = computeAffectedSlice(stepStateService.listPhysicalSteps(sessionId), rootStepId).filter(
    (id) => id !== rootStepId,
  );
  if (classification === 'producing') {
    stepStateService.clearBlockedOnUpstream({ sessionId, stepIds });
    rootBlockTracker.delete(rootStepId);
    return;
  }
  const reason = `Upstream "${rootStepId}" produced no records — downstream steps cannot be validated until upstream produces data.`;
  const { blockedStepIds } = stepStateService.markBlockedOnUpstream({
    sessionId,
    stepIds,
    rootStepId,
    reason,
  });
  if (blockedStepIds.length === 0 || rootBlockTracker.has(rootStepId)) return;
  rootBlockTracker.add(rootStepId);
  sayThatNothingWasFound(chatSessionId, rootStepId, step?.title ?? step?.name ?? step?.goal ?? rootStepId);
}
