/*
 * Turns accepted room settings into stored rows. The input and the state of its setup are checked
 * first, then the crew is gathered, which may wait for models, and only then does one synchronous
 * transaction write the activation, criteria document, teammates, program and charter. Keeping the
 * provided material and opening the room follow the commit, and log their failures instead of
 * throwing them. A setup that was already activated answers with its stored result, so a repeated
 * call makes no second room.
 */
import { getDb, knowledgeDocs, programCharters, programs, timestamp } from '#main/db/index.ts';
import { normalizeKnowledgeContent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import {
  createCustomProgramInputSchema,
  type CreateCustomProgramInput,
  type ProgramRoomActivationResult,
  type StoredProgramDefinition,
} from '#shared/rooms/index.ts';
import { getRoomSession } from '../../definitions/openRoom.ts';
import { memberSeat } from '../../workspace/crew/crewChanges.ts';
import { faceColorAt } from '../../workspace/crew/crewDirectory.ts';
import { keepProvidedSourceAtCreation } from '../../workspace/materials.ts';
import { markProgramRoomSetupActivated, requireProgramRoomSetupActivation } from '../drafts.ts';
import { roomSetupInterviewEnabled } from '../interview/state.ts';
import { assertProgramRoomSetupReady, getProgramRoomSetupReadiness } from '../readiness.ts';
import { mirrorReadySetupBindings } from '../sources.ts';
import { afterActivatedSetupBindingChange } from './activation.ts';
import { gatherCrew, storeTeammate, type Creation, type Teammate } from './newCrew.ts';
import { requireCustomPrograms } from './programListings.ts';
import { uniqueProgramNameAndHandle } from './programNames.ts';

const log = createLogger('program-creation');

/** Creates a room with its crew, criteria and charter: all of it or nothing. */
export async function createCustomProgram(
  given: CreateCustomProgramInput,
): Promise<ProgramRoomActivationResult> {
  const { persona, ...parsed } = createCustomProgramInputSchema.parse(given);
  // The single persona counts only when no colleagues are listed: a persona Mara with an empty
  // list becomes [Mara], but next to other colleagues she is ignored.
  const input = {
    ...parsed,
    newColleagues: parsed.newColleagues.length === 0 && persona ? [persona] : parsed.newColleagues,
  };
  requireCustomPrograms(input.workspaceId);
  const setup = setupOf(input);
  const activation = setup && requireProgramRoomSetupActivation(setup);
  // A repeated request ends here, before any model is called or row written, even if its other
  // fields differ from the first one.
  if (activation?.kind === 'activated') return activation.result;

  // Checked before the models are paid for, and again when they have answered.
  readinessOf(input);
  // Stays outside the transaction, which is synchronous and cannot wait for a promise. Whatever
  // was read before this line may be outdated after it, so storeProgram reads the setup again.
  const crew = await gatherCrew(input);
  // The id is made up front because the activation record and the program row both need it.
  const result = { programId: generateId() };
  // An immediate transaction takes SQLite's write lock at its start, so no other writer can claim
  // the name between the check for a free one and the insert. A throw inside rolls back everything
  // written so far.
  const name = getDb().transaction(() => storeProgram(input, crew, result), { behavior: 'immediate' });
  await openNewRoom(input, result.programId, name);
  // Otherwise the room's interview starts the jobs, when the owner accepts their settings.
  const hasInterview = input.readiness === 'defer' && roomSetupInterviewEnabled(input.workspaceId);
  if (setup && !hasInterview) await afterActivatedSetupBindingChange(input.workspaceId, setup.setupId);
  return result;
}

/**
 * Both values must be given, and they are compared with undefined, so revision 0 would still
 * count. Null means a room without a draft, for which the activation and readiness steps are
 * skipped.
 */
const setupOf = ({ workspaceId, setupId, setupRevision }: Creation) =>
  setupId !== undefined && setupRevision !== undefined
    ? { workspaceId, setupId, expectedRevision: setupRevision }
    : null;

/**
 * With "require" a missing account throws; otherwise the state is just reported, which lets a
 * deferred room be created before its accounts are chosen. Provided text counts as material only
 * when the source mode is "provided" and the text is not empty.
 */
function readinessOf(input: Creation) {
  const setup = setupOf(input);
  const providedMaterial = input.firstRun?.sourceMode === 'provided' && input.firstRun.sourceText !== '';
  const read = input.readiness === 'require' ? assertProgramRoomSetupReady : getProgramRoomSetupReadiness;
  return setup && read({ ...setup, providedMaterial });
}

/** Answers the name that the room got. */
function storeProgram(
  input: Creation,
  crew: readonly Teammate[],
  result: ProgramRoomActivationResult,
): string {
  const {
    workspaceId,
    description,
    goalText,
    guardrailsText,
    criteriaGuideline,
    firstWorkflowIntent,
    firstRun,
  } = input;
  const { newColleagues, existingAgentIds, operationalPlan, usesCompanyState } = input;
  const { programId } = result;
  // Chosen inside the transaction, so the second of two simultaneous rooms called "Grants" sees
  // the first one's row and becomes "Grants 2".
  const identity = uniqueProgramNameAndHandle(workspaceId, input.name, input.roomHandle);
  const setup = setupOf(input);
  // The accepted proposal records the name and handle that were granted, not those asked for, so
  // it agrees with the program row.
  if (setup && operationalPlan) {
    const texts = { description, goalText, guardrailsText, criteriaGuideline, firstWorkflowIntent };
    const acceptedProposal = {
      ...identity,
      ...texts,
      newColleagues,
      existingAgentIds,
      firstRun: firstRun ?? null,
    };
    // Throws when the draft has moved past the expected revision, which undoes the whole creation.
    markProgramRoomSetupActivated({ ...setup, acceptedProposal, acceptedPlan: operationalPlan, result });
  }
  // This second reading, not the one from before the models answered, is what gets mirrored into
  // the room's bindings.
  const readiness = readinessOf(input);

  // Stored before the teammates because they are linked to it by id. Empty criteria make no
  // document, and the id stays undefined.
  const guidelineDocId = criteriaGuideline ? storeCriteria(input, identity.name) : undefined;
  for (const teammate of crew) storeTeammate(workspaceId, teammate, guidelineDocId);
  // Personas keep the order of the crew, and their colour depends on that place. The team map uses
  // the plan's member key where there is one, and otherwise a seat derived from the agent's id.
  const definition: StoredProgramDefinition = {
    id: programId,
    ...identity,
    description,
    usesCompanyState,
    personas: crew.map(({ name, role, agentId, design }, place) => ({
      name,
      role,
      iconKey: 'user',
      colorKey: faceColorAt(place),
      agentTemplateNames: [name],
      agentId,
      ...(design && { toolsAtCreation: design.capabilities.tools }),
    })),
    roomTeamAgentIds: Object.fromEntries(
      crew.map(({ member, agentId }) => [member?.key ?? memberSeat(agentId), agentId]),
    ),
    operationalPlan,
    guidelineDocId,
    firstWorkflowIntent,
    firstRun,
  };
  const now = timestamp();
  getDb()
    .insert(programs)
    .values({
      id: programId,
      workspaceId,
      ...identity,
      definitionJson: { ...definition },
      createdAt: now,
      updatedAt: now,
    })
    .run();
  if (readiness) mirrorReadySetupBindings(workspaceId, programId, readiness);
  getDb()
    .insert(programCharters)
    .values({
      id: generateId(),
      workspaceId,
      programId,
      goalText,
      guardrailsText,
      updatedAt: now,
      updatedBy: 'user',
    })
    .run();
  return identity.name;
}

/** The program exists by now, so a failure here is not one of the creation: opening the room binds it again. */
async function openNewRoom(
  { workspaceId, firstRun }: Creation,
  programId: string,
  programName: string,
): Promise<void> {
  // Two separate try blocks: a room whose material could not be kept is still opened.
  try {
    await keepProvidedSourceAtCreation({ workspaceId, programId, programName, firstRun });
  } catch (err) {
    log.error(
      { err, programId },
      'The material of a new room could not be kept; its text stays in the definition',
    );
  }
  try {
    getRoomSession(workspaceId, programId);
  } catch (err) {
    log.error({ err, programId }, 'A new room could not be opened');
  }
}

/**
 * The title uses the granted name, so a room that became "Grants 2" gets "Grants 2 — what
 * matters".
 */
function storeCriteria({ workspaceId, criteriaGuideline }: Creation, programName: string): string {
  const id = generateId();
  const now = timestamp();
  getDb()
    .insert(knowledgeDocs)
    .values({
      id,
      workspaceId,
      title: `${programName} — what matters`,
      content: normalizeKnowledgeContent(criteriaGuideline),
      contentFormat: 'blocknote',
      folder: KNOWLEDGE_FOLDERS.guidelines,
      activationMode: 'when_relevant',
      createdAt: now,
      updatedAt: now,
    })
    .run();
  return id;
}
