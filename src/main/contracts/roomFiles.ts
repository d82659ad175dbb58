import { service } from './service.ts';

/** Adds to the files that a program keeps for its rooms. */
export interface RoomFiles {
  hasProgram(workspaceId: string, programId: string): boolean;
  addDocument(workspaceId: string, programId: string, artifactId: string): void;
}

export const roomFiles = service<RoomFiles>('adding files to rooms');
