/*
 * Turns tool calls that ended as denied into contract events. Once registerContractObservers has
 * handed the observer to the runtime, lifecycle events that are not the 'after' phase of a denied
 * tool dispatch are dropped.
 */
import { recordContractEvent } from '#main/oversight/index.ts';
import { registerObserver, type LifecycleEvent } from '#main/runtime/index.ts';

const DENIED = 'denied';
const DENIAL_OBSERVER_NAME = 'contract-denial-recorder';
/**
 * Other entries of meta are left out of the record, so a new detail has to be named here to be
 * kept.
 */
const KEPT_DETAILS = new Set(['errorMessage', 'sideEffects', 'runMode']);

/** Copies every tool call that a guard refused into the record of how runs keep to their contracts. */
export function observeDenialsAsContractEvents({ kind, phase, meta, ...event }: LifecycleEvent): void {
  if (kind !== 'tool_dispatch' || phase !== 'after' || meta.outcome !== DENIED) return;
  // An empty workspace id also becomes 'unattributed', because || replaces '' where ?? would keep
  // it.
  recordContractEvent({
    workspaceId: event.workspaceId || 'unattributed',
    runId: event.runId,
    callId: event.callId,
    kind: 'contract_violation',
    mode: 'log_only',
    reasonCode: 'dispatch_denied_by_guard',
    outcome: DENIED,
    toolName: typeof meta.tool === 'string' ? meta.tool : undefined,
    detail: Object.fromEntries(Object.entries(meta).filter(([name]) => KEPT_DETAILS.has(name))),
  });
}

export function registerContractObservers(): void {
  registerObserver(DENIAL_OBSERVER_NAME, observeDenialsAsContractEvents);
}
