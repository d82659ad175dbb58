import { inArray } from 'drizzle-orm';
import { feedItems, getDb, type QueryBuilder, roomCardActionSets, readInstalledMap } from '#main/db/index.ts';
import type { NewHold } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getSolutionPack } from '#shared/packs/catalog.ts';
import type { RoomMoment, RoomResult } from '#shared/rooms/index.ts';
import { localProgramDefinition } from './programs.ts';

const log = createLogger('programs');

type Stop = () => void;

export interface ProgramCycleSummary {
  ran: boolean;
  note: string | null;
  /** What kept it from doing all of its work, where that ends by itself or by the owner. */
  heldBy?: NewHold | undefined;
  /** It did its share, and the next one goes on. */
  hasMore?: boolean | undefined;
  counts: Record<string, number>;
}

export interface ProgramWorkView {
  senderCards?: unknown;
  statusLines: string[];
  firstRun: {
    phase: 'waiting' | 'running' | 'finished';
    message: string | null;
    canReviewMore: boolean;
    reviewMoreLabel: string;
    startedAt: string | null;
    startMessage: string | null;
    finishedAt: string | null;
  };
  /** What later rounds of its work have brought, as it was said then. */
  news?: readonly { at: string; text: string }[];
}

export interface ModuleCheck {
  at: string;
  /** How much of what is open it has gone through, and how much of that waits for the owner. */
  reviewed: number;
  needYou: number;
}

export interface SourceWriteRequest {
  workspaceId: string;
  cardId: string;
  action: 'send' | 'mark_read' | 'mark_unread';
  messageIds: string[];
}

export interface SourceWriteGuard {
  /** The write must not happen; the owner reads this sentence. */
  refuse?: string;
  /** Called once, when the write has ended. */
  settle?(outcome: 'done' | 'failed' | 'unconfirmed', detail?: { sentMessageId?: string }): void;
}

/** What a program searches for its owner, as the set-up of its room needs it. */
export interface ProgramSearch {
  /** As last seen: it asks nobody. */
  health(workspaceId: string): { searchable: boolean; blockedReason: string | null };
  /** `error` is the last one of the runs that could not start. */
  start(workspaceId: string, products: string): Promise<{ runIds: string[]; error: string | null }>;
}

/** The code that one program brings to its room. Rooms reach a program only through this. */
export interface ProgramModule {
  programId: string;
  /** The tools that it owns: no other room is offered them. */
  tools: readonly string[];
  /** Whether it serves the workspace's room. Absent: always. */
  isActive?(workspaceId: string): boolean;
  /** Starts its background work. */
  start(): Stop | void;
  /** `block` tells the room's agents how its work stands. */
  roomContext(workspaceId: string): {
    block: string;
    addTools: readonly string[];
    removeTools: readonly string[];
  };
  /** One round of the room's routine work, in place of an agent's run. */
  runCycle(request: {
    workspaceId: string;
    trigger: 'manual' | 'schedule' | 'open';
    reviewMore?: boolean;
  }): Promise<ProgramCycleSummary>;
  workView(workspaceId: string): ProgramWorkView;
  /** When it last went through its source, and what came of it. */
  lastCheck?(workspaceId: string): ModuleCheck | undefined;
  beforeSourceWrite?(write: SourceWriteRequest): SourceWriteGuard | undefined;
  /** Writes a reply from the owner's answers, where the module has asked the card's questions. */
  answeredReply?: {
    isFor(card: RoomResult): boolean;
    /** `change`: what becomes of the card. */
    write(request: {
      workspaceId: string;
      card: RoomResult;
      signal: AbortSignal;
    }): Promise<{ change: Partial<RoomResult>; costUsd: number }>;
  };
  /** The buttons that it puts on a card itself. */
  cardButtons?(workspaceId: string, cardId: string): readonly { label: string }[];
  /** What its own model calls cost since then; it counts against the room's budget. */
  spentCredits?(workspaceId: string, roomId: string, periodStart: string): number;
  /** What of its work the owner may speak of, for the agent that answers them. */
  describeWork?(workspaceId: string): string | undefined;
  /** The named counts of its hub. */
  hubCounts?(workspaceId: string): Record<string, number>;
  /** How much entered its pipeline from that time on, and before the other. */
  countNew?(workspaceId: string, from: string, before?: string): number;
  /** The moment that says which of its sources cannot be read. */
  sourcesBlockedMoment?(workspaceId: string): Omit<RoomMoment, 'persona' | 'text'> | null;
  search?: ProgramSearch;
  /** Removes what it keeps for the room, inside the caller's transaction, active or not. */
  forgetRoom?(db: QueryBuilder, room: { workspaceId: string; keepConfiguration: boolean }): void;
  /** Likewise for a connection that is removed. The cards that it names are deleted for it. */
  forgetConnection?(db: QueryBuilder, connection: { connectionId: string }): { cardIds: string[] };
}

