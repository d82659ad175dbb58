import type { RoomScope } from '#main/contracts/agents.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { PlaybookCopy, RunPreparationRequest } from './preparation/request.ts';
import type { RunRow } from './runs.ts';

type RunOfWorkspace = Pick<RunRow, 'id' | 'workspaceId'>;

/**
 * Whoever has runs work for it: a room, a program, a test. The engine knows them by this alone. A host answers for its
 * own runs and leaves all others.
 */
export interface RunHost {
  /** Joins the transaction that stores the run. What it throws keeps the run from being made. */
  admit?(
    run: RunOfWorkspace & { playbookId: string },
    request: RunPreparationRequest,
    playbook: PlaybookCopy,
  ): void;
  /** Its runs wait here for each other. */
  queue?: HostQueue;
  /** What the run's agent gets of its host. Fails when the run may no longer work as it was accepted. */
  brief?(run: RunRow): HostedRun | undefined;
  /** How far the run has come by what it has on record, where that counts in place of its answer. */
  settlement?(run: RunOfWorkspace): Settlement | null;
  /** The run has another status now. */
  changed?(run: RunOfWorkspace): void;
  /** The owner goes on with a run that has stopped. What it throws keeps the run as it is. */
  takeUp?(run: RunRow): void;
  /** The owner stops the run, which may be working still. */
  stopping?(run: RunRow): void;
  /** The run has stopped without an end, or has failed. */
  stopped?(run: RunOfWorkspace): void;
  /** The run has come to its end, and nobody has heard of it. `readEvents` gives what it did, without secrets. */
  ending?(run: RunRow, readEvents: () => AgentEvent[]): void;
  /** The run has ended. */
  ended?(run: RunOfWorkspace, end: RunEnd): void;
  /** Everybody has heard of the end: what has waited for it goes on. */
  goOn?(run: RunOfWorkspace): Promise<unknown>;
  /** Whether its history leads to the run, so that it must not be deleted. */
  keeps?(runId: string): boolean;
}

export interface Settlement {
  complete: boolean;
  partial: boolean;
}

export interface RunEnd {
  status: 'completed' | 'failed';
  error: string | null;
  completedAt: string;
}

export interface HostedRun {
  scope: RoomScope;
  /** The conversation that the run has come from, as the model reads it. */
  history(): unknown[];
  /** What the run is told beside its objective. */
  briefing(): string;
  /** Whether the run has still to publish what it was asked for. */
  owesResult(): boolean;
  /** The answer under which the run is stored. */
  reply(content: string, trace: readonly AgentEvent[]): string;
}

/** Rooms that work on one run at a time. */
export interface HostQueue {
  /** The room of the run's durable request. Fails when the run names another. */
  roomForQueuedRun(runId: string): string | null;
  roomQueueEnabled(roomId: string): boolean;
  roomIsAvailable(runId: string): boolean;
  /** Of the workspace's queued runs those that wait for their room; of the others ask `roomIsAvailable`. */
  runsHeldByRooms(workspaceId: string): ReadonlySet<string>;
  /** Takes the run's room; true as well when the run needs none. */
  claimRoomExecution(runId: string): boolean;
  releaseRoomExecution(runId: string): void;
  /** The room has gone on with waiting runs often enough while others wait for their start. */
  continuationShouldYield(runId: string): boolean;
  /** Frees the rooms whose run is not running; answers how many. */
  recoverRoomExecutionClaims(workspaceId: string): number;
}

const NO_QUEUE: HostQueue = {
  roomForQueuedRun: () => null,
  roomQueueEnabled: () => false,
  roomIsAvailable: () => true,
  runsHeldByRooms: () => new Set(),
  claimRoomExecution: () => true,
  releaseRoomExecution() {},
  continuationShouldYield: () => false,
  recoverRoomExecutionClaims: () => 0,
};

/** The newest first: it answers before the others. */
let hosts: readonly RunHost[] = [];

/** What it returns takes the host away again. */
export function registerRunHost(host: RunHost): () => void {
  hosts = [host, ...hosts.filter((other) => other !== host)];
  return () => void (hosts = hosts.filter((other) => other !== host));
}

const firstAnswer = <Answer>(ask: (host: RunHost) => Answer | null | undefined): Answer | undefined => {
  for (const host of hosts) {
    const answer = ask(host);
    if (answer != null) return answer;
  }
  return undefined;
};

/** It speaks for all hosts as one. */
export const runHosts = {
  get queue(): HostQueue {
    return firstAnswer(({ queue }) => queue) ?? NO_QUEUE;
  },
  brief: (run) => firstAnswer((host) => host.brief?.(run)),
  settlement: (run) => firstAnswer((host) => host.settlement?.(run)) ?? null,
  keeps: (runId) => hosts.some((host) => host.keeps?.(runId)),
  admit: (...run) => hosts.forEach((host) => host.admit?.(...run)),
  changed: (run) => hosts.forEach((host) => host.changed?.(run)),
  takeUp: (run) => hosts.forEach((host) => host.takeUp?.(run)),
  stopping: (run) => hosts.forEach((host) => host.stopping?.(run)),
  stopped: (run) => hosts.forEach((host) => host.stopped?.(run)),
  ending: (run, readEvents) => hosts.forEach((host) => host.ending?.(run, readEvents)),
  ended: (run, end) => hosts.forEach((host) => host.ended?.(run, end)),
  goOn: (run) => Promise.all(hosts.flatMap((host) => host.goOn?.(run) ?? [])),
} satisfies Required<RunHost>;
