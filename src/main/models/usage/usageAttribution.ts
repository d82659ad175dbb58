import { usageScope, type UsageAttribution } from '#main/lib/index.ts';

/** Work on what the whole workspace knows and sees, whatever happened to set it off. */
const WORKSPACE_UPKEEP_USAGE_TYPES: ReadonlySet<string> = new Set([
  'feed_rank',
  'knowledge_extraction',
  'knowledge_gap',
  'memory_extraction',
]);

export type { UsageAttribution };

/**
 * Runs an operation whose usage is recorded for whom `ctx` names; what it leaves out stays as it is
 * around it. An async generator must be read to its end inside the operation: read outside, its body
 * runs outside as well.
 */
export function withUsageAttribution<Result>(ctx: UsageAttribution, operation: () => Result): Result {
  const { runId, sessionId, agentId, roomId } = usageScope.getStore() ?? {};
  return usageScope.run(
    {
      runId: ctx.runId === undefined ? runId : ctx.runId,
      sessionId: ctx.sessionId === undefined ? sessionId : ctx.sessionId,
      agentId: ctx.agentId === undefined ? agentId : ctx.agentId,
      roomId: ctx.roomId === undefined ? roomId : ctx.roomId,
    },
    operation,
  );
}

export const currentUsageAttribution = (): UsageAttribution | undefined => usageScope.getStore();

/** What a call names itself wins. A call for another run takes nothing from the run around it. */
export function resolveUsageAttribution(
  call: UsageAttribution & { usageType?: string },
): Record<keyof UsageAttribution, string | null> {
  const isUpkeep = call.usageType !== undefined && WORKSPACE_UPKEEP_USAGE_TYPES.has(call.usageType);
  const scope = (isUpkeep ? undefined : currentUsageAttribution()) ?? {};
  const runId = call.runId ?? scope.runId ?? null;
  const inherited = runId === (scope.runId ?? null) ? scope : {};
  return {
    runId,
    sessionId: call.sessionId ?? inherited.sessionId ?? null,
    agentId: call.agentId ?? inherited.agentId ?? null,
    roomId: call.roomId ?? inherited.roomId ?? null,
  };
}
