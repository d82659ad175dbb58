import type { StoreApi } from 'zustand';
import { isRecord } from '#shared/isRecord.ts';
import type { LiveTurn } from '#renderer/chat/session/liveTurn.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';

const WRITING_TOOLS = new Set(['edit', 'patch_document', 'draft_document_section']);

/**
 * Marks the tabs of the documents that a turn has begun to write, until it ends. While it waits for the owner
 * nothing is written, and they can save. The returned function stops that.
 */
export function markEditedTabs(live: StoreApi<LiveTurn>): () => void {
  // A call that names no document means the one that was open when the turn began.
  let openId: string | null = null;

  const follow = ({ isStreaming, gatePanel, traceState }: LiveTurn, before?: LiveTurn) => {
    if (!before?.isStreaming) openId = useWorkbenchTabs.getState().activeTabId;
    const calls = [...traceState.toolCalls, ...(traceState.plan ?? []).flatMap((step) => step.toolCalls)];
    const writes = calls.filter(({ tool, status }) => WRITING_TOOLS.has(tool) && status !== 'error');
    mark(isStreaming && !gatePanel ? writes.map(({ input }) => documentOf(input, openId)) : []);
  };

  follow(live.getState());
  const stop = live.subscribe(follow);
  return () => {
    stop();
    mark([]);
  };
}

function documentOf(input: unknown, openId: string | null): unknown {
  if (!isRecord(input) || input.target === 'context_file') return null;
  return (isRecord(input.patch) ? input.patch : input).artifactId ?? openId;
}

function mark(ids: unknown[]): void {
  const { tabs, setAgentActive } = useWorkbenchTabs.getState();
  for (const { id, agentActive } of tabs) {
    if (agentActive !== ids.includes(id)) setAgentActive(id, !agentActive);
  }
}
