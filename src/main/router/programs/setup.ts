/*
 * Reads and saves a room's setup plan, binds accounts to its sources, and sets its monthly budget.
 * Changes to a setup state the revision they expect, and readiness is worked out with the material
 * that the room really holds once it exists. Choosing or verifying an account is followed by the
 * work that an activated room needs after such a change. A new budget also wakes the runs that the
 * old one had paused.
 */
import { z } from 'zod';
import { resumeRoomCases } from '#main/programs/expenses/index.ts';
import {
  addInstalledProgramRoomConnector,
  afterActivatedSetupBindingChange,
  getActivatedProgramRoomSetup,
  getProgramRoomSetup,
  getProgramRoomSetupReadiness,
  listProgramSourceBindings,
  markRoomFirstUse,
  saveRoomSetupPlan,
  selectProgramRoomSetupConnection,
  verifyProgramRoomSetupConnection,
} from '#main/rooms/setup/index.ts';
import { getProgramRoomBudget, setProgramRoomBudget } from '#main/rooms/jobs/index.ts';
import { isProgramPaused } from '#main/rooms/definitions/index.ts';
import { listMaterials } from '#main/rooms/workspace/index.ts';
import { resumeBudgetPausedRoomRuns } from '#main/rooms/requests/index.ts';
import {
  programRoomOperationalPlanSchema,
  ROOM_FIRST_USE_FLAGS,
  type RoomFirstUseKey,
} from '#shared/rooms/index.ts';
import { inRoom, procedure } from '../procedure.ts';

/**
 * The bases below build on each other: setup, then expected revision, then material flag, then
 * integration. A field added here is required by all of them.
 */
const ofSetup = procedure.input(z.object({ workspaceId: z.string(), setupId: z.string() }));
const atRevision = ofSetup.input(z.object({ expectedRevision: z.int().positive() }));
/**
 * The flag is optional, and withMaterial replaces it when the setup already belongs to a room.
 */
const ofReadiness = atRevision.input(z.object({ providedMaterial: z.boolean().optional() }));
const ofIntegration = ofReadiness.input(z.object({ integrationId: z.string() }));
const connection = z.object({ connectionId: z.string() });

/** Of a draft only the window knows whether there is material; a room that exists keeps its own. */
function withMaterial<Input extends { workspaceId: string; setupId: string }>(input: Input): Input {
  // Undefined both when the setup is not found and when it has no room yet; in either case the
  // input goes on unchanged.
  const programId = getProgramRoomSetup(input.workspaceId, input.setupId)?.activatedProgramId;
  // With two materials the flag becomes true even if the window sent false, and with none it
  // becomes false.
  return programId
    ? { ...input, providedMaterial: listMaterials(input.workspaceId, programId).length > 0 }
    : input;
}

/** A room's setup, the accounts that it works with, and its budget. */
export const setupProcedures = {
  getRoomSetup: ofSetup.query(({ input }) => getProgramRoomSetup(input.workspaceId, input.setupId)),
  activatedRoomSetup: inRoom.query(({ input }) =>
    getActivatedProgramRoomSetup(input.workspaceId, input.programId),
  ),
  saveRoomSetupPlan: atRevision
    .input(z.object({ operationalPlan: programRoomOperationalPlanSchema }))
    .mutation(({ input }) => saveRoomSetupPlan(input)),
  roomSetupReadiness: ofReadiness.query(({ input }) => getProgramRoomSetupReadiness(withMaterial(input))),
  selectRoomSetupConnection: ofIntegration.input(connection).mutation(async ({ input }) => {
    // Readiness is taken before the follow-up work, so it describes the state right after the
    // choice.
    const readiness = selectProgramRoomSetupConnection(withMaterial(input));
    // Awaited, so a failure here reaches the caller in place of the readiness.
    await afterActivatedSetupBindingChange(input.workspaceId, input.setupId);
    return readiness;
  }),
  verifyRoomSetupConnection: ofIntegration.mutation(async ({ input }) => {
    const readiness = await verifyProgramRoomSetupConnection(withMaterial(input));
    await afterActivatedSetupBindingChange(input.workspaceId, input.setupId);
    // Read after the verification and its follow-up, to find the room that the setup belongs to
    // now.
    const programId = getProgramRoomSetup(input.workspaceId, input.setupId)?.activatedProgramId;
    // Expense cases are resumed just for QuickBooks and an existing room; a draft has no cases to
    // go on with.
    if (programId && input.integrationId === 'quickbooks')
      await resumeRoomCases(input.workspaceId, programId);
    return readiness;
  }),
  addRoomSetupConnector: ofReadiness
    .input(connection)
    .mutation(({ input }) => addInstalledProgramRoomConnector(input)),
  sourceBindings: inRoom.query(({ input }) => listProgramSourceBindings(input.workspaceId, input.programId)),
  markRoomFirstUse: inRoom
    .input(z.object({ key: z.enum(Object.keys(ROOM_FIRST_USE_FLAGS) as RoomFirstUseKey[]) }))
    .mutation(({ input }) => markRoomFirstUse(input.workspaceId, input.programId, input.key)),
  roomBudget: inRoom.query(({ input }) => getProgramRoomBudget(input.workspaceId, input.programId)),
  setRoomBudget: inRoom
    .input(z.object({ monthlyLimitCredits: z.number().nullable() }))
    .mutation(({ input: { workspaceId, programId, monthlyLimitCredits } }) => {
      // Stored before anything is resumed, so that the runs meet the new limit. Null passes the
      // schema as well as a number.
      const budget = setProgramRoomBudget(workspaceId, programId, monthlyLimitCredits);
      // In a paused room the runs stay as they are, and a new limit alone does not set them going.
      if (!isProgramPaused(workspaceId, programId)) resumeBudgetPausedRoomRuns(workspaceId, programId);
      return budget;
    }),
};
