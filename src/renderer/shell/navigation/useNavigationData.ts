import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useWaitingChats } from '#renderer/shell/useWaitingChats.ts';
import { useWorkspaces } from '#renderer/shell/workspaces/useWorkspaces.ts';
import type { Colleague } from './CrewPickerPopover.tsx';
import type { DirectThread } from './directSection.ts';
import type { NavigationProgram } from './navigationGroups.ts';

interface NavigationData {
  workspaceName: string;
  programs: readonly NavigationProgram[];
  directThreads: readonly DirectThread[];
  /** The agents that the owner can write to. */
  colleagues: readonly Colleague[];
  /** How many approvals and questions wait for the owner on Home. */
  waitingCount: number;
  /** Whether the rooms and conversations are still to come. */
  isLoading: boolean;
}

/** How soon the rail tells that something waits for the owner. */
const REFRESH_MS = 30_000;
const NONE: never[] = [];
const UNKNOWN: Record<string, never> = {};

/** Everything the rail shows that comes from the workspace: the one place where those queries are joined. */
export function useNavigationData(): NavigationData {
  const { active } = useWorkspaces();
  const workspaceId = active?.id ?? '';
  const ofRooms = { enabled: workspaceId !== '' };
  const { isPending: isOpening } = api.projects.list.useQuery();
  const { data: programs = NONE, isLoading: isListing } = api.programs.list.useQuery(
    { workspaceId },
    ofRooms,
  );
  const { data: summary = UNKNOWN } = api.programs.indexSummary.useQuery(
    { workspaceId },
    { ...ofRooms, refetchInterval: REFRESH_MS },
  );

  const { data: directThreads = [], isLoading: isListingThreads } = api.programs.directThreads.useQuery(
    { workspaceId },
    { ...ofRooms, refetchInterval: REFRESH_MS },
  );
  const { data: waitingCount = 0 } = api.home.waitingCount.useQuery(
    { workspaceId },
    { ...ofRooms, refetchInterval: REFRESH_MS },
  );
  const { home, programs: roomQueries } = api.useUtils();
  // Chats tell at once when they wait, which is a reason to count anew.
  const chats = useWaitingChats()
    .map(({ sessionId }) => sessionId)
    .join();
  useEffect(() => {
    // Together, so that Home shows the card as soon as the rail counts it.
    for (const waiting of [home.waitingCount, home.decisionStack]) void waiting.invalidate();
  }, [home, chats]);
  // Whatever the owner does, anywhere, may be the answer to what waits. The flag goes with it.
  const isWaiting = waitingCount > 0;
  const queryClient = useQueryClient();
  useEffect(() => {
    if (!isWaiting) return;
    return queryClient.getMutationCache().subscribe((event) => {
      if (event.type !== 'updated' || event.action.type !== 'success') return;
      void home.waitingCount.invalidate();
      void roomQueries.indexSummary.invalidate();
    });
  }, [home, roomQueries, isWaiting, queryClient]);

  const { data: rooms = [] } = api.programs.crewDirectory.useQuery({ workspaceId }, ofRooms);
  const crew = rooms.flatMap((room) => room.crew).filter((member) => member.available);
  return {
    workspaceName: active?.name ?? 'Your workspace',
    programs: useMemo(
      () => programs.map((program) => ({ ...program, needsInput: summary[program.id]?.needsInput ?? 0 })),
      [programs, summary],
    ),
    directThreads,
    // Who works in several rooms is still one colleague.
    colleagues: [...new Map(crew.map((member) => [member.agentId, member])).values()],
    waitingCount,
    isLoading: isOpening || isListing || isListingThreads,
  };
}
