/** Turns the entries of a room's accepted plan into jobs: a row, a hidden playbook and hooks for each. */
import { eq } from 'drizzle-orm';
import { getDb, playbooks, programRoomResponsibilities as jobs, timestamp } from '#main/db/index.ts';
import { assertScheduleInterval, hashJson, refusal, scheduleFault } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { projectPhysicalPlanToPlaybookSteps } from '#main/plans/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { generateId } from '#shared/ids.ts';
import { operationalPlanOf, type ProgramRoomResponsibility } from '#shared/rooms/index.ts';
import { localStoredProgram } from '../definitions/programs.ts';
import { listProgramRoomAgentIds, resolveTeamMemberAgentId } from '../definitions/roomAgents.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { captureRoomExecutionSelection } from '../requests/executionSelection.ts';
import { getProgramRoomSetupReadiness } from '../setup/readiness.ts';
import { executableCadence, nextRun } from './cadence.ts';
import { blockJob, replaceJobHooks, switchJobHooks, triggerOf } from './jobHooks.ts';
import { approvedPlan, responsibilityPlanHash, responsibilityPrompt } from './jobPlan.ts';
import {
  acceptedEntryOf,
  acceptedSetupOf,
  listJobRows,
  requireJob,
  RESPONSIBILITY_NOT_FOUND,
  writeJob,
  type AcceptedSetup,
  type JobRow,
} from './jobRows.ts';
import { responsibilityTools } from './jobTools.ts';

const log = createLogger('room-jobs');

/**
 * Copied into the task settings of each job's playbook; failures are not counted here.
 */
const FAILURE_PAUSE_THRESHOLD = 3;

/**
 * What a caller needs to start the first run of a job that is now active. Activation itself only
 * stores jobs and their hooks.
 */
export interface ActivatedResponsibility {
  id: string;
  playbookId: string;
  startOnActivation: boolean;
}

/**
 * Gathered once for a whole activation, so that its jobs are built from the same revision, crew
 * and accounts.
 */
interface Basis extends AcceptedSetup {
  roomId: string;
  crew: string[];
  readyIntegrations: ReadonlySet<string | null>;
}

/**
 * Refuses when there is no accepted setup or the room has no identity yet, so no job is written
 * without a room. Readiness is asked for exactly the accepted revision.
 */
function basisOf(workspaceId: string, programId: string): Basis {
  const setup = acceptedSetupOf(workspaceId, programId);
  if (!setup) throw refusal('This room has no accepted setup revision to activate.');
  const roomId = resolveProgramRoom(workspaceId, programId)?.identity?.id;
  if (!roomId) throw refusal('Open this room once before its jobs start.');
  const { items } = getProgramRoomSetupReadiness({
    workspaceId,
    setupId: setup.setupId,
    expectedRevision: setup.revision,
  });
  const ready = items.filter(({ status }) => status === 'ready').map(({ integrationId }) => integrationId);
  return {
    ...setup,
    roomId,
    crew: listProgramRoomAgentIds(workspaceId, programId),
    readyIntegrations: new Set(ready),
  };
}

/**
 * Answers a single agent id: the entry's key leads to a teammate in the operational plan, and the
 * teammate to an agent. Each gap on this way throws, so a job without an accountable agent is
 * never compiled.
 */
function teamAgentMap(
  workspaceId: string,
  programId: string,
  { title, accountableAgentKey }: ProgramRoomResponsibility,
): string {
  const stored = localStoredProgram(workspaceId, programId);
  const plan = operationalPlanOf(stored);
  if (!stored || !plan) throw refusal('This room has no accepted operational plan.');
  const member = plan.team.find(({ key }) => key === accountableAgentKey);
  if (!member) throw refusal(`The accountable teammate for ${title} is missing.`);
  const agentId = resolveTeamMemberAgentId(workspaceId, stored, member);
  if (!agentId) throw refusal(`The accountable teammate ${member.name} is unavailable.`);
  return agentId;
}

