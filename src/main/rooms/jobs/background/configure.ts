/*
 * Switches a room's background checks by saving a policy on the room together with a schedule hook
 * that mirrors it, then reloading the scheduler. configureRoomBackground is the full path: it
 * checks the scope, accepts it, merges the given settings with the earlier ones and takes over
 * matching workflows. Pausing and resuming skip that and rewrite the stored policy through
 * storeWithHook, so the accepted scope stays as it was. The release after a failure goes back
 * through the full path, but only for an unchanged scope.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, hooks, playbooks, timestamp } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  DEFAULT_ROOM_BACKGROUND_DAILY_AT,
  intervalForRoomBackgroundCron,
  roomBackgroundPolicySchema,
  type ProgramDefinition,
  type RoomBackgroundPolicy,
  type RoomBackgroundSettings,
} from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import type { RoomRow } from '../../definitions/roomBinding.ts';
import { getProgramMachinery } from '../../workspace/crew/machinery.ts';
import { freeChecks } from './checkHolds.ts';
import {
  backgroundHookId,
  FAILURE_HOLD,
  goalWorkBlockOf,
  roomBackgroundSchedule,
  roomState,
  writePolicy,
  type RoomKey,
} from './policy.ts';
import { acceptedScope, scopeState, searchesGmail } from './scope.ts';

/** Switching background checks on and off. */

const log = createLogger('room-background');

export const DEFAULT_INTERVAL_MINUTES = 30;
/**
 * Has to be spread after an existing policy: the explicit undefined values overwrite its old hold
 * and unfinished run, which would survive if the keys were left out.
 */
const WITHOUT_FAILURES = { holdReason: undefined, unfinishedRunId: undefined, probeFailures: 0 };

/** The scheduled workflows that do what checks do, and the cadence that the owner gave them. */
function routineOf(workspaceId: string, program: ProgramDefinition | undefined) {
  // Without a routine there is no machinery to read, so the result is an empty list and no
  // cadence.
  const routine = searchesGmail(program) ? program?.backgroundRoutine : undefined;
  const machinery = program && routine ? getProgramMachinery(workspaceId, program.id) : null;
  const workflows = machinery
    ? [...machinery.personas.flatMap((face) => face.workflows), ...machinery.specialists]
    : [];
  const candidates = workflows.filter(
    ({ packId, name, trigger }) =>
      packId === routine?.packId && name === routine.workflowName && trigger?.type === 'schedule',
  );
  // An enabled workflow sets the cadence even if a disabled one comes first; with none enabled,
  // the first candidate still does. Either way, the ids of all candidates are returned.
  const cron = (candidates.find(({ scheduleEnabled }) => scheduleEnabled) ?? candidates[0])?.trigger
    ?.schedule;
  return {
    playbookIds: candidates.map(({ playbookId }) => playbookId),
    cadence: cron ? intervalForRoomBackgroundCron(cron) : undefined,
  };
}

/** The hook is active exactly while checks are on. */
function storeWithHook(room: RoomRow, policy: RoomBackgroundPolicy, alongside?: () => void): void {
  const { workspaceId, programId } = room;
  const set = {
    name: `Background checks: ${localProgramDefinition(workspaceId, programId)?.name ?? programId}`,
    active: policy.enabled,
    config: { ...roomBackgroundSchedule(policy), catchUpMissed: true, programId },
  };
  // A throw from any step in here, alongside included, also skips the reload below.
  getDb().transaction((db) => {
    writePolicy(room.id, policy);
    // The hook id comes from the room, so a second save meets the existing row and replaces only
    // its name, active flag and config; createdAt keeps the time of the first insert.
    db.insert(hooks)
      .values({
        ...set,
        id: policy.hookId,
        workspaceId,
        type: 'schedule',
        source: 'program_room_background',
        createdAt: timestamp(),
      })
      .onConflictDoUpdate({ target: hooks.id, set })
      .run();
    alongside?.();
  });
  scheduler.reload();
}

/** The engine switches off the own schedule of a workflow that a room has adopted. */
function silenceAdopted(workspaceId: string, playbookIds: string[]): void {
  // storeWithHook calls this after writing the policy, so the adopted ids are already on the room
  // when the triggers are synced. Each trigger is passed on as stored.
  const adopted = getDb()
    .select({ id: playbooks.id, name: playbooks.name, trigger: playbooks.trigger })
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), inArray(playbooks.id, playbookIds)))
    .all();
  for (const { id, name, trigger } of adopted)
    playbookTriggers.syncPlaybookTrigger(id, name, trigger, workspaceId);
}

