import { service } from './service.ts';

/** What rooms and scans do when a hook of theirs fires. Without them a hook simply runs its playbook. */

/** The claim of a firing: no other run is started for the same trigger key. */
export interface ResponsibilityAdmission {
  runId: string;
  requestId: string;
  triggerKey: string;
  triggerKind: string;
  /** The key was claimed before: its run is the answer. */
  existingRun: boolean;
  /** Why the earlier claim of the key has failed. */
  failure?: string | null;
  responsibility: Record<string, unknown>;
}

/** Standing work of rooms, each with a hidden playbook of its own. */
export interface RoomResponsibilities {
  /** Fails with a message for the owner when the responsibility is paused or no longer stands as it was accepted. */
  claimProgramRoomResponsibilityRun(firing: {
    workspaceId: string;
    playbookId: string;
    triggerKey: string;
    triggerKind: string;
  }): ResponsibilityAdmission;
  /** Gives the held run its request in the room and queues it; false when it had one. */
  ensureProgramRoomResponsibilityRequest(admission: ResponsibilityAdmission): boolean;
  markProgramRoomResponsibilityClaimFailed(admission: ResponsibilityAdmission, error: unknown): void;
  /** Closes the claim of a run that has ended and notes how far its work has come. Nothing happens for other runs. */
  settleProgramRoomResponsibilityRun(
    workspaceId: string,
    runId: string,
    end: { status: 'completed' | 'failed'; error: string | null; completedAt: string },
  ): void;
}

export const roomResponsibilities = service<RoomResponsibilities>('the responsibilities of rooms');

/** Work that a room does in the background, at times of its own. */
export interface RoomBackgroundWork {
  /** Whether a room has taken the playbook over: then the room decides when it runs. */
  isBackgroundManagedWorkflow(workspaceId: string, playbookId: string): boolean;
  /** Whether a scheduled run of the playbook would compete with its room's background work. */
  holdCompetingRoomAutomation(workspaceId: string, playbookId: string): boolean;
  /** Checks the room whose schedule the hook is. Null for every other hook. */
  startScheduledRoomCheck(
    workspaceId: string,
    hookId: string,
  ): Promise<{ runId: string | null; skipped: string | null }> | null;
  /** Whether the room works through its expense cards one by one and this is one of them. */
  expenseCardHandledByQueue(workspaceId: string, programId: string, itemId: string): boolean;
}

export const roomBackgroundWork = service<RoomBackgroundWork>('the background work of rooms');

export interface ScheduledScans {
  /** Starts a scan in place of the playbook when that is one of a scout with its usual schedule; else nothing. */
  startDefaultScheduledRfp(firing: {
    workspaceId: string;
    playbookId: string;
    playbookName: string;
    cron: string;
    timezone?: string | undefined;
    hookId: string;
    now?: Date | undefined;
  }): Promise<object | null | undefined>;
}

export const scheduledScans = service<ScheduledScans>('the scans for proposals');
