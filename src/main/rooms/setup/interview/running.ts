import { getProgramFlag } from '#main/lib/index.ts';
import { readRoomSetupInterviewMarks } from '../firstUse.ts';

export const roomSetupInterviewEnabled = (workspaceId: string): boolean =>
  getProgramFlag(workspaceId, 'programs.roomSetupInterview');

/** While it runs, the room asks for nothing else and starts no jobs. */
export function roomSetupInterviewRunning(workspaceId: string, programId: string): boolean {
  const { startedAt, completedAt, skippedAt } = readRoomSetupInterviewMarks(workspaceId, programId);
  return Boolean(startedAt) && !completedAt && !skippedAt && roomSetupInterviewEnabled(workspaceId);
}
