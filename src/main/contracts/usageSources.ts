import { service } from './service.ts';

/**
 * What the usage reports read of areas above them. The snapshot worker calls these, too, on its own connection:
 * it is a thread of its own, so whatever is provided at start-up must be provided there as well.
 */

export interface ReportedRoom {
  id: string;
  programId: string;
  /** The agent that leads it. */
  executorAgentId: string;
  /** Of its program as the workspace sees it, or the program's id. */
  name: string;
  /** For a month; 0 when there is none. */
  limitCredits: number;
  /** What the program counts as its results, by the names that the reports know: "rfp_pipeline". */
  outcomeSources: readonly string[];
}

export interface RoomUsageSource {
  /** The workspace's current rooms. */
  listRooms(workspaceId: string): ReportedRoom[];
  /** The rooms whose requests started these runs, by run id. Runs that no request started are left out. */
  roomsOfRequestedRuns(workspaceId: string, runIds: readonly string[]): ReadonlyMap<string, string>;
  /** By the id of the responsibility. */
  roomsOfResponsibilities(
    workspaceId: string,
    responsibilityIds: readonly string[],
  ): ReadonlyMap<string, string>;
}

export const roomUsageSource = service<RoomUsageSource>('the rooms');
