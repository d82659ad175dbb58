import { hasPassed } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { classifyAttemptForDependents } from '../stepTests/outputs.ts';
import { computeAffectedSlice } from '../subgraph/stepIdentity.ts';
import { loadRunOutputs } from './briefing.ts';
import { log } from './buildRun.ts';
import { appendChatMessage } from './plannerChat.ts';

const BLOCKS = {
  empty_but_validated: {
    reason: 'produced no records — downstream steps cannot be validated until upstream produces data.',
    observation: 'validated but returned ZERO records.',
    actions: [
      "Try a different or broader query phrase (revise the search step's `query`).",
      'Widen the time window or relax filters (such as a posted-since date or NAICS codes).',
      'Swap the bound tool for another source (declare a `sourceRef` pointing at another connector).',
      'Drop the step from the chain if the source is genuinely empty for this run.',
      'Inject a test fixture so that the rest of the chain can be rehearsed on its own.',
    ],
  },
  failed_terminally: {
    reason: 'failed terminally — downstream steps cannot be validated until upstream succeeds.',
    observation: 'failed terminally (network / auth / quota / rate-limit).',
    actions: [
      "Check the bound tool's connection health (Settings → Connections).",
      'Reconnect expired credentials.',
      'Retry with a smaller payload after a quota or rate-limit failure.',
      'Swap the bound tool for a different connector.',
    ],
  },
};

function emitEmptyUpstreamEscalation(notice: {
  chatSessionId: string;
  rootStepId: string;
  rootGoal: string;
  blockedStepIds: readonly string[];
  classification: keyof typeof BLOCKS;
}): void {
  const { rootStepId, blockedStepIds } = notice;
  const { observation, actions } = BLOCKS[notice.classification];
  const content = [
    '[System notice] Downstream blocked.',
    '',
    `Upstream step \`${rootStepId}\` (${notice.rootGoal}) ${observation}`,
    '',
    `Blocked downstream steps (${blockedStepIds.length}): ${blockedStepIds.map((id) => `\`${id}\``).join(', ')}.`,
    `They cannot be validated until \`${rootStepId}\` produces data. They are not skipped, and will be re-tested ` +
      'automatically when the upstream re-validates with non-empty output.',
    '',
    'Suggested next actions:',
    ...actions.map((action) => `- ${action}`),
  ].join('\n');
  try {
    appendChatMessage(notice.chatSessionId, { role: 'system', content });
  } catch (err) {
    log.warn({ err, rootStepId }, 'could not tell the chat of blocked steps (non-fatal)');
  }
}

/** A step that passed without data blocks those that read from it; one with data sets them free. */
export function cascadeDependentsAfterStep({
  authoringSessionId: sessionId,
  completedStepId: rootStepId,
  rootBlockTracker,
  chatSessionId,
}: {
  authoringSessionId: string;
  completedStepId: string;
  /** The steps whose block has been announced in this build. */
  rootBlockTracker: Set<string>;
  chatSessionId: string;
}): void {
  const root = stepStateService.find(sessionId, rootStepId);
  if (!root || !hasPassed(root) || !root.lastTestRunId) return;
  const { lastTestStatus, physicalStepSnapshot: step } = root;
  const status = lastTestStatus === 'succeeded' || lastTestStatus === 'failed' ? lastTestStatus : 'skipped';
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
  const reason = `Upstream "${rootStepId}" ${BLOCKS[classification].reason}`;
  const { blockedStepIds } = stepStateService.markBlockedOnUpstream({
    sessionId,
    stepIds,
    rootStepId,
    reason,
  });
  if (blockedStepIds.length === 0 || rootBlockTracker.has(rootStepId)) return;
  rootBlockTracker.add(rootStepId);
  const rootGoal = step?.goal || rootStepId;
  emitEmptyUpstreamEscalation({ chatSessionId, rootStepId, rootGoal, blockedStepIds, classification });
}
