import { generateId } from '#shared/ids.ts';
import type { PausableTimeout } from './PausableTimeout.ts';

/** What the engine holds of live runs. All of it is lost at quit; what must outlive that stands in the run's row. */
export interface EngineRegisters {
  /** Written into the leases of the runs that this process executes. */
  readonly processId: string;
  /** By run id; what ends the run's loop. */
  readonly activeRuns: Map<string, AbortController>;
  /** By run id; settles once the loop has written its last. */
  readonly liveRunLoops: Map<string, Promise<void>>;
  /** Active runs that wait for the owner and hold neither a place nor their room meanwhile. */
  readonly parkedRuns: Set<string>;
  /** By run id: parked runs whose question is over, and what lets them go on once they have a place. */
  readonly returningRuns: Map<string, () => void>;
  /** By step id; takes the owner's decision. */
  readonly approvalGates: Map<string, (approved: boolean) => void>;
  readonly autoApproveRuns: Set<string>;
  readonly autoApproveToolsForRun: Set<string>;
  // By run id.
  readonly stepTimeouts: Map<string, PausableTimeout>;
  readonly runTimeouts: Map<string, PausableTimeout>;
  readonly transientRetryTimers: Map<string, NodeJS.Timeout>;
  /** The last place given in the queue, in milliseconds: no two runs get the same. */
  lastQueuedAt: number;
  shuttingDown: boolean;
}

export const createRegisters = (processId: string = generateId()): EngineRegisters => ({
  processId,
  activeRuns: new Map(),
  liveRunLoops: new Map(),
  parkedRuns: new Set(),
  returningRuns: new Map(),
  approvalGates: new Map(),
  autoApproveRuns: new Set(),
  autoApproveToolsForRun: new Set(),
  stepTimeouts: new Map(),
  runTimeouts: new Map(),
  transientRetryTimers: new Map(),
  lastQueuedAt: 0,
  shuttingDown: false,
});
