import type { DirectThread } from './navigation/directSection.ts';
import type { NavigationProgram } from './navigation/navigationGroups.ts';
import { laterApi, type Mutation, type Offered, type Query } from './procedures/laterApi.ts';
import type { ScanGroup } from './runs/scanGroupNotification.ts';

interface InWorkspace {
  workspaceId: string;
}

interface OfAgent extends InWorkspace {
  agentId: string;
}

interface OfRoom extends InWorkspace {
  programId: string;
}

// A type, because a router's groups must fit an index signature.
// eslint-disable-next-line typescript/consistent-type-definitions
type LaterProcedures = {
  programs: {
    list: Query<InWorkspace, Omit<NavigationProgram, 'needsInput'>[]>;
    indexSummary: Query<InWorkspace, Record<string, { needsInput: number }>>;
    directThreads: Query<InWorkspace, DirectThread[]>;
    markDirectThreadViewed: Mutation<OfAgent>;
    closeDirectThread: Mutation<OfAgent>;
    getCharter: Query<OfRoom, { pausedAt: string | null } | null>;
    setProgramPaused: Mutation<OfRoom & { paused: boolean }, { paused: boolean }>;
    machinery: Query<OfRoom, unknown>;
    roomBackground: Query<OfRoom, unknown>;
  };
  rfp: { scanGroup: Query<InWorkspace & { groupId: string }, ScanGroup> };
};

/** What the window's frame shows of later work. A group that is there moves to `api`. */
export const later = laterApi<LaterProcedures & { home: { decisionStack: Query<InWorkspace, unknown> } }>();

/** What needs a group that is not there is left out of the frame. */
export const offered: Readonly<Record<keyof LaterProcedures, boolean>> = {
  programs: false,
  rfp: false,
} satisfies Offered<LaterProcedures>;
