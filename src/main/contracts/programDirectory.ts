import { service } from './service.ts';

export interface ProgramDirectory {
  /** Whether the program is built in or registered, or stored in the workspace and active. */
  hasProgram(workspaceId: string, programId: string): boolean;
  /** What the owner calls the program's room. */
  roomName(workspaceId: string, programId: string): string | undefined;
}

export const programDirectory = service<ProgramDirectory>('the programs');
