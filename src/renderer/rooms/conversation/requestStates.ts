import type { ProgramRoomRequest } from '#shared/rooms/index.ts';

export const isSettledRequest = ({ state }: ProgramRoomRequest): boolean =>
  state === 'completed' || state === 'failed' || state === 'cancelled';

export const isStoppedRequest = ({ state }: ProgramRoomRequest): boolean =>
  state === 'paused' || state === 'interrupted';

/** A background check speaks only once it has stopped or has something to tell. */
export const isSilentRequest = ({ background, state, output }: ProgramRoomRequest): boolean =>
  background === true && (state === 'accepted' || state === 'working' || (state === 'completed' && !output));
