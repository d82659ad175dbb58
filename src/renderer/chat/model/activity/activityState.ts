import type { LoadedContextItem, ToolArgCoercion } from '#shared/schemas/agentEvent.ts';
import type { BrowserRun } from './browserRuns.ts';

export type ToolCallStatus = 'requested' | 'running' | 'done' | 'error';

export interface ToolCallEntry {
  id?: string;
  tool: string;
  input?: unknown;
  result?: unknown;
  status: ToolCallStatus;
  errorMessage?: string;
  /** It was not made because the owner said no. Its status is "error". */
  declined?: true;
  /** The name of what the call returned, shown beside the tool. */
  entityName?: string;
  coercions?: ToolArgCoercion[];
}

export type PlanStepStatus = 'pending' | 'active' | 'done' | 'skip';

export interface PlanStep {
  name: string;
  status: PlanStepStatus;
  toolCalls: ToolCallEntry[];
}

export interface ActivityPhase {
  name: string;
  status: string;
  summary: string;
}

export interface RunStep {
  runId: string;
  playbookId: string;
  playbookName: string;
  status: 'running' | 'done';
}

/** What happened, in the order in which it is told. */
export type NarrationNode =
  | { kind: 'prose'; content: string }
  | { kind: 'user_steer'; content: string }
  | { kind: 'reasoning'; blockIndex: number }
  | { kind: 'browser'; run: number }
  | { kind: 'action'; tool: string; id?: string };

interface ReasoningBlock {
  content: string;
  complete: boolean;
}

/** What is known of one step of a run; a chat turn has only one. */
interface StepActivity {
  toolCalls: ToolCallEntry[];
  plan: PlanStep[] | null;
  contextItems: LoadedContextItem[];
  phases: ActivityPhase[];
  statusMessages: string[];
  panels: { panelType: string; props: Record<string, unknown> }[];
  narration: NarrationNode[];
  reasoningBlocks: Record<number, ReasoningBlock>;
  browser: { runs: BrowserRun[] };
}

interface CurrentStep {
  stepId: string;
  stepName: string;
  stepIndex: number;
}

/** A finished step. Ones that were stored long ago may lack the last three members. */
export type StepSnapshot = CurrentStep &
  Omit<StepActivity, 'narration' | 'reasoningBlocks' | 'browser'> &
  Partial<StepActivity>;

/** What a turn, a run or a stored reply did, as the window draws it. */
export interface ActivityState extends StepActivity {
  /** Outside the plan while no step of it is active. */
  activePlanIndex: number;
  /** Runs that the turn started. */
  runSteps: RunStep[];
  currentStep: CurrentStep | null;
  completedStepSnapshots: StepSnapshot[];
  /** In US dollars, as last reported. */
  cost: number;
}

const emptyStep: StepActivity = {
  toolCalls: [],
  plan: null,
  contextItems: [],
  phases: [],
  statusMessages: [],
  panels: [],
  narration: [],
  reasoningBlocks: {},
  browser: { runs: [] },
};

export const initialTraceState: ActivityState = {
  ...emptyStep,
  activePlanIndex: -1,
  runSteps: [],
  currentStep: null,
  completedStepSnapshots: [],
  cost: 0,
};

/** Sets the finished step's activity aside, if there is one, and starts with nothing. */
export function beginStep(state: ActivityState, currentStep: CurrentStep | null): ActivityState {
  return {
    ...state,
    ...emptyStep,
    activePlanIndex: -1,
    currentStep,
    completedStepSnapshots: state.currentStep
      ? [...state.completedStepSnapshots, { ...state.currentStep, ...activityOf(state) }]
      : state.completedStepSnapshots,
  };
}

function activityOf(state: ActivityState): StepActivity {
  const { toolCalls, plan, contextItems, phases, statusMessages, panels } = state;
  const { narration, reasoningBlocks, browser } = state;
  return {
    toolCalls,
    plan,
    contextItems,
    phases,
    statusMessages,
    panels,
    narration,
    reasoningBlocks,
    browser,
  };
}

/** A finished step drawn like a turn of its own. */
export const snapshotToTraceState = (snapshot: StepSnapshot): ActivityState => ({
  ...initialTraceState,
  ...snapshot,
});
