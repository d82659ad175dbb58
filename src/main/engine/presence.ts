import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import type { RunTriggerKind } from '#shared/schemas/workflowRun.ts';
import { readRun, type RunRow } from './runs.ts';

// Who is there while a run works.

/** What a person starts with a click or a message. */
const BY_HAND: ReadonlySet<RunTriggerKind> = new Set(['manual', 'room_message', 'rehearsal']);

/** Its questions wait for their answers, and stand on Home meanwhile. */
export const mayWait = ({ approvalPolicy }: Pick<RunRow, 'approvalPolicy'>): boolean =>
  approvalPolicy !== 'unattended';

/** A person has started it by hand. What an agent hands over is as attended as the agent's own work. */
export function isStartedByHand({
  triggerKind,
  triggeredBy,
  parentRunId,
}: Pick<RunRow, 'triggerKind' | 'triggeredBy' | 'parentRunId'>): boolean {
  if (triggerKind !== 'chat_handoff') return !triggeredBy && BY_HAND.has(triggerKind ?? 'manual');
  const parent = parentRunId ? readRun(parentRunId) : undefined;
  return !parent || (mayWait(parent) && isStartedByHand(parent));
}

/**
 * Whether the questions of a new run may wait, where nobody has decided it. A schedule's next run would find them
 * still open; whoever calls from outside expects that something comes of it.
 */
export function approvalPolicyFor(triggerKind: RunTriggerKind, parentRunId?: string): ApprovalPolicy {
  const parent = triggerKind === 'chat_handoff' && parentRunId ? readRun(parentRunId) : undefined;
  return parent?.approvalPolicy ?? (triggerKind === 'schedule' ? 'unattended' : 'interactive');
}
