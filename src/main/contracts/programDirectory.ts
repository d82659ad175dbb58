import { service } from './service.ts';

export interface ProgramDirectory {
  /** Whether the program is built in or registered, or stored in the workspace and active. */
  hasProgram(workspaceId: string, programId: string): boolean;
}

export const programDirectory = service<ProgramDirectory>('the programs');
