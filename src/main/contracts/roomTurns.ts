import type { ContextRef } from '#main/tools/index.ts';
import type { AgentTask, RoomScope } from './agents.ts';
import { service } from './service.ts';

/** What rooms add to an agent's turn. */

/** Chats that belong to the rooms of programs. */
export interface RoomChats {
  /** Null when the room of the workspace has no such request. */
  findRequest(workspaceId: string, roomId: string, requestId: string): { runId: string | null } | null;
  /** The chats that the workspace's rooms hold their conversations in. */
  roomSessionIds(workspaceId: string): ReadonlySet<string>;
  /** The title under which a direct conversation with an agent is listed. */
  directSessionHomeTitles(
    workspaceId: string,
  ): (session: { title: string; agentId: string | null }) => string;
}

export const roomChats = service<RoomChats>('the chats of rooms');

/** A face that an agent shows in the room of a program. */
export interface Persona {
  name: string;
  role: string;
}

export interface ProgramFaces {
  id: string;
  name: string;
  personas: readonly Persona[];
}

export interface RoomPrograms<Program extends ProgramFaces = ProgramFaces> {
  localProgramDefinition(workspaceId: string, programId: string): Program | undefined;
  /** The program whose room owns the chat. */
  programForRoomSession(workspaceId: string, sessionId: string): Program | undefined;
  programRoomIncludesAgent(workspaceId: string, programId: string, agentId: string): boolean;
  /** The face that the agent plays. */
  personaForAgent(
    agent: { id: string; name: string },
    program: Program,
    workspaceId: string,
  ): Persona | undefined;
  programIdForPlaybook(workspaceId: string, playbookId: string): string | null;
  /** Whether the playbook belongs to a program that is paused or archived. */
  isPlaybookOnHold(workspaceId: string, playbookId: string): boolean;
  /**
   * The charter and the room's knowledge, for the prompt of a turn in the room. `toldIds`: documents that stand in the
   * prompt already.
   */
  roomBriefing(workspaceId: string, programId: string, toldIds: readonly string[]): string;
}

export const roomPrograms = service<RoomPrograms>('the programs');

/** The files that programs keep for their rooms. */
export interface RoomMaterials {
  materialContextRefs(workspaceId: string, programId: string): ContextRef[];
  /** Of the program that owns the playbook. */
  materialRefsForPlaybook(workspaceId: string, playbookId: string): ContextRef[];
  /** Of every program whose crew holds the agent; none unless the chat is one with a single agent. */
  directSessionMaterialRefs(workspaceId: string, sessionId: string, agentId: string): ContextRef[];
}

export const roomMaterials = service<RoomMaterials>('the files of rooms');

export interface RoomWorkflow {
  responsibilityId: string;
  title: string;
  /** "stewardship" is the health check of the room itself. */
  kind: 'stewardship' | 'operational';
  status: string;
  playbookId: string | null;
  /** The names of the tools of its compiled playbook. */
  tools: string[];
}

export interface RoomWorkflows {
  /** In the room's order. */
  listRoomWorkflows(workspaceId: string, programId: string): RoomWorkflow[];
  listWebAccessProposals(
    workspaceId: string,
    programId: string,
  ): { responsibilityId: string; status: 'open' | 'granted' | 'declined' }[];
  /** The workflow that a run carries out. */
  responsibilityOfRun(workspaceId: string, runId: string): string | undefined;
}

export const roomWorkflows = service<RoomWorkflows>('the workflows of rooms');

/** How a room goes through its sources: a limited number of items at a time. */
export interface RoomSources {
  enforceProgramWorkSourceLimit(call: {
    workspaceId: string;
    agentId: string;
    toolName: string;
    args: Record<string, unknown>;
    /** The message of the turn. */
    request: string;
    roomScope?: RoomScope | undefined;
  }): { args: Record<string, unknown>; changed: boolean; limit?: number };
}

export const roomSources = service<RoomSources>('the sources of rooms');

/** The sessions in which a room reviews its sources. */
export interface ProgramWork {
  /** Whether the session is still being worked on, and by this task. Fails when there is none. */
  isProcessingFor(workspaceId: string, workSessionId: string, task: AgentTask): boolean;
  processingProgramWorkSessionForRun(workspaceId: string, runId: string): string | null;
}

export const programWork = service<ProgramWork>('the work on sources');
