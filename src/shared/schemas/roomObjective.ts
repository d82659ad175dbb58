/** Begins the objective of a room's first run, directly before the task. */
export const ROOM_FIRST_RUN_PREFIX = 'First run of this room: ';
