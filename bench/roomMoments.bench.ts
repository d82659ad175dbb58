/*
 * Measures the index of rooms, the moments of one room and a page of its activity. The filling
 * adds 30 small rooms for the index and one 'rfp' room with 10,000 runs, and puts 50,000 staged
 * records on its newest 60 runs. All of it is written in one transaction before the first figure.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, stagedRecords } from '#main/db/index.ts';
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { addRoom, WORKSPACE as workspaceId } from '#main/rooms/definitions/room.fixture.ts';
import { computeProgramIndex, listRoomActivity } from '#main/rooms/workspace/index.ts';
import { listWorkspacePrograms } from '#main/rooms/setup/index.ts';
import { composeRoomMoments } from '#main/rooms/moments/composeRoomMoments.ts';
import { addFinding, addRun, addWorkflow, minute } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { computed, type Figure } from './measuring.ts';

const ROOMS = 30;
const CARDS_PER_ROOM = 50;
const RUNS = 10_000;
const STAGED = 50_000;
/** All staged records belong to the runs that the room still tells of. */
const STAGING_RUNS = 60;
const TIMES = 10;

function fill(): void {
  for (let room = 0; room < ROOMS; room++) {
    const { programId } = addRoom({ programId: `room-${room}` });
    // The room's number is the minute of a cron schedule, so room 7 is due at 8:07. Minutes end at
    // 59, which allows at most 60 rooms.
    const trigger = { type: 'schedule' as const, enabled: true, schedule: `${room} 8 * * *` };
    // The workflow is added first, as an argument, and its id goes to the run.
    addRun(`${programId}-run`, addWorkflow(`${programId}-sweep`, programId, { trigger }), 0);
    for (let card = 0; card < CARDS_PER_ROOM; card++) addCard(workspaceId, programId);
  }
  addRoom({ programId: 'rfp' });
  addWorkflow('sweep', 'rfp');
  // Age 0 is the newest run and the one marked as running. The offsets go back in steps of 10, and
  // the first 60 runs also get a finding.
  for (let age = 0; age < RUNS; age++) {
    const runId = addRun(`run-${age}`, 'sweep', -age * 10, age === 0 ? { status: 'running' } : {});
    if (age < STAGING_RUNS) addFinding(runId, runId, { matchScore: 80 });
  }
  const same = {
    workspaceId,
    scopeKind: 'run' as const,
    collection: 'opportunities',
    fields: { sourceId: 'portal', text: 'x'.repeat(400) },
    createdAt: minute(0),
    updatedAt: minute(0),
  };
  // Spreads the records evenly in blocks: counts 0 to 833 go to 'run-0', and 49,167 to 49,999 to
  // 'run-59'. The count also serves as key, so no two records of a run collide.
  for (let count = 0; count < STAGED; count++) {
    const id = String(count);
    getDb()
      .insert(stagedRecords)
      .values({
        ...same,
        id,
        scopeId: `run-${Math.floor((count * STAGING_RUNS) / STAGED)}`,
        keyHash: id,
        keyOriginal: id,
      })
      .run();
  }
}

/** What the rail and an open room ask for again and again. */
export async function run(): Promise<Figure[]> {
  setConnection(createTestDatabase(), true);
  getDb().transaction(fill);
  // Three calls warm up before the clock starts, and the figure is the mean of the ten that
  // follow.
  const measure = (name: string, limit: number, work: () => unknown): Figure => {
    for (let left = 3; left > 0; left--) work();
    const start = computed();
    for (let left = TIMES; left > 0; left--) work();
    return { name, value: (computed() - start) / TIMES, unit: 'ms', limit };
  };
  return [
    measure(`the index of ${ROOMS} rooms`, 30, () =>
      computeProgramIndex(workspaceId, listWorkspacePrograms(workspaceId)),
    ),
    measure(`moments over ${RUNS} runs and ${STAGED} staged records`, 50, () =>
      composeRoomMoments(workspaceId, 'rfp'),
    ),
    measure(`a page of activity over ${RUNS} runs`, 50, () =>
      listRoomActivity({ workspaceId, programId: 'rfp', filter: 'all', limit: 25 }),
    ),
  ];
}
