import { timestamp } from '#main/db/index.ts';
import { redactValue } from '#main/runtime/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { readableName } from '#shared/readableName.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import { chatSendStream, listPendingElsewhere, noteTold, runSendStream } from './sendRecords.ts';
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
  if (runId !== undefined)
    return withOtherWork(trackInRun(call, options, runId), call, options, runSendStream(runId));
  if (chatId === undefined) return untracked;
  return withOtherWork(trackInChat(call, options, chatId), call, options, chatSendStream(chatId));
}

/** What a schedule does each day is no repetition. */
const DOUBTED_MS = 12 * 3_600_000;

/** What one chat or run could not bring to an end that is known, the next is asked for at once. */
function withOtherWork(
  tracker: SendTracker,
  { qualifiedName: tool, toolName, connectionName, input }: ConnectionCall,
  { workspaceId, secrets }: DispatchOptions,
  stream: string,
): SendTracker {
  if (tracker.earlier) return tracker;
  const call = describe(redactValue(input, secrets));
  const since = timestamp(Date.now() - DOUBTED_MS);
  const inDoubt = listPendingElsewhere(workspaceId, { stream, tool, call, since });
  if (inDoubt.length === 0) return tracker;
  return {
    ...tracker,
    earlier: {
      repeats: `Other work has done the same today: “${readableName(toolName)}” (${call}) went to ${connectionName} and was never confirmed. It may have been done already. Approve to do it now.`,
    },
    handOver(approved) {
      for (const key of inDoubt) noteTold(workspaceId, key);
      tracker.handOver(approved);
    },
  };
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
