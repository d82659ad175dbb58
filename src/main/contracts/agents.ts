import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { ChatStreamReplay, WaitingChat } from '#shared/schemas/chatStream.ts';

/** A step of a compiled playbook as a turn sees it. */
export interface CompiledTurnStep {
  id: string;
  title: string;
  toolName?: string;
  staticInputs?: Record<string, unknown>;
  allowedTools?: string[];
  outputKey?: string;
  riskLevel?: string;
  approvalRequired?: boolean;
  humanApproval?: { title: string; instructions: string; operationId?: string };
}

/** The room that a run works for. */
export interface RoomScope {
  roomId: string;
  programId: string;
  requestId?: string;
  sessionId?: string;
  [field: string]: unknown;
}

export interface ModelPolicySnapshot {
  override?: string | null;
  agentPreferredModel?: string | null;
  workspaceDefaultModel?: string | null;
}

/** One turn of an agent: a chat message or a step of a workflow. */
export interface AgentTask {
  type: 'chat' | 'playbook-step';
  /** Every other id must belong to it. */
  workspaceId: string;
  agentId: string;

  sessionId?: string;
  runId?: string;
  parentRunId?: string;
  /** Shared by rehearsal runs that stage records together. */
  parentScopeId?: string;
  playbookId?: string;
  stepId?: string;
  currentStepIndex?: number;
  compiledSteps?: CompiledTurnStep[];
  /** The plan that they belong to. */
  planIdentity?: { planId: string | undefined; planVersion: number | undefined };
  compiledPlanProgress?: unknown;
  workflowCompletedStepIds?: string[];
  stepGoalStatuses?: unknown;
  workflowOperationId?: string;
  authoringSessionId?: string;

  /** "chat" turns are answered without tools. */
  mode?: 'chat' | 'action';
  /** Rehearsal turns get mock results for tools that write. */
  runMode?: 'normal' | 'rehearsal';
  userMessage?: string;
  /** The id that a chat has stored the message under. */
  userMessageId?: string;
  /** Earlier messages, rebuilt for the model. */
  conversationHistory?: unknown[];
  continuationResume?: boolean;
  /**
   * Made before the model is asked. Each repeats an earlier call that only lacked the owner's yes, named by its id or by
   * that of the question which asked for it.
   */
  callsToBegin?: { id: string; name: string; input: Record<string, unknown>; repeats: string }[];
  /** Used for tool relevance instead of the message. */
  retrievalQuery?: string;

  modelOverride?: string;
  modelPolicySnapshot?: ModelPolicySnapshot;
  private?: boolean;

  enabledSkills?: string[];
  agentPermissions?: string[];
  agentToolWhitelist?: string[];
  agentToolDenylist?: string[];
  deniedSideEffects?: string[];
  /** Only tools that change nothing, beside those that plan, ask and report. */
  readOnly?: boolean;
  allowedToolNames?: string[];
  /** Tools that the work is known to need: those of connections are offered however they rank. */
  requiredToolNames?: string[];
  /**
   * What a job used when it last looked and found nothing new, by its bare names: whichever account has it. Most looks
   * are like that one, and need no other tool in their question.
   */
  toolsOfLastLook?: string[];
  autoApproveTools?: boolean;
  autoApprovedToolNames?: string[];

  researchMode?: boolean;
  emitCoverage?: boolean;
  expectedSources?: unknown[];
  sourceRole?: string;
  scanId?: string;
  requiredReview?: unknown;

  pageContext?: { page?: string; entityType?: string; entityId?: string; editorPhase?: string };
  contextRefs?: { type: string; id: string }[];
  excludeContextIds?: string[];
  /** Web addresses that a helper may open, because its agent was given or has found them. */
  givenAddresses?: string[];

  /** The answer and its evidence are kept in memory only. */
  incognito?: boolean;
  isSubAgent?: boolean;
  /** Nobody is there to answer. */
  unattended?: boolean;
  /** No person has started the work by hand. Where it is attended all the same, its questions wait on Home. */
  startedByItself?: boolean;
  /** Secret value to the marker that stands for it in everything emitted or stored. */
  secretsAccessed?: Map<string, string>;

  roomScope?: RoomScope;
  roomRequestKind?: string;
  roomBackground?: boolean;
  runInputs?: Record<string, unknown>;
  executionAttempt?: { stepId?: string; [field: string]: unknown };

  emailScope?: Record<
    'pilotId' | 'conversationId' | 'taskId' | 'workspaceId' | 'agentId' | 'connectionId' | 'principalId',
    string
  >;
  channelContext?: { profileVersion: string; knowledge: string; systemPrompt: string };
  proposalStage?: { role: string; profileVersion: string; systemPrompt: string };

  stagingTarget?: { collection: string; [field: string]: unknown };
  usageRunFromContext?: boolean;
  maxToolIterations?: number;
  /** Of this turn. */
  maxCostUsd?: number;
  /** Of the whole run: what its attempts, checks and helpers have cost counts together. */
  runBudget?: { limitUsd: number; spentUsd(): number };
  /** Audits a step's answer like a final answer. */
  auditAsTerminal?: boolean;
  turnId?: string;
}

export interface StepResult {
  content: string;
  tokenUsage: { input: number; output: number };
  costUsd: number;
  promptFingerprint?: string;
  capped?: true;
}

/** `sequence` numbers what goes out on all channels together; a replay names the last number that it holds. */
export type AgentEventListener = (event: AgentEvent, sequence: number) => void;

/** Runs agents' turns and reports them as events on `chat:<session id>` and `run:<run id>`. */
export interface AgentRuntime {
  on(channel: string, listener: AgentEventListener): void;
  off(channel: string, listener: AgentEventListener): void;
  emit(channel: string, event: AgentEvent): void;
  /** Starts a chat turn, or queues the message into the one that runs. Answers the message's id at once. Refuses a message that must not reach a model. */
  sendMessage(task: AgentTask): Promise<string>;
  executeStep(task: AgentTask, signal?: AbortSignal): Promise<StepResult>;
  /** Delivers the owner's answer to a panel; false when nothing waited for it. */
  provideInput(inputId: string, answer: string, sessionId?: string): boolean;
  initSteerQueue(runId: string): void;
  steerRun(runId: string, text: string): void;
  /** What was said to work that is under way, and its agent has not read yet. */
  unreadMessages(work: { runId?: string | undefined; sessionId?: string | undefined }): string[];
  isChatSessionActive(sessionId: string): boolean;
  hasLiveChats(): boolean;
  waitingChats(): WaitingChat[];
  /** Calls the listener whenever those may have changed. Answers what ends that. */
  watchWaitingChats(listener: () => void): () => void;
  /** Null when no turn is running. */
  liveChat(sessionId: string): ChatStreamReplay | null;
  /** Ends the session's running turn; resolves once it has saved what there was. False when none is running. */
  abortChat(sessionId: string): Promise<boolean>;
  /** Ends all turns in the same way. No new one starts. */
  shutdown(): Promise<void>;
}
