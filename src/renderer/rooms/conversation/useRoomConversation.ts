import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useMemo } from 'react';
import { roomRunControlRequest } from '#renderer/cards/room/roomSends.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { ProgramRoomRequest } from '#shared/rooms/index.ts';
import { isStoppedRequest } from './requestStates.ts';

const REQUESTS_POLL_MS = 2000;
const CONVERSATION_POLL_MS = 3000;
const PAGE_SIZE = 50;

const NONE: readonly ProgramRoomRequest[] = [];

/** What a room was asked and what was said in it. Like every poll, these rest while the window is hidden. */
export function useRoomConversation(key: { workspaceId: string; programId: string }, enabled: boolean) {
  const utils = api.useUtils();
  const queryClient = useQueryClient();
  const live = { enabled, staleTime: 0, refetchOnWindowFocus: true };
  const listed = api.programs.roomRequests.useQuery(key, { ...live, refetchInterval: REQUESTS_POLL_MS });
  const conversation = api.programs.roomConversation.useInfiniteQuery(
    { ...key, limit: PAGE_SIZE },
    { ...live, refetchInterval: CONVERSATION_POLL_MS, getNextPageParam: (last) => last.nextCursor },
  );
  const pages = conversation.data?.pages;
  // A map keeps the first position of an id, and its last value.
  const entries = useMemo(
    () => [...new Map(pages?.flatMap((page) => page.entries).map((entry) => [entry.id, entry])).values()],
    [pages],
  );
  const requests = listed.data ?? NONE;

  const refresh = useCallback(
    () =>
      Promise.all([
        utils.programs.roomRequests.invalidate(key),
        utils.programs.roomConversation.invalidate(key),
        utils.programs.roomResults.invalidate(key),
        utils.programs.roomRunSnapshot.invalidate(),
        queryClient.invalidateQueries({ queryKey: [['home', 'decisionStack']] }),
      ]),
    [utils, queryClient, key],
  );

  return {
    requests,
    entries,
    conversation,
    refresh,
    /** The first list of requests has come. */
    isLoaded: listed.data !== undefined,
    /** What an earlier visit left behind has been read again. */
    isCurrent: listed.data !== undefined && listed.isFetchedAfterMount,
    ready: enabled && listed.isSuccess,
    error: listed.error?.message ?? conversation.error?.message,
    controlled: roomRunControlRequest(requests),
    stopped: requests.find(isStoppedRequest),
    /** Shows it before the next poll. */
    rememberAcceptedRequest: (request: ProgramRoomRequest) =>
      utils.programs.roomRequests.setData(key, (known = []) =>
        known.some(({ id }) => id === request.id) ? known : [...known, request],
      ),
  };
}

export type RoomConversation = ReturnType<typeof useRoomConversation>;
