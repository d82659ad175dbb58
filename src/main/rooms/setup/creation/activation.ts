/** What follows once a room's jobs are activated, or one of its accounts has changed. */
import { dispatchPlaybookRun } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { resolveProgramRoom } from '../../definitions/roomBinding.ts';
import { repairRoomResponsibilities, type ActivatedResponsibility } from '../../jobs/activateJobs.ts';
import { resumeCompleteJobs } from '../../jobs/jobHolds.ts';
import { listJobRows } from '../../jobs/jobRows.ts';
import { listProgramRoomResponsibilities } from '../../jobs/jobStatus.ts';
import { listMaterials } from '../../workspace/materials.ts';
import { getProgramRoomSetup } from '../drafts.ts';
import { hasAcceptedSettings } from '../interview/items.ts';
import { roomSetupInterviewRunning } from '../interview/state.ts';
import { getProgramRoomSetupReadiness } from '../readiness.ts';
import { mirrorReadySetupBindings } from '../sources.ts';
import { keepingAcceptedScope } from '../../jobs/background/scope.ts';

const log = createLogger('room-activation');

/** Starts the first runs of jobs that were just activated. A run that cannot start does not hold up the others. */
export async function finishRoomResponsibilityActivation(
  workspaceId: string,
  programId: string,
  activated: readonly ActivatedResponsibility[],
) {
  const firstRuns = await Promise.all(
    activated.filter(({ startOnActivation }) => startOnActivation).map(startFirstRun),
  );
  return { responsibilities: listProgramRoomResponsibilities(workspaceId, programId), firstRuns };
}

async function startFirstRun({ id: responsibilityId, playbookId }: ActivatedResponsibility) {
  try {
    const { runId, deduplicated } = await dispatchPlaybookRun(playbookId, {
      responsibilityTriggerKey: `activation:${responsibilityId}`,
      responsibilityTriggerKind: 'activation',
    });
    return { responsibilityId, runId, started: !deduplicated, error: null };
  } catch (err) {
    log.warn({ err, responsibilityId }, 'The first run of a responsibility could not start');
    return {
      responsibilityId,
      runId: null,
      started: false,
      error: err instanceof Error ? err.message : String(err),
    };
  }
}

/** Gives a room that exists the accounts that its setup has ready by now, and its jobs once all are. Never fails. */
export async function afterActivatedSetupBindingChange(workspaceId: string, setupId: string): Promise<void> {
  let programId: string | null = null;
  try {
    const setup = getProgramRoomSetup(workspaceId, setupId);
    if (setup?.status !== 'activated' || !setup.activatedProgramId) return;
    programId = setup.activatedProgramId;
    const providedMaterial = listMaterials(workspaceId, programId).length > 0;
    const readiness = getProgramRoomSetupReadiness({
      workspaceId,
      setupId,
      expectedRevision: setup.currentRevision,
      providedMaterial,
    });
    const room = { workspaceId, programId };
    keepingAcceptedScope(room, () => mirrorReadySetupBindings(workspaceId, room.programId, readiness));
    if (!readiness.ready || !resolveProgramRoom(workspaceId, programId)?.identity) return;
    // The interview starts a room's first jobs itself. One that was ended early leaves them to the owner.
    const isWaiting =
      roomSetupInterviewRunning(workspaceId, programId) || !hasAcceptedSettings(workspaceId, programId);
    if (isWaiting && listJobRows(workspaceId, programId).length === 0) return;
    await finishRoomResponsibilityActivation(
      workspaceId,
      programId,
      repairRoomResponsibilities(workspaceId, programId),
    );
    await resumeCompleteJobs(workspaceId, programId);
  } catch (err) {
    log.warn({ err, workspaceId, programId }, 'Room source repair could not re-activate responsibilities');
  }
}
