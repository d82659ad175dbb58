/*
 * Builds a room for tests, with the same plan in its definition and its setup, so that activation
 * finds the two in agreement.
 */
import type { ProgramRoomResponsibility } from '#shared/rooms/index.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { addSetup, planOf } from '../setup/setup.fixture.ts';
import { listProgramRoomResponsibilities } from './jobStatus.ts';

export const HOURLY = { mode: 'interval', description: 'Every hour' } as const;
export const HEALTH_CHECK = { kind: 'stewardship', title: 'Room health' } as const;

/** An opened room whose accepted plan holds these jobs. They are not activated yet. */
export function addRoomWithJobs(...entries: Partial<ProgramRoomResponsibility>[]) {
  const operationalPlan = planOf(...entries);
  const room = addRoom({ definition: { operationalPlan } });
  // A function, so that each call reads the jobs as they stand then; before activation it gives an
  // empty list.
  const jobs = () => listProgramRoomResponsibilities(room.workspaceId, room.programId);
  return { ...room, setup: addSetup(operationalPlan, room.programId), jobs };
}