/** An optional service that is not ready holds nothing up: the job gets it at the next activation. */
function toolsOf(
  { workspaceId, setupId, revision, readyIntegrations }: Basis,
  entry: ProgramRoomResponsibility,
): string[] {
  // A required service keeps its place even when it is not ready; only an optional one is left
  // out. Since the resulting tools go into the plan hash, a service that becomes ready later also
  // counts as a change of plan.
  const counts = (need: { kind: string; required: boolean; integrationId: string | null }) =>
    need.kind !== 'integration' || need.required || readyIntegrations.has(need.integrationId);
  return responsibilityTools(workspaceId, setupId, revision, {
    ...entry,
    requiredCapabilities: entry.requiredCapabilities.filter(counts),
    sourceRequirements: entry.sourceRequirements.filter(counts),
  });
}

/** The job's row and playbook as the accepted plan has them now. Its status stays. */
function compileJob(basis: Basis, given: ProgramRoomResponsibility, earlier: JobRow | undefined) {
  const { workspaceId, programId, roomId, setupId, revision, plan, crew } = basis;
  // From here on the cadence is the executable one. It is what gets checked, hashed and stored,
  // and what the next activation compares with.
  const entry = { ...given, cadence: executableCadence(given.cadence, given.kind) };
  const { key, kind, title, cadence, successEvidence } = entry;
  if (cadence.mode !== 'manual' && cadence.schedule) {
    const fault = scheduleFault({ cron: cadence.schedule, timezone: cadence.timezone });
    if (fault) throw refusal(`${title}: ${fault}`);
    assertScheduleInterval(cadence.schedule);
  }
  // An existing job keeps both ids, so storing it again updates its row and its playbook instead
  // of adding a second pair.
  const { id = generateId(), playbookId = generateId(), accountableAgentId: owner } = earlier ?? {};
  const now = timestamp();
  const tools = toolsOf(basis, entry);
  // A hand-over holds over the plan, as long as its teammate is in the room.
  const agentId = owner && crew.includes(owner) ? owner : teamAgentMap(workspaceId, programId, entry);
  const planHash = responsibilityPlanHash(setupId, revision, entry, tools);
  const instructions = responsibilityPrompt(entry, plan);
  const trigger = triggerOf(cadence);
  const physicalPlan = approvedPlan(entry, tools, planHash, now, instructions);

  // Has no status and no reason for a block: the update in `storeJob` writes just the fields
  // given, so these stay as they are. The plan revision grows only with a new hash: 4 stays 4 when
  // the hash is the same and becomes 5 when it differs. A new job begins at 1.
  const row = {
    id,
    workspaceId,
    programId,
    roomId,
    setupId,
    setupRevision: revision,
    responsibilityKey: key,
    kind,
    title,
    accountableAgentId: agentId,
    planRevision: earlier ? earlier.planRevision + Number(earlier.planHash !== planHash) : 1,
    planJson: entry,
    planHash,
    physicalPlanHash: hashJson(physicalPlan),
    playbookId,
    nextEligibleAt: nextRun(cadence),
    createdAt: earlier?.createdAt ?? now,
    updatedAt: now,
  };
  // The category starts with `program-room-`, by which `usesOfConnection` tells these playbooks
  // from the owner's own workflows. The same tools stand in `requiredTools` and in the inputs, and
  // must stay equal. The trigger is enabled only for a new or an active job; for one that is being
  // switched back on, `storeJob` calls `switchJobHooks` afterwards.
  const playbook: typeof playbooks.$inferInsert = {
    id: playbookId,
    workspaceId,
    programId,
    name: title,
    description: entry.purpose,
    category: 'program-room-responsibility',
    status: 'active',
    listed: false,
    instructions,
    steps: projectPhysicalPlanToPlaybookSteps({ physicalPlan, existingSteps: [] }).steps,
    planData: physicalPlan,
    requiredTools: tools,
    forbiddenTools: [],
    requireApprovals: [],
    approvalPolicy: 'unattended',
    defaultAgentId: agentId,
    collaboratorAgentIds: crew.filter((other) => other !== agentId),
    guardrails: [],
    successCriteria: successEvidence,
    trigger: { ...trigger, enabled: trigger.enabled && (!earlier || earlier.status === 'active') },
    taskConfig: {
      kind: 'playbook',
      silenceWhenUnchanged: true,
      notifyOnBrief: false,
      outputDestination: null,
      readOnly: false,
      retryPolicy: 'retry_once',
      failurePauseThreshold: FAILURE_PAUSE_THRESHOLD,
      successCriteria: successEvidence,
      inputs: {
        roomResponsibilityId: id,
        roomProgramId: programId,
        roomId,
        roomResponsibilityAllowedTools: tools,
      },
    },
    createdAt: row.createdAt,
    lastModified: now,
  };
  return { row, playbook };
}

