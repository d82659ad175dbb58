import { programRoomOperationalPlanSchema, type ProgramRoomOperationalPlan } from './operationalPlan.ts';
import { compilePersona, crewAgentNamesFor, type Persona, type StoredPersona } from './persona.ts';
import type { ProgramKnowledge } from './programKnowledge.ts';
import type { ProgramFirstRun } from './proposal.ts';
import { programWorkContractSchema, type ProgramWorkContract } from './workContract.ts';

export const INBOX_PROGRAM_ID = 'inbox';
export const RFP_PROGRAM_ID = 'rfp';

/**
 * A standing job of the owner's business, on which one room works. Its operational plan is no part of it: what the
 * owner accepted for background work is a hash of this, and must survive an edit of the plan.
 */
export interface ProgramDefinition {
  id: string;
  name: string;
  /** With its "#". */
  roomHandle: string;
  description: string;
  route: string;
  /** The program is in a workspace while one of them is installed; with none it always is. */
  contributingPackIds: readonly string[];
  usesCompanyState: boolean;
  /** The first is the lead. */
  personas: readonly Persona[];
  charter?: unknown;
  workContract?: ProgramWorkContract;
  /** The pack's scheduled workflow whose work background checks take over. */
  backgroundRoutine?: { packId: string; workflowName: string };
  room?: {
    oneFace?: boolean;
    /** The role that the single face shows. */
    faceRole?: string;
    /** The face that asks for the owner's decision on a run. */
    gatePersona?: Persona;
  };
  /** Of the demo company: listed in place of the others. */
  demo?: boolean;
  /** For whoever proposes the buttons of its cards. */
  actionGuidance?: { useful: readonly string[]; never: readonly string[] };
  /** What the usage reports count as its results. */
  outcomeSources?: readonly string[];
  /** A waiting run whose task title matches this regular expression, in any letter case, is this program's. */
  gateTaskTitlePattern?: string;
}

/** A custom program as its row holds it. */
export interface StoredProgramDefinition {
  id: string;
  name: string;
  roomHandle: string;
  description: string;
  usesCompanyState: boolean;
  personas: StoredPersona[];
  charter?: unknown;
  /** Unchecked: read them with `toProgramDefinition` and `operationalPlanOf`. */
  workContract?: unknown;
  operationalPlan?: unknown;
  /** From the key of a member of the plan's team to the agent that fills the seat. */
  roomTeamAgentIds?: Record<string, string> | undefined;
  guidelineDocId?: string | undefined;
  firstWorkflowIntent?: string | undefined;
  firstRun?: ProgramFirstRun | undefined;
  /** An older store, to which nothing is added. */
  savedKnowledge?: ProgramKnowledge[] | undefined;
}

/** Undefined without a plan, and for one that is not valid. */
export const operationalPlanOf = (
  stored: Pick<StoredProgramDefinition, 'operationalPlan'> | undefined,
): ProgramRoomOperationalPlan | undefined =>
  programRoomOperationalPlanSchema.safeParse(stored?.operationalPlan).data;

/** A work contract that is not valid is left out, so that the room still opens. */
export function toProgramDefinition(stored: StoredProgramDefinition): ProgramDefinition {
  const { id, name, roomHandle, description, usesCompanyState, charter } = stored;
  const workContract = stored.workContract
    ? programWorkContractSchema.safeParse(stored.workContract).data
    : undefined;
  return {
    id,
    name,
    roomHandle,
    description,
    route: `/programs/${id}`,
    contributingPackIds: [],
    usesCompanyState,
    personas: stored.personas.map(compilePersona),
    ...(charter ? { charter } : {}),
    ...(workContract && { workContract }),
  };
}

/** The lead speaks for the whole crew, where the program offers that. */
export function withOneFace(definition: ProgramDefinition): ProgramDefinition {
  const [lead] = definition.personas;
  if (!definition.room?.oneFace || !lead) return definition;
  const { gatePersona: _dropped, ...room } = definition.room;
  const agentTemplateNames = crewAgentNamesFor(definition);
  const attribution = agentTemplateNames.length > 0 ? { agentTemplateNames } : {};
  return { ...definition, room, personas: [{ ...lead, role: room.faceRole ?? lead.role, attribution }] };
}

export const servedWithOneFace = ({ room, personas }: ProgramDefinition): boolean =>
  room?.oneFace === true && personas.length === 1;

/** Whether the program's room looks for requests for proposals. */
export const programOwnsRfpPipeline = (programId: string): boolean => programId === RFP_PROGRAM_ID;
