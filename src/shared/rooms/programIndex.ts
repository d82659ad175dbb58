import type { Hold } from '../heldWork.ts';
import type { RunStatus } from '../schemas/runStatus.ts';
import type { ProgramWorkSessionStatus } from './reviews/session.ts';

/** The runs of a program's workflows that started close together. */
interface Scan {
  status: RunStatus;
  startTime: string;
  /** Null while it runs. */
  endTime: string | null;
  running: boolean;
}

export interface HubStatus {
  lastRun: (Scan & { id: string; newCount: number; phase: 'searching' | 'scoring' | null }) | null;
  nextSchedule: {
    enabled: boolean;
    nextRunEstimate: string | null;
    schedule: string | null;
    playbookName: string;
  } | null;
}

export interface RecentScan extends Scan {
  /** Its earliest run. */
  runId: string;
  newCount: number;
}

/** What the list of rooms says about one of them. */
export interface ProgramIndexEntry {
  id: string;
  /** Whether its work is scans that fill a pipeline, reviews of a source, or cards. */
  kind: 'pipeline' | 'work' | 'room';
  state: 'running' | 'watching' | 'idle' | 'setup';
  lastRun: Scan | null;
  nextSchedule: { enabled: boolean; nextRunEstimate: string | null } | null;
  /** It looks through its source by itself. Without that, `nextSchedule` is that of a job. */
  checksSource: boolean;
  lastReview: { at: string; sourceLabel: string; status: ProgramWorkSessionStatus; reviewed: number } | null;
  counts: { key: string; label: string; value: number }[];
  /** What its checks or jobs wait for: the longest held first. */
  held: Pick<Hold, 'reason' | 'since'> | null;
  /** The questions that wait in the room's chat. */
  needsInput: number;
  attention: { kind: 'gates' | 'cards' | 'results'; count: number; label: string } | null;
}
