import { service } from './service.ts';

/** What other areas keep for the room of a program, for whoever counts it or takes the room away. */

export interface RoomIdentity {
  id: string;
  /** Its chat. */
  sessionId: string;
}

export interface RoomRecordCounts {
  requests: number;
  responsibilities: number;
  /** In the room's own store and in the stored program. */
  savedKnowledge: number;
}

export interface RoomRecords {
  /** Of the programs stored in the workspace, then of those that have a room there; each once. */
  listProgramIds(workspaceId: string): string[];
  getProgramDefinition(
    programId: string,
  ): { name: string; contributingPackIds: readonly string[] } | undefined;
  roomInstanceRow(workspaceId: string, programId: string): RoomIdentity | undefined;
  countRecords(workspaceId: string, programId: string): RoomRecordCounts;
  /** The workspace setting that marks when the room was reset. */
  resetAtKey(programId: string): string;

  resetProgramRoom(workspaceId: string, programId: string, options: { cancelActive: boolean }): void;
  /**
   * Joins the caller's transaction. Deletes the room's budgets, the program's source bindings, charter and
   * activated set-ups, what its module keeps (its configuration too), the room and the stored
   * program. The room's chat is the caller's matter, afterwards.
   */
  deleteRecords(workspaceId: string, programId: string): void;
  /** Registers the workspace's stored programs anew. */
  hydrateStoredPrograms(workspaceId: string): void;
}

export const roomRecords = service<RoomRecords>('the rooms');

export interface RoomKnowledge {
  /** What the workspace knows from the program. */
  countFromProgram(workspaceId: string, programId: string): number;
}

export const roomKnowledge = service<RoomKnowledge>('the knowledge of rooms');
