import { and, eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, playbooks, timestamp } from '#main/db/index.ts';
import type { DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { prepareRun } from '../../preparation/prepareRun.ts';
import { isRoomJob, type RunPreparationRequest } from '../../preparation/request.ts';
import { approvalPolicyFor } from '../../presence.ts';
import { deriveDispatchTriggerKind } from '../../recovery/deriveDispatchTriggerKind.ts';
import { firingTime } from '../holds/hookHolds.ts';
import { hookHosts, type JobAdmission } from '../hookHosts.ts';
import type { HookRow } from './hookRows.ts';
import { inputsOfEvent } from './inputsOfEvent.ts';

const log = createLogger('hook-executor');

export interface DispatchOptions {
  /** What fired. Left out when a room starts the first run of a responsibility itself. */
  hook?: HookRow | undefined;
  event?: DomainEvent | undefined;
  /** Names one firing of a room's responsibility: it starts one run, however often it is dispatched. */
  responsibilityTriggerKey?: string | undefined;
  responsibilityTriggerKind?: string | undefined;
}

type Playbook = typeof playbooks.$inferSelect;

/** Prepares and starts a run of a playbook that nobody starts by hand. */
export async function dispatchPlaybookRun(
  playbookId: string,
  options: DispatchOptions = {},
): Promise<{ runId: string; deduplicated: boolean }> {
  const playbook = readPlaybook(playbookId, options.hook?.workspaceId);
  if (isRoomJob(playbook)) return dispatchResponsibilityRun(playbook, options);
  const waiting = hookHosts.waitingRunOf(playbook);
  if (waiting) return { runId: waiting, deduplicated: true };
  const { runId } = await prepareRun(requestOf(playbook, options));
  executionEngine.startRun(runId);
  return { runId, deduplicated: false };
}

/** The room claims the firing first, and shows what it was claimed for. */
async function dispatchResponsibilityRun(
  playbook: Playbook,
  options: DispatchOptions,
): Promise<{ runId: string; deduplicated: boolean }> {
  const admission = claim(playbook, options);
  const { runId, existingRun, failure } = admission;
  if (failure) throw new Error(failure);
  if (existingRun) return { runId, deduplicated: true };
  let isPrepared = false;
  try {
    const roomId = textOf(playbook.taskConfig?.inputs?.roomId) ?? null;
    await prepareRun({ ...requestOf(playbook, options), runId, runRowExtras: { roomId }, heldForRoom: true });
    isPrepared = true;
    hookHosts.jobs.accept(admission);
    executionEngine.startRun(runId);
    return { runId, deduplicated: false };
  } catch (error) {
    // Else it would stay held for ever.
    if (isPrepared) executionEngine.cancelRun(runId);
    markFailed(admission, error);
    throw error;
  }
}

function readPlaybook(id: string, workspaceId: string | undefined): Playbook {
  const playbook = getDb()
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.id, id), workspaceId ? eq(playbooks.workspaceId, workspaceId) : undefined))
    .get();
  if (!playbook) throw new Error('The workflow that should run is no longer in the workspace.');
  return playbook;
}

/** The owner has just pressed a button for it, and can answer what it asks. */
export const isAskedFor = (event: DomainEvent | undefined): boolean =>
  event?.type === 'schedule.triggered' && event.isAskedFor === true;

function requestOf(
  playbook: Playbook,
  { hook, event, responsibilityTriggerKind }: DispatchOptions,
): RunPreparationRequest {
  const triggerKind = deriveDispatchTriggerKind({ responsibilityTriggerKind, hookType: hook?.type });
  return {
    playbookId: playbook.id,
    workspaceId: playbook.workspaceId,
    // Nobody is there to see warnings, whoever may answer the run later.
    mode: 'unattended',
    approvalPolicy:
      isAskedFor(event) && !isRoomJob(playbook)
        ? 'interactive'
        : (playbook.approvalPolicy ?? approvalPolicyFor(triggerKind)),
    triggerKind,
    triggeredBy: hook?.id,
    inputs: event && inputsOfEvent(event, playbook.inputs ?? []),
    ownInputs: playbook.taskConfig?.inputs,
  };
}

/**
 * A schedule's firing is named by the time it was due, so that a repeat after a restart finds its claim. What is made up
 * for has one of its own: the first may have failed.
 */
function triggerKeyOf({ hook, event }: DispatchOptions): string {
  const isMadeUp = event?.type === 'schedule.triggered' && event.isMadeUp;
  return `${hook?.id ?? 'manual'}:${timestamp(firingTime(hook))}${isMadeUp ? ':made-up' : ''}`;
}

function claim(playbook: Playbook, options: DispatchOptions): JobAdmission {
  const { hook, responsibilityTriggerKey, responsibilityTriggerKind } = options;
  return hookHosts.jobs.claim({
    workspaceId: playbook.workspaceId,
    playbookId: playbook.id,
    triggerKey: responsibilityTriggerKey ?? triggerKeyOf(options),
    triggerKind: responsibilityTriggerKind ?? hook?.type ?? 'manual',
  });
}

function markFailed(admission: JobAdmission, error: unknown): void {
  try {
    hookHosts.jobs.fail(admission, error);
  } catch (err) {
    log.warn({ err, runId: admission.runId }, 'The failed start of a responsibility was not recorded');
  }
}