/** Accepts the scope as it is now and clears a hold. What is left out stays as it is. */
export function configureRoomBackground(input: RoomKey & RoomBackgroundSettings): void {
  const { workspaceId, programId, enabled } = input;
  const { room, policy: before } = roomState(workspaceId, programId);
  if (!room) throw refusal('Open this room before setting up its background checks.');
  const { program, reason } = scopeState(workspaceId, programId);
  // Stops only switching on; checks can still be switched off while the scope has a problem.
  if (enabled && reason) throw refusal(reason);
  // Refuses only an explicit request for goal work. A setting that was left out is no reason to
  // fail, since roomState has already turned it off in the earlier policy.
  const forbidden = input.goalWorkEnabled && goalWorkBlockOf(room);
  if (forbidden) throw refusal(forbidden);

  const routine = routineOf(workspaceId, program);
  // An existing policy outranks the workflow's cadence, which therefore counts only the first
  // time.
  const cadence = before ?? routine.cadence;
  const accepted = {
    ...acceptedScope(room),
    enabled,
    goalWorkEnabled: input.goalWorkEnabled ?? before?.goalWorkEnabled ?? false,
    followThroughEnabled: input.followThroughEnabled ?? before?.followThroughEnabled ?? false,
  };
  // Interval and daily time are not among these keys. At revision 4, moving from 30 to 60 minutes
  // stays at 4, while flipping enabled gives 5, and a changePolicy call that still holds 4 then
  // writes nothing. With no earlier policy the first revision is 1.
  const isSame = (Object.keys(accepted) as (keyof typeof accepted)[]).every(
    (key) => before?.[key] === accepted[key],
  );
  // Later spreads win, so the order matters; an invalid result throws before anything is stored.
  // Adopted ids only accumulate: with [a] stored and [a, b] found, switching on saves [a, b], and
  // switching off keeps [a].
  const policy = roomBackgroundPolicySchema.parse({
    ...before,
    ...accepted,
    ...WITHOUT_FAILURES,
    revision: (before?.revision ?? 0) + (isSame ? 0 : 1),
    hookId: backgroundHookId(room.id),
    intervalMinutes: input.intervalMinutes ?? cadence?.intervalMinutes ?? DEFAULT_INTERVAL_MINUTES,
    dailyAt: input.dailyAt ?? cadence?.dailyAt ?? DEFAULT_ROOM_BACKGROUND_DAILY_AT,
    adoptedWorkflowIds: [
      ...new Set([...(before?.adoptedWorkflowIds ?? []), ...(enabled ? routine.playbookIds : [])]),
    ],
  });
  storeWithHook(room, policy, () => silenceAdopted(workspaceId, policy.adoptedWorkflowIds));
  freeChecks(room.id);
}

/** An inbox that is ready gets checks, unless the owner has chosen already. Never fails. */
export function ensureDefaultRoomBackground(workspaceId: string, programId: string): void {
  try {
    const { room, policy } = roomState(workspaceId, programId);
    // A policy that is switched off counts as a choice too, so it is not switched on again here.
    if (!room || policy) return;
    const { sourceSupported, reason } = scopeState(workspaceId, programId);
    if (sourceSupported && !reason) configureRoomBackground({ workspaceId, programId, enabled: true });
  } catch (err) {
    log.warn({ err, workspaceId, programId }, 'Default background checks were not started');
  }
}

/** Only the work's own failures switch checks off, until the owner has looked at them. */
export function pauseFailingChecks({ workspaceId, programId }: RoomKey): void {
  const { room, policy } = roomState(workspaceId, programId);
  // Checks that are already off keep the hold reason they have. The revision stays the same, so
  // work that holds it can still use changePolicy.
  if (room && policy?.enabled) storeWithHook(room, { ...policy, enabled: false, holdReason: FAILURE_HOLD });
}

/** What earlier versions switched checks off for, and what ends by itself. */
const PASSING = /^(?:This room is|Connect and verify|The inbox|The last checks failed)/;

/** It accepts nothing: a scope that changed meanwhile still waits for the owner. */
export function resumeChecksOfEarlierVersions({ workspaceId, programId }: RoomKey): void {
  const { room, policy } = roomState(workspaceId, programId);
  // A policy without a hold is tested as an empty string and does not match. FAILURE_HOLD begins
  // "The last check did", not "The last checks failed", so it is not lifted here either.
  if (!room || !PASSING.test(policy?.holdReason ?? '') || !policy) return;
  storeWithHook(room, { ...policy, ...WITHOUT_FAILURES, enabled: true, revision: policy.revision + 1 });
}

export function releaseRoomBackgroundHoldForRun(
  workspaceId: string,
  programId: string,
  runId: string,
): boolean {
  const { policy } = roomState(workspaceId, programId);
  // Only the run that the policy names as its last one can lift the hold, and no other kind of
  // hold is touched.
  if (policy?.holdReason !== FAILURE_HOLD || policy.lastRunId !== runId) return false;
  const { reason, fingerprint } = scopeState(workspaceId, programId);
  // configureRoomBackground accepts whatever the scope is now, so without this comparison a
  // changed scope would be accepted unasked.
  if (reason || fingerprint !== policy.scopeFingerprint) return false;
  configureRoomBackground({ workspaceId, programId, enabled: true });
  return true;
}