/** `switchOn` makes a job active that exists already; without it, that one stays on or off as it is. */
function storeJob(
  basis: Basis,
  entry: ProgramRoomResponsibility,
  earlier: JobRow | undefined,
  switchOn: boolean,
): JobRow {
  const { row, playbook } = compileJob(basis, entry, earlier);
  // Without `switchOn` no status is given at all. This suits existing rows only, and `activate`
  // does pass true for each job that has no row yet.
  const set = { ...row, ...(switchOn && { status: 'active' as const, blockedReason: null }) };
  // A new job has nothing to compare with, so it counts as changed and gets its first hooks.
  const hasNewCadence =
    stableJson(earlier && acceptedEntryOf(earlier).cadence) !== stableJson(row.planJson.cadence);
  // Playbook, row and hooks change together or not at all. The hooks come last because they are
  // made from the row as it was stored.
  return getDb().transaction((db) => {
    db.insert(playbooks).values(playbook).onConflictDoUpdate({ target: playbooks.id, set: playbook }).run();
    const job = db.insert(jobs).values(set).onConflictDoUpdate({ target: jobs.id, set }).returning().get();
    if (hasNewCadence) replaceJobHooks(job);
    // New hooks must follow the job's status, or a paused job would start to run after its
    // schedule was edited. With the same cadence and no switch, the hooks are left alone.
    if (hasNewCadence || switchOn) switchJobHooks(job, job.status === 'active');
    return job;
  });
}

const leftThePlan = ({ title }: JobRow): string => `${title} is no longer part of the accepted setup.`;
const REVIEW_SETUP = 'Open room setup to review before reactivating.';

/**
 * Goes by the key, so a job is still found after its title or cadence was edited.
 */
const findEntry = ({ plan }: AcceptedSetup, job: JobRow) =>
  plan.responsibilities.find(({ key }) => key === job.responsibilityKey);

export function requireEntry(setup: AcceptedSetup, job: JobRow): ProgramRoomResponsibility {
  const entry = findEntry(setup, job);
  if (!entry) throw refusal(leftThePlan(job));
  return entry;
}

/**
 * Stores the jobs one at a time, each in its own transaction. Acceptance of the whole setup puts
 * one more around them, so a refusal there also undoes the jobs stored before it.
 */
function activate(basis: Basis, switchesOn: (job: JobRow) => boolean): ActivatedResponsibility[] {
  const rows = listJobRows(basis.workspaceId, basis.programId);
  // A job that left the plan is blocked, not deleted. No entry leads to it below, so nothing in
  // this pass switches it on again.
  for (const job of rows) if (!findEntry(basis, job)) blockJob(job, `${leftThePlan(job)} ${REVIEW_SETUP}`);
  return basis.plan.responsibilities
    .map((entry) => {
      const earlier = rows.find(({ responsibilityKey }) => responsibilityKey === entry.key);
      // Decided by the status before this activation. In a repair, a blocked job is switched on,
      // while a paused one gets the new plan, stays paused and is missing from the answer.
      return storeJob(basis, entry, earlier, !earlier || switchesOn(earlier));
    })
    .filter(({ status }) => status === 'active')
    .map(({ id, playbookId, kind, lastCheckedAt }) => ({
      id,
      playbookId,
      // A new room has no health to check yet.
      startOnActivation: kind === 'operational' && lastCheckedAt === null,
    }));
}

