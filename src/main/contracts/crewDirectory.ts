import { service } from './service.ts';

export interface CrewMember {
  agentId: string;
  name: string;
  role: string;
  avatar: string;
  /** The name under which the agent works in the room. */
  face: string | null;
  iconKey: string;
  colorKey: string;
  available: boolean;
}

/** One room and the agents that work in it. */
export interface CrewGroup {
  programId: string;
  name: string;
  roomHandle: string;
  crew: CrewMember[];
}

/** Who works in which room. */
export interface CrewDirectory {
  /** Rooms with nobody in them are left out. */
  listCrewDirectory(workspaceId: string): CrewGroup[];
}

export const crewDirectory = service<CrewDirectory>('the rooms');
