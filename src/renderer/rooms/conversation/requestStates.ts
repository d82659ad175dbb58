import type { ProgramRoomRequest } from '#shared/rooms/index.ts';

export const isSettledRequest = ({ state }: ProgramRoomRequest): boolean =>
  state === 'completed' || state === 'failed' || state === 'cancelled';

export const isStoppedRequest = ({ state }: ProgramRoomRequest): boolean =>
  state === 'paused' || state === 'interrupted';

/**
 * A background check speaks only once it has stopped or has something to tell, and a standing job only in the latter
 * case: how it works stands in the room's activity. A card that the room takes up unasked speaks for itself.
 */
export function isSilentRequest(request: ProgramRoomRequest): boolean {
  const { background, requester, unasked, kind, state, output } = request;
  if (unasked) return !isStoppedRequest(request);
  const hasNews = state === 'completed' && Boolean(output);
  if (requester.kind === 'responsibility') return kind !== 'finite_preparation' || !hasNews;
  return (
    background === true && (state === 'accepted' || state === 'working' || (state === 'completed' && !output))
  );
}
