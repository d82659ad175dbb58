/** Widening what one job may read, or changing when it runs, after the room was set up. */
import { and, eq, sql } from 'drizzle-orm';
import { scheduler } from '#main/contracts/scheduler.ts';
import {
  getDb,
  programRoomSetupRevisions as revisions,
  programRoomSetups as setups,
  programs,
  timestamp,
} from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import {
  jobCadenceOf,
  operationalPlanOf,
  type ProgramRoomCadence,
  programRoomOperationalPlanSchema,
  type ProgramRoomResponsibility,
} from '#shared/rooms/index.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { localStoredProgram } from '../definitions/programs.ts';
import { rekeyRoomResponsibility, requireEntry } from './activateJobs.ts';
import {
  acceptedEntryOf,
  acceptedSetupOf,
  jobOfPlaybook,
  listJobRows,
  requireJob,
  type AcceptedSetup,
  type JobRow,
} from './jobRows.ts';
import { setProgramRoomResponsibilityPaused } from './jobStatus.ts';

export const WORKFLOW_NOT_FOUND = 'Workflow not found in this room.';
/**
 * Marks the capability keys that an owner's edit made. Removal in setRoomServiceInPlan recognises
 * them by this text, so keys already stored depend on it staying the same.
 */
const OWNER_ADDED = '-owner-added';
const MAX_LABEL_CHARS = 100;

/**
 * Gate for the edits below. The accepted setup and the stored program each hold a copy of the
 * plan, and an edit starts from the setup's copy. If the two differ, writing would overwrite
 * whatever the program holds, so the edit is refused.
 */
function editableSetup(workspaceId: string, programId: string): AcceptedSetup {
  const setup = acceptedSetupOf(workspaceId, programId);
  if (!setup) throw refusal('This room has no accepted setup to update.');
  if (stableJson(operationalPlanOf(localStoredProgram(workspaceId, programId))) !== stableJson(setup.plan)) {
    throw refusal('The accepted room plan is stale. Review the room setup before changing it.');
  }
  return setup;
}

function editableEntry(job: JobRow): { setup: AcceptedSetup; entry: ProgramRoomResponsibility } {
  const setup = editableSetup(job.workspaceId, job.programId);
  return { setup, entry: requireEntry(setup, job) };
}

/** Every copy of the plan changes, or none. Readiness reads the revision's, so that one has to know of services. */
function writeEntry(
  setup: AcceptedSetup,
  entry: ProgramRoomResponsibility,
  { inRevision = false } = {},
): void {
  const { workspaceId, programId, setupId, revision, plan } = setup;
  // Swaps the entry in by its key and keeps the order of the others. The whole plan is parsed
  // before the transaction opens, so an invalid entry throws with nothing written.
  const operationalPlan = programRoomOperationalPlanSchema.parse({
    ...plan,
    responsibilities: plan.responsibilities.map((other) => (other.key === entry.key ? entry : other)),
  });
  // Sets one path inside the stored definition and leaves the rest as the row has it. The inner
  // json() makes SQLite store an object there; without it the plan would be saved as a quoted
  // string.
  const definitionJson = sql`json_set(${programs.definitionJson}, '$.operationalPlan', json(${JSON.stringify(operationalPlan)}))`;
  const updatedAt = timestamp();
  getDb().transaction((db) => {
    db.update(setups)
      .set({ acceptedPlanJson: operationalPlan, updatedAt })
      .where(eq(setups.id, setupId))
      .run();
    db.update(programs)
      .set({ definitionJson, updatedAt })
      .where(and(eq(programs.workspaceId, workspaceId), eq(programs.id, programId)))
      .run();
    // The web access and cadence edits stop here, so the revision's copy keeps the plan without
    // them. Service edits pass inRevision and go on.
    if (!inRevision) return;
    db.update(revisions)
      .set({ operationalPlanJson: operationalPlan })
      .where(and(eq(revisions.setupId, setupId), eq(revisions.revision, revision)))
      .run();
  });
}

/**
 * Counts up from 2 until the key is free: with "a" and "a-2" taken, the base "a" gives "a-3".
 */
function unusedKey(base: string, taken: readonly { key: string }[]): string {
  let free = base;
  for (let n = 2; taken.some(({ key }) => key === free); n++) free = `${base}-${n}`;
  return free;
}

export function grantResponsibilityWebAccess(
  workspaceId: string,
  programId: string,
  responsibilityId: string,
): { playbookId: string; changed: boolean } {
  const job = requireJob(workspaceId, programId, responsibilityId, WORKFLOW_NOT_FOUND);
  if (job.kind !== 'operational') {
    throw refusal(
      'The room health check works from room data only; web access is for the room’s working workflows.',
    );
  }
  const { setup, entry } = editableEntry(job);
  // A public web requirement from the setup counts as well as one the owner added. In that case
  // nothing is added, though the job is still rekeyed below.
  const changed = !entry.sourceRequirements.some(({ kind }) => kind === 'public_web');
  const web = {
    key: unusedKey('public-web-owner-approved', entry.sourceRequirements),
    label: 'Public web',
    kind: 'public_web' as const,
    integrationId: null,
    required: false,
    rationale: 'The owner approved web search and page reading for this workflow from the room.',
  };
  // Else a grant that failed, and was then declined, would come into force with the next activation.
  getDb().transaction(() => {
    if (changed) writeEntry(setup, { ...entry, sourceRequirements: [...entry.sourceRequirements, web] });
    // Runs after the write and in the same transaction, so a throw here also takes back the change
    // to the plan.
    rekeyRoomResponsibility(workspaceId, programId, responsibilityId);
  });
  return { playbookId: job.playbookId, changed };
}

