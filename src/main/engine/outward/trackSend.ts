import { redactValue } from '#main/runtime/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import { describe, type SendTracker } from './sendTracker.ts';
import { trackInChat } from './trackInChat.ts';
import { trackInRun } from './trackInRun.ts';

const untracked: SendTracker = { earlier: undefined, handOver() {}, settle() {} };

/** Keeps a call with consequences from happening twice, also when the process ends in the middle of it. */
export function trackSend(call: ConnectionCall, options: DispatchOptions): SendTracker {
  const { sideEffect, isIdempotent, page } = call;
  const hasConsequences = !isReadOnlySideEffect(sideEffect) && sideEffect !== 'internal_write';
  if (!hasConsequences || isIdempotent) return untracked;
  return page ? trackOnPage(call, options, page.commit) : trackByWork(call, options);
}

function trackByWork(call: ConnectionCall, options: DispatchOptions): SendTracker {
  const { runId, chatId } = options;
  if (runId !== undefined) return trackInRun(call, options, runId);
  return chatId === undefined ? untracked : trackInChat(call, options, chatId);
}

/**
 * What a click does depends on the page, so the same one is done again and again, and only one that may commit
 * something is recorded. Whether the same button now means another order, only the owner can tell.
 */
function trackOnPage(
  call: ConnectionCall,
  options: DispatchOptions,
  commit: ToolArgs | undefined,
): SendTracker {
  if (!commit) return untracked;
  const tracker = trackByWork({ ...call, input: commit }, options);
  const repeats = `Earlier in this run, this was done already (${describe(redactValue(commit, options.secrets))}). Approve only if it should happen once more.`;
  return {
    ...tracker,
    earlier: tracker.earlier && 'done' in tracker.earlier ? { repeats } : tracker.earlier,
    handOver: () => tracker.handOver(commit),
  };
}
