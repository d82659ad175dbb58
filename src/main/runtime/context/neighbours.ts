import type { AgentTask } from '#main/contracts/agents.ts';
import { service } from '#main/contracts/service.ts';
import type { ContextRef } from '#main/tools/index.ts';

/** What prompts are told by areas above the agents. While nothing provides one, prompts do without it. */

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
  personaForAgent(agent: { id: string; name: string }, program: Program): Persona | undefined;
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

export interface SourceHints {
  /** Which sources were worth their time in earlier research; empty while too little is known. */
  learnedSourceHints(workspaceId: string): string;
}

export const sourceHints = service<SourceHints>('what research has taught');

export interface PrivateEmails {
  /** The whole prompt of a private e-mail task. Fails when the task is no longer valid. */
  buildEmailPrompt(scope: NonNullable<AgentTask['emailScope']>): string;
}

export const privateEmails = service<PrivateEmails>('private e-mail drafts');
