/** What a room's admin does to one of its jobs: hand it over, or give it a service to read. */
import { eq } from 'drizzle-orm';
import { getIntegrationId, INTEGRATION_CATALOG } from '#main/connections/index.ts';
import {
  getDb,
  programRoomResponsibilityRuns as claims,
  programRoomSetupBindings as bindings,
} from '#main/db/index.ts';
import { refusal, ServiceError } from '#main/lib/index.ts';
import { programCardIsLocked, type ProgramRoomRequester } from '#shared/rooms/index.ts';
import { changeRoomRecord } from '../cards/store/records.ts';
import { assignRoomResponsibilityOwner, rekeyRoomResponsibility } from '../jobs/activateJobs.ts';
import { cardsOfRuns } from '../jobs/jobRecord.ts';
import { listJobRows, requireJob } from '../jobs/jobRows.ts';
import { setRoomServiceInPlan } from '../jobs/planEdits.ts';
import { openCardRun } from '../requests/requestRows.ts';
import { findAccount, isUsable, SETUP_PROBES } from '../setup/accounts.ts';
import { selectProgramRoomSetupConnection, verifyProgramRoomSetupConnection } from '../setup/bindings.ts';
import { listSetupBindings } from '../setup/drafts.ts';
import { mirrorReadySetupBindings } from '../setup/sources.ts';
import { listMaterials } from './materials.ts';
import { keepingAcceptedScope } from '../jobs/background/scope.ts';

interface AdminAction {
  workspaceId: string;
  programId: string;
  /** Never taken from the window's input. */
  actor: ProgramRoomRequester;
}

/** The person at this computer, and none of the room's own jobs. */
const canAdministerRoom = ({ kind }: ProgramRoomRequester): boolean => kind === 'local_user';

/** The job's open cards go with it, unless they are a third teammate's or somebody is working on them. */
export function handOverRoomJob({
  workspaceId,
  programId,
  jobId,
  agentId,
  actor,
}: AdminAction & { jobId: string; agentId: string }): {
  from: string;
  to: string;
  movedCards: string[];
} {
  if (!canAdministerRoom(actor))
    throw new ServiceError('FORBIDDEN', 'Only a room admin can hand over a job.');
  const from = assignRoomResponsibilityOwner(workspaceId, programId, jobId, agentId);
  const runIds = getDb().select({ id: claims.runId }).from(claims).where(eq(claims.responsibilityId, jobId));
  const moving = cardsOfRuns(workspaceId, programId, runIds).filter(
    ({ row, result }) =>
      !programCardIsLocked(result.status) &&
      (result.ownerAgentId ?? from) === from &&
      !openCardRun(workspaceId, row.id),
  );
  for (const { row, result } of moving) {
    // As the job's own change: a new name on a card is no new work for it.
    const source = { sourceResponsibilityId: jobId };
    changeRoomRecord(
      workspaceId,
      programId,
      row.id,
      result.revision,
      (card) => ({ ...card, ownerAgentId: agentId }),
      source,
    );
  }
  return { from, to: agentId, movedCards: moving.map(({ row }) => row.id) };
}

/** When the health check is named, or none, it is the first working job. */
function workingJob(workspaceId: string, programId: string, jobId: string | undefined): string {
  const named = jobId === undefined ? [] : [requireJob(workspaceId, programId, jobId)];
  const job = [...named, ...listJobRows(workspaceId, programId)].find(({ kind }) => kind === 'operational');
  if (!job) throw refusal('This room has no working job to give a service to.');
  return job.id;
}

/** An account that cannot be made ready leaves the room as it was. */
export async function addRoomService(
  input: AdminAction & { jobId?: string | undefined; integrationId: string; connectionId: string },
): Promise<{ added: boolean; ready: boolean; jobId: string; detail?: string }> {
  const { workspaceId, programId, integrationId, connectionId } = input;
  if (!canAdministerRoom(input.actor))
    throw new ServiceError('FORBIDDEN', 'Only a room admin can add a service to a room.');
  const label = INTEGRATION_CATALOG.find(({ id }) => id === integrationId)?.name;
  if (!label) throw refusal('Tavrin cannot connect that service.');
  const account = findAccount(connectionId);
  if (!isUsable(account) || getIntegrationId(account.config) !== integrationId)
    throw refusal(`Choose a connected ${label} account.`);
  const jobId = workingJob(workspaceId, programId, input.jobId);

  const setInPlan = (add: boolean) =>
    setRoomServiceInPlan(workspaceId, programId, jobId, { integrationId, label }, add);
  const { changed, setupId, setupRevision } = setInPlan(true);
  const bindingFor = () =>
    listSetupBindings(workspaceId, setupId, setupRevision).find((row) => row.integrationId === integrationId);
  const earlier = bindingFor();
  const undo = () => {
    if (changed) setInPlan(false);
    const chosen = bindingFor();
    if (chosen?.connectionId !== connectionId || earlier?.connectionId === connectionId) return;
    // The room's other jobs may be working with the account that this one was to replace.
    if (earlier) getDb().update(bindings).set(earlier).where(eq(bindings.id, chosen.id)).run();
    else getDb().delete(bindings).where(eq(bindings.id, chosen.id)).run();
  };

  try {
    const providedMaterial = listMaterials(workspaceId, programId).length > 0;
    const choice = {
      workspaceId,
      setupId,
      expectedRevision: setupRevision,
      integrationId,
      connectionId,
      providedMaterial,
    };
    const selected = selectProgramRoomSetupConnection(choice);
    const readiness = SETUP_PROBES.has(integrationId)
      ? await verifyProgramRoomSetupConnection(choice)
      : selected;
    const item = readiness.items.find((one) => one.integrationId === integrationId);
    if (item?.status !== 'ready') {
      undo();
      return {
        added: false,
        ready: false,
        jobId,
        detail: item?.detail || `${label} could not be checked. Reconnect it and try again.`,
      };
    }
    getDb().transaction(() => {
      keepingAcceptedScope({ workspaceId, programId }, () =>
        mirrorReadySetupBindings(workspaceId, programId, readiness),
      );
      rekeyRoomResponsibility(workspaceId, programId, jobId);
    });
    return { added: changed, ready: true, jobId };
  } catch (error) {
    undo();
    throw error;
  }
}
