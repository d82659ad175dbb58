import type { AgentEvent } from './agentEvent.ts';
import type { ExplainedStep } from './explainProgress.ts';
import type { PendingInput } from './pendingInput.ts';
import type { PhysicalStep } from './physicalStep.ts';
import type { RunStatus } from './runStatus.ts';

/** Where a run stands, without its logs and its plan. */
export interface RunState {
  id: string;
  workspaceId: string;
  /** Empty for a run without a playbook. */
  playbookId: string;
  playbookName: string;
  taskTitle: string | null;
  agentId: string;
  status: RunStatus;
  /** In US dollars. */
  cost: number;
  error: string | null;
  startTime: string;
  endTime: string | null;
  outputs?: unknown;
  pendingInput: PendingInput | null;
  /** The owner has answered what the run waits for, and it goes on once a place is free. */
  isAnswered: boolean;
  /** It has left something undone that needs the owner's yes. */
  hasHeldBack?: boolean;
  /** The document that it made in its room. */
  artifactId?: string | null;
  steps: {
    id: string;
    /** Of a plan whose steps are carried out one by one. */
    planStepId?: string | null;
    name: string;
    status: ExplainedStep['status'];
    result?: string;
  }[];
}

export type EventLog = { type?: unknown }[];

export interface StoredRun {
  run: RunState;
  eventLogJson: EventLog | null;
  /** By the step's id. */
  stepLogs: Record<string, EventLog | null>;
  /** Of the plan that the run was prepared with. */
  planSteps: Partial<PhysicalStep>[] | null;
}

/** What a watcher of a run is told. `stored` takes the place of everything before it. */
export type RunUpdate =
  | { type: 'stored'; stored: StoredRun }
  | { type: 'state'; run: RunState }
  | { type: 'agent_event'; event: AgentEvent }
  | { type: 'gone' };
