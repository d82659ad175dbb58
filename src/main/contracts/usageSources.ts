import { service } from './service.ts';

/** What the usage reports read of areas above them. The snapshot worker is handed the answer with its request. */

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
}

export const roomUsageSource = service<RoomUsageSource>('the rooms');
