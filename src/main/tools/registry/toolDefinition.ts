import type { z } from 'zod';
import type { CachedTool } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import type { InputGates } from '#main/contracts/inputGates.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type {
  FieldSourcePolicy,
  RiskLevel,
  SideEffectType,
  ToolContract,
  ToolFailureMode,
  ToolRepairStrategy,
} from '#shared/schemas/toolContract.ts';
import type { ToolClass } from '#shared/tools/index.ts';
import type { PermissionCategory } from '../permissions/permissionCategories.ts';

export type SideEffectClass = ToolClass;

export type ToolReliability = 'idempotent_read' | 'idempotent_write' | 'non_idempotent';

export type AuthoringMode = 'semantic_ir' | 'legacy';

/** The arguments as the model sent them. Every tool checks its own. */
export type ToolInput = Record<string, unknown>;

export interface ToolExecutionContext {
  workspaceId: string;
  task: AgentTask;
  /** Sends one event to the turn's channel at once. */
  emit: (event: AgentEvent) => void;
  /** The turn's events. A tool appends what it emits, so that the stored trace holds it. */
  trace: AgentEvent[];
  signal?: AbortSignal | undefined;
  inputGate: InputGates;
  /** Built-in tools that the turn may take up. */
  onCall: readonly { name: string; description: string }[];
  /**
   * Has further tools at hand for the rest of the turn, built-in ones by name and those of connections. Answers which
   * of them are there now; what the work may not use stays out.
   */
  takeUp: (
    names: readonly string[],
    connectionTools: readonly CachedTool[],
  ) => { name: string; description: string }[];
  authoringSessionId?: string | undefined;
  /** The name that the call used: for connection tools and custom tools their own. */
  toolCallName: string;
  /** The owner has just approved this very call, or a rule of the turn stands for that. */
  approved?: boolean | undefined;
  /** The test of one step: no question would be seen, and a failed call is not made again. */
  isStepTest?: true;
  /** Says that the call is not made because the owner declined it. Not in the result, which a service may write. */
  noteDeclined?: () => void;
  /** Whether the call acts by now. One that is said to do so only later has done nothing if it is stopped before. */
  noteActs?: (acts: boolean) => void;
  /** Whether a web address was given to the agent or found by it, and is not of its own making. */
  isGivenAddress?: (url: string) => boolean;
  /** All that the agent has read so far, the newest first. */
  textsRead?: () => string[];
  /** Masks the turn's secrets. The result is masked anyway; this is for what a tool stores or cuts short. */
  redact?: (text: string) => string;
  /** From a document's name to its id, for the documents created in this turn. */
  createdArtifacts: Map<string, string>;
  /** How often an output was verified in this turn, by the key of the attempt. */
  verifierAttempts: Map<string, number>;
}

/** Who may be offered a tool, and when. */
interface ToolAvailability {
  /** Only while a document is being edited. */
  requiresArtifactEditing?: boolean;
  /** With `requiresArtifactEditing`: only for documents of this type. */
  artifactType?: string;
  excludedArtifactTypes?: readonly string[];
  /** Only while a context file is being edited. */
  requiresContextEditing?: boolean;
  allowedAgentPrefixes?: readonly string[];
  deniedAgentPrefixes?: readonly string[];
  /** Only inside an authoring session of one of these modes. */
  restrictedToAuthoringModes?: readonly AuthoringMode[];
  excludedInAuthoringModes?: readonly AuthoringMode[];
}

export interface RehearsedAnswer {
  output: unknown;
  acts: boolean;
}

/** What planners, step tests and repairs know of a tool. */
interface ToolPlanning {
  failureModes?: readonly ToolFailureMode[];
  repairStrategies?: readonly ToolRepairStrategy[];
  rollbackCapable?: boolean;
  rollbackToolName?: string;
  /** Only for tools that change nothing. */
  cacheableTtlSeconds?: number;
  /** What a rehearsal answers in place of a call with consequences. */
  mockResponse?: unknown;
  /**
   * The same where it depends on the call and on the run: what the tool would answer there, without doing it. `acts` is
   * false for a call that would come to nothing.
   */
  rehearse?(input: ToolInput, context: ToolExecutionContext): RehearsedAnswer;
  complianceLevel?: ToolContract['complianceLevel'];
  /** The run's own bookkeeping rather than a step that a plan declares. */
  bookkeeping?: boolean;
  /** Inputs that only the owner may supply. */
  userOnlyInputs?: readonly string[];
  requiredInputSources?: Readonly<Record<string, FieldSourcePolicy>>;
  outputSchema?: z.ZodType | Record<string, unknown>;
  outputClass?: ToolContract['outputClass'];
  schemaConfidence?: ToolContract['schemaConfidence'];
  executionMode?: ToolContract['executionMode'];
  /** The first field keys staged records. */
  recordIdentity?: readonly string[];
  /** The records come from outside and must be staged before documents are written from them. */
  producesExternalRecords?: boolean;
}

/** One built-in tool. What is left out takes the most cautious reading. */
export interface ToolDefinition extends ToolAvailability, ToolPlanning {
  /** Two leading underscores mark an entry that no model ever sees. */
  name: string;
  description: string;
  /** The JSON Schema of the arguments. */
  inputSchema: Record<string, unknown>;
  /** Says what is wrong with the arguments before anybody is asked about the call. */
  faultOf?(input: ToolInput): string | undefined;
  /** The same where it depends on the workspace and on who calls: the answer to a call that would come to nothing. */
  refusalOf?(input: ToolInput, context: ToolExecutionContext): unknown;
  /** An object with an `error` text is a failure that the model can answer; throwing fails the call. */
  execute(input: ToolInput, context: ToolExecutionContext): Promise<unknown>;
  /**
   * For a call that is a proposal, which the owner accepts or refuses in a chat: its arguments, complete and in the
   * form that the card shows. The call then runs with those. In a run the playbook's own approvals decide.
   */
  asProposal?(input: ToolInput, task: AgentTask): ToolInput | undefined;
  /** It shows the owner what it will do and acts only on their yes, so the bare call is not put to them first. */
  asksOwnerItself?: true;
  /**
   * For a tool that hands the matter to the owner or reports the end of the work: once its call has succeeded, the
   * model is not asked again only to stop. `words` is what it has written beside the call. Answers what the owner
   * reads, which may be nothing where a card says it all; undefined when the model still has something to do.
   */
  endsTurn?(words: string, call: { input: ToolInput; output: unknown }): string | undefined;

  sideEffects?: SideEffectType;
  /** Wins over what `sideEffects` say. */
  sideEffectClass?: SideEffectClass;
  riskLevel?: RiskLevel;
  /** Whether a call may be repeated after a crash without asking the owner. */
  reliability?: ToolReliability;
  permissionCategory?: PermissionCategory;
  parallelSafe?: boolean;

  /** The model sees up to 80,000 characters of the result instead of 16,000. */
  preserveFullResult?: boolean;
  /** Characters of the input or the output that a chat's trace keeps. */
  maxTracePayloadChars?: number;
  /** What the model is told when it must stop repeating this tool. */
  bailGuidance?: string;
  curationTier?: string;
  domain?: string;
}