/** Changes the plan alone: the job is built again once the service's account is ready. Only what the owner added can be removed. */
export function setRoomServiceInPlan(
  workspaceId: string,
  programId: string,
  responsibilityId: string,
  { integrationId, label }: { integrationId: string; label: string },
  add: boolean,
): { changed: boolean; setupId: string; setupRevision: number } {
  const job = requireJob(workspaceId, programId, responsibilityId);
  // The kind is tested for adding alone, so a removal goes through for a job of any kind.
  if (add && job.kind !== 'operational') {
    throw refusal(
      'The room health check works from room data only; services are for the room’s working jobs.',
    );
  }
  const { setup, entry } = editableEntry(job);
  const current = entry.requiredCapabilities;
  const ofService = current.filter(
    (one) => one.kind === 'integration' && one.integrationId === integrationId,
  );
  // The key replaces each run of characters other than lowercase letters and digits with a hyphen:
  // "my_crm" becomes "my-crm-owner-added". Two ids can end up alike, as "my.crm" does, and the
  // second then gets "my-crm-owner-added-2".
  const added = {
    key: unusedKey(integrationId.replaceAll(/[^a-z0-9]+/g, '-') + OWNER_ADDED, current),
    label: label.slice(0, MAX_LABEL_CHARS),
    kind: 'integration' as const,
    integrationId,
    access: 'read' as const,
    required: false,
    rationale: 'The room admin added this service for the job to read when relevant.',
  };
  // Looks for the marker anywhere in the key, since unusedKey may have put a number after it.
  const removed = ofService.filter(({ key }) => key.includes(OWNER_ADDED));
  // Adding does nothing when the job has the service from any origin. Removing does nothing when
  // the service came with the setup: ofService then has one item, removed has none, and changed is
  // false.
  const changed = add ? ofService.length === 0 : removed.length > 0;
  const requiredCapabilities = add ? [...current, added] : current.filter((one) => !removed.includes(one));
  if (changed) writeEntry(setup, { ...entry, requiredCapabilities }, { inRevision: true });
  return { changed, setupId: setup.setupId, setupRevision: setup.revision };
}

/** Also before the plan's jobs have begun. A paused job stays paused. */
export function changeRoomJobCadence(
  workspaceId: string,
  programId: string,
  key: string,
  cadence: ProgramRoomCadence,
): void {
  // Finds the entry by its key in the plan and not through a job row, because the row may not
  // exist yet.
  const setup = editableSetup(workspaceId, programId);
  const entry = setup.plan.responsibilities.find((one) => one.key === key);
  if (!entry) throw refusal('This job is no longer part of the accepted setup.');
  // A new cadence without a timezone keeps the entry's present one, so changing just the times
  // does not move the job to another zone.
  const timezone = cadence.timezone ?? entry.cadence.timezone;
  const job = listJobRows(workspaceId, programId).find(({ responsibilityKey }) => responsibilityKey === key);
  getDb().transaction(() => {
    writeEntry(setup, { ...entry, cadence: { ...cadence, ...(timezone && { timezone }) } });
    // Without a row there is nothing to rekey, and the edited plan is all that changes.
    if (job) rekeyRoomResponsibility(workspaceId, programId, job.id);
  });
  // Comes after the transaction, so the scheduler is not reloaded for an edit that threw and was
  // rolled back.
  scheduler.reload();
}

export function setRoomJobSchedule(
  workspaceId: string,
  programId: string,
  jobId: string,
  /** A cron expression. */
  schedule: string | null,
): void {
  const { responsibilityKey } = requireJob(workspaceId, programId, jobId);
  changeRoomJobCadence(workspaceId, programId, responsibilityKey, jobCadenceOf(schedule));
}

/**
 * What the owner says of a job's schedule on the page of its workflow is said of the job. The plan takes over the times,
 * or it would set its own again, and the job is paused or goes on.
 */
export function followPlaybookSchedule(
  workspaceId: string,
  playbookId: string,
  { type, enabled, schedule, timezone }: TriggerConfig,
): boolean {
  // Other trigger types, a missing cron expression and a playbook without a room job all give
  // false: the call then changed nothing.
  const job = type === 'schedule' && schedule ? jobOfPlaybook(workspaceId, playbookId) : undefined;
  if (!job || !schedule) return false;
  const { id, programId, responsibilityKey } = job;
  const { cadence } = acceptedEntryOf(job);
  // Skips the rewrite and rekey when the times already agree. The comparison is strict, so null on
  // one side and undefined on the other count as different. An event cadence is replaced even if
  // its schedule text matches.
  if (cadence.mode === 'event' || cadence.schedule !== schedule || cadence.timezone !== timezone) {
    const times = { ...jobCadenceOf(schedule), timezone };
    changeRoomJobCadence(workspaceId, programId, responsibilityKey, times);
  }
  // A blocked job is off, and what blocks it is settled in its room.
  if (enabled || job.status === 'active')
    setProgramRoomResponsibilityPaused(workspaceId, programId, id, !enabled);
  // True says that the playbook belongs to a room job, even when neither its times nor its pause
  // state had to change.
  return true;
}
