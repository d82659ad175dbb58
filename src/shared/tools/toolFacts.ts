import type { ProgramRoomRequestKind } from '../rooms/roomRequest.ts';

/** What kind of work a turn does: each has a desk of its own, with the tools that it can use. */
export type Desk =
  /** The owner and an agent. */
  | 'chat'
  /** A chat or run that is to cover a field. */
  | 'research'
  /** A run that follows instructions without a compiled plan. It has what a chat has, and this. */
  | 'errand'
  /** An errand that found nothing new the last time. It begins with this and what it used then; the rest is on call. */
  | 'look'
  /** A run that follows a compiled plan, whose own tools it has besides. */
  | 'run'
  | 'planner'
  | 'agent_builder'
  /** In rooms, the kind of the request. */
  | ProgramRoomRequestKind;

/** Every kind of request that a room knows. */
export const EVERY_ROOM = [
  'conversation',
  'setup',
  'source_review',
  'finite_preparation',
  'workflow',
] as const satisfies readonly ProgramRoomRequestKind[];

/** How far a call reaches: `event` tools only steer the turn and change nothing outside it. */
export type ToolClass = 'read' | 'write' | 'event';

/** How a tool is spoken of: its label in lists, and what it does while it works and once it is done. */
export interface ToolWords {
  label: string;
  running: string;
  done: string;
  /** The argument that says what it is about; "query" arguments are quoted after "for". */
  about?: string;
  /** Stands for it where the call does not say, after a verb that cannot stand alone. */
  unnamed?: string;
  /** What several calls in a row are counted in. */
  many?: string;
}

/** The tool in the owner's settings. One without this is not his to switch off or to give to an agent. */
export interface ToolSetting {
  category: 'workspace' | 'documents' | 'web' | 'data' | 'planning' | 'connections';
  name: string;
  does: string;
  /** Exists only while its context is active, and cannot be switched off. */
  contextual?: true;
}

/** What every part of Tavrin needs to know of a built-in tool. What it takes and does stands where it is defined. */
export interface ToolFacts {
  class: ToolClass;
  /** Work that has it at hand from the first question on. */
  atHand?: readonly Desk[];
  /** Work that may take it up when it needs it. No other work may call it. */
  onCall?: readonly Desk[];

  words?: ToolWords;
  /** Bookkeeping of the agent, which the plan, the sources or a card show already. */
  isQuiet?: true;
  /** It keeps a room's cards and tabs in order. Where it failed and the agent found another way, nothing is missing. */
  keepsCards?: true;
  setting?: ToolSetting;
  /** The owner may give it to an agent of his that has a list of tools. */
  isGivenToAgents?: true;
  /** Only the room of the program that owns it has it. */
  isOfProgram?: true;
  /** The part of a room's work that cannot go on without it. */
  roomPart?: 'setup' | 'source_review' | 'card' | 'bids';
  /** Only a run that the owner's message about a card, or a card's button, has started can use it. */
  startedFrom?: 'card' | 'card_button';
  /** Names that models and planners write for it. */
  synonyms?: readonly string[];

  /** Its answer is the owner's own. With every other tool he only allows the call. */
  asksOwner?: true;
  /** Every agent has it, whichever tools its owner chose. */
  isCore?: true;
  /**
   * Whose words its answer may hold. Left out: a stranger's for tools that read, Tavrin's own for all others.
   * `stored_texts`: as those things of the workspace are marked that it is about.
   */
  answerHolds?: 'outside_text' | 'stored_texts' | 'own_text';
  /**
   * It sets up what runs later, enters prompts by itself or widens what agents may do. `a_change`: of work that the
   * owner may have given standing approvals, so he sees each one.
   */
  setsUp?: 'something_new' | 'a_change';
  /** Planning, reporting and asking need no permission. */
  needsNoPermission?: true;
  /** Allowed beside every `read` tool while a task may change nothing. */
  isForReadOnlyWork?: true;
  /** A room's standing job has it: such a job only reads, and stages what it finds. */
  isForJobs?: true;

  /** What plans use it for. */
  inPlans?: readonly PlanRole[];
  /** What its answer is, to whoever tests a step with it. */
  answersWith?: 'hits' | 'code_result' | 'decision' | 'data';
  /** Its part in work that a room learns a workflow from. */
  inLearnedWork?: 'internal' | 'result' | 'rank' | 'search' | 'fetch';
}

export type PlanRole =
  /** Searches what the workspace already holds. */
  | 'internal_search'
  /** Gives raw output a shape. */
  | 'extractor'
  /** Reads staged records. */
  | 'staging_consumer'
  | 'merge';