/** For the owner's acceptance of the whole setup: every job is active afterwards, also one that was paused, or none. */
export const activateProgramRoomResponsibilities = (
  workspaceId: string,
  programId: string,
): ActivatedResponsibility[] =>
  getDb().transaction(() => activate(basisOf(workspaceId, programId), () => true));

/** After the room's accounts have changed: new and blocked jobs become active, and what the owner paused stays paused. */
export const repairRoomResponsibilities = (
  workspaceId: string,
  programId: string,
): ActivatedResponsibility[] =>
  activate(basisOf(workspaceId, programId), ({ status }) => status === 'blocked');

/** The way back from `blocked`. The other jobs stay on or off as they are. */
export function reactivateRoomResponsibility(
  workspaceId: string,
  programId: string,
  responsibilityId: string,
): ActivatedResponsibility[] {
  const job = requireJob(workspaceId, programId, responsibilityId, RESPONSIBILITY_NOT_FOUND);
  const basis = basisOf(workspaceId, programId);
  // Checked first because `activate` would only block the job again, and the caller would not
  // learn why it did not come back.
  if (!findEntry(basis, job)) throw refusal(`${leftThePlan(job)} ${REVIEW_SETUP}`);
  // The other jobs are rebuilt as well, and the answer lists all that are active, not just this
  // one.
  return activate(basis, ({ id }) => id === job.id);
}

/** Builds a job again after its entry was edited. No status changes, and nothing starts. */
export function rekeyRoomResponsibility(
  workspaceId: string,
  programId: string,
  responsibilityId: string,
): void {
  const job = requireJob(workspaceId, programId, responsibilityId);
  const basis = basisOf(workspaceId, programId);
  // Stored outside the `try` below: if the edited job cannot be built, the caller gets the refusal
  // and the other jobs are not touched.
  storeJob(basis, requireEntry(basis, job), job, false);
  // The health check quotes the plan, and another job may read from an account that has just been replaced.
  for (const other of listJobRows(workspaceId, programId).filter(({ id }) => id !== job.id)) {
    // One job that cannot be rebuilt, for example because its entry has left the plan, must not
    // stop the rest. Its row and playbook remain as they were.
    try {
      storeJob(basis, requireEntry(basis, other), other, false);
    } catch (err) {
      log.warn({ err, responsibilityId: other.id }, 'A job keeps its earlier plan');
    }
  }
}

/** Makes another teammate accountable for the job; answers the previous one. */
export function assignRoomResponsibilityOwner(
  workspaceId: string,
  programId: string,
  jobId: string,
  agentId: string,
): string {
  const { accountableAgentId: previous, playbookId } = requireJob(workspaceId, programId, jobId);
  // The accountable teammate is not also a collaborator, the same split that `compileJob` makes.
  const collaboratorAgentIds = listProgramRoomAgentIds(workspaceId, programId).filter((id) => id !== agentId);
  // Refuses a teammate who could not take the job's next run.
  captureRoomExecutionSelection({ workspaceId, programId, agentId, taskClass: 'finite_preparation' });
  // Both places have to change. `compileJob` takes the teammate from the job's row, so with only
  // the playbook changed the next activation would bring the previous one back.
  getDb().transaction((db) => {
    writeJob(jobId, { accountableAgentId: agentId });
    db.update(playbooks)
      .set({ defaultAgentId: agentId, collaboratorAgentIds, lastModified: timestamp() })
      .where(eq(playbooks.id, playbookId))
      .run();
  });
  return previous;
}