/** Of a program whose routine work stays with its agents and playbooks. */
export type PipelineModule = Pick<
  ProgramModule,
  | 'programId'
  | 'spentCredits'
  | 'describeWork'
  | 'hubCounts'
  | 'countNew'
  | 'sourcesBlockedMoment'
  | 'search'
  | 'forgetRoom'
  | 'forgetConnection'
>;

const modules = new Map<string, ProgramModule | PipelineModule>();
const hasCycle = (module: ProgramModule | PipelineModule): module is ProgramModule => 'runCycle' in module;
let isStarted = false;

/** Returns what takes the module away again. */
export function registerProgramModule(module: ProgramModule | PipelineModule): Stop {
  modules.set(module.programId, module);
  return () => {
    if (modules.get(module.programId) === module) modules.delete(module.programId);
  };
}

export const registeredProgramModules = (): PipelineModule[] => [...modules.values()];

export const registeredProgramModule = (programId: string): PipelineModule | undefined =>
  modules.get(programId);

const NO_SEARCH: ProgramSearch = {
  health: () => ({ searchable: false, blockedReason: null }),
  start: () => Promise.reject(new Error('The search is not running. Restart Tavrin and try again.')),
};

export const programSearch = (): ProgramSearch =>
  registeredProgramModules().find(({ search }) => search)?.search ?? NO_SEARCH;

/** The module that does the routine work of the program's room in this workspace. */
export function programModule(workspaceId: string, programId: string): ProgramModule | undefined {
  const module = modules.get(programId);
  return module && hasCycle(module) && module.isActive?.(workspaceId) !== false ? module : undefined;
}

/** Names a cycle where an agent's review is named by its request. */
export const moduleCycleId = ({ programId }: ProgramModule): string => `cycle:${programId}`;

const SERVICES_WITH_RECEIPTS = new Set(['google-workspace', 'quickbooks']);

/** A room of the owner's own may do anything; a ready-made one has them where it works with mail or the books. */
export function roomHasReceipts(workspaceId: string, programId: string): boolean {
  const packIds = localProgramDefinition(workspaceId, programId)?.contributingPackIds ?? [];
  const services = packIds.flatMap((packId) => getSolutionPack(packId)?.recommendedConnections ?? []);
  return packIds.length === 0 || services.some((service) => SERVICES_WITH_RECEIPTS.has(service));
}

/** What the code package of a room's program says about a tool. */
export interface ProgramModuleTools {
  /** The package owns the tool and its room uses it. */
  adds(toolName: string): boolean;
  /** Neither taken away by the room's package nor owned by that of another program. */
  allows(toolName: string): boolean;
}

/** A module's tools are offered only in its own room, and only while its context adds them. */
export function programModuleTools(workspaceId: string, programId?: string): ProgramModuleTools {
  const active = programId ? programModule(workspaceId, programId) : undefined;
  const context = active?.roomContext(workspaceId);
  const owned = new Set(
    registeredProgramModules()
      .filter(hasCycle)
      .flatMap(({ tools }) => tools),
  );
  // Only a ready-made room asks for something that its workflows go by.
  const takesAnswers = () =>
    localProgramDefinition(workspaceId, programId ?? '')?.contributingPackIds.some(
      (packId) =>
        Boolean(getSolutionPack(packId)?.setupInputs?.length) &&
        Object.hasOwn(readInstalledMap(workspaceId), packId),
    ) ?? false;
  const adds = (tool: string) => Boolean(active?.tools.includes(tool) && context?.addTools.includes(tool));
  return {
    adds,
    allows: (tool) =>
      !context?.removeTools.includes(tool) &&
      (!owned.has(tool) || adds(tool)) &&
      (tool !== 'save_setup_answer' || takesAnswers()) &&
      (tool !== 'book_receipts' || roomHasReceipts(workspaceId, programId ?? '')),
  };
}

/** A second call starts nothing. */
export function startProgramModules(): Stop {
  if (isStarted) return () => {};
  isStarted = true;
  const stops = registeredProgramModules()
    .filter(hasCycle)
    .map((module) => {
      try {
        return module.start();
      } catch (err) {
        log.error({ err, programId: module.programId }, 'A program module failed to start');
        return undefined;
      }
    });
  return () => {
    for (const stop of stops.toReversed()) stop?.();
    isStarted = false;
  };
}

/** Within the transaction that removes the connection: what the programs copied from it goes, with its cards. */
export function forgetConnectionInRooms(connectionId: string): void {
  const db = getDb();
  const cardIds = registeredProgramModules().flatMap(
    (module) => module.forgetConnection?.(db, { connectionId }).cardIds ?? [],
  );
  // One statement takes only so many values.
  for (let start = 0; start < cardIds.length; start += 500) {
    const some = cardIds.slice(start, start + 500);
    db.delete(roomCardActionSets).where(inArray(roomCardActionSets.cardId, some)).run();
    db.delete(feedItems).where(inArray(feedItems.id, some)).run();
  }
}
