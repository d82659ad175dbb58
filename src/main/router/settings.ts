/*
 * Gathers the settings that screens read and change into one flat router. Most procedures here
 * read a single flag through the reader of its family, be it program, home, shell, onboarding or
 * knowledge. Some take the workspace from the caller, while others read the default workspace and
 * need no input. The new inbox flag and the daily scan can also be written here, and the API key,
 * persona and preference procedures are merged in from their own modules.
 */
import { z } from 'zod';
import {
  getDararConfig,
  getHomeFlag,
  getKnowledgeFlag,
  getOnboardingFlag,
  getProgramFlag,
  getShellFlag,
  programFlagEnvOverride,
  setDarar,
  setProgramFlag,
  type ProgramFlag,
} from '#main/lib/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { apiKeyProcedures } from './apiKeys.ts';
import { personaProcedures } from './personas.ts';
import { preferenceProcedures } from './preferences.ts';
import { procedure, router } from './procedure.ts';

const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));

/**
 * Builds a whole query for one flag. The flag is fixed when the router is built, so a caller
 * chooses the workspace but never which flag is read.
 */
const programFlagOf = (flag: ProgramFlag) =>
  inWorkspace.query(({ input }) => getProgramFlag(input.workspaceId, flag));

/** For screens that ask before any workspace is active. */
const programFlag = (flag: ProgramFlag) => procedure.query(() => getProgramFlag(DEFAULT_WORKSPACE_ID, flag));

/**
 * The three groups are spread in first, so a procedure written below under the same name would
 * silently replace theirs. Names must stay distinct across all four places.
 */
export const settingsRouter = router({
  ...apiKeyProcedures,
  ...personaProcedures,
  ...preferenceProcedures,

  getNewInboxEnabled: inWorkspace.query(({ input }) => ({
    enabled: getProgramFlag(input.workspaceId, 'programs.inboxLedger'),
    fixedBy: programFlagEnvOverride('programs.inboxLedger')?.lever ?? null,
  })),
  setNewInboxEnabled: procedure
    .input(z.object({ workspaceId: z.string(), enabled: z.boolean() }))
    .mutation(({ input }) => {
      // Stores the choice for this workspace, but an environment override still wins on reading.
      // With the override set to on, storing false succeeds and `getNewInboxEnabled` goes on
      // answering true, naming the variable in `fixedBy` so that a screen can explain it.
      setProgramFlag(input.workspaceId, 'programs.inboxLedger', input.enabled);
      return { success: true };
    }),

  getRoomScreenFlags: inWorkspace.query(({ input: { workspaceId } }) => ({
    wallTabs: getProgramFlag(workspaceId, 'programs.wallTabs'),
    sharedChat: getProgramFlag(workspaceId, 'programs.roomSharedChatUI'),
    setupConversation: getProgramFlag(workspaceId, 'programs.roomSetupConversation'),
    quietHeader: getProgramFlag(workspaceId, 'programs.quietRoomHeader'),
  })),
  getOneTeammateEnabled: programFlagOf('programs.oneTeammate'),
  getProposedActionsEnabled: programFlagOf('programs.proposedActions'),
  getRoomSetupInterviewEnabled: programFlagOf('programs.roomSetupInterview'),
  getKelvaneDemoEnabled: programFlag('programs.kelvaneDemo'),
  getGuidedFirstRunEnabled: programFlag('programs.guidedFirstRun'),
  getShareableOutputEnabled: programFlagOf('programs.shareableOutput'),
  getScanShowEnabled: programFlag('programs.scanShow'),
  getStateFirstQualificationEnabled: programFlag('programs.stateFirstQualification'),
  getUnifiedRoomShellEnabled: programFlag('programs.unifiedRoomShell'),

  getHomeDisplay: inWorkspace.query(({ input: { workspaceId } }) => ({
    todosWidget: getHomeFlag(workspaceId, 'home.todosWidget'),
    roomWorkCards: getHomeFlag(workspaceId, 'home.roomWorkCards'),
    simpleCards: getHomeFlag(workspaceId, 'home.simpleCards'),
  })),
  getAgentProfilesEnabled: inWorkspace.query(({ input }) =>
    getShellFlag(input.workspaceId, 'shell.agentProfiles'),
  ),
  getLibraryEnabled: inWorkspace.query(({ input }) => getShellFlag(input.workspaceId, 'shell.library')),
  getAgentResourceManagerEnabled: procedure.query(() =>
    getShellFlag(DEFAULT_WORKSPACE_ID, 'shell.agentResourceManager'),
  ),
  getFastStartEnabled: procedure.query(() => getOnboardingFlag(DEFAULT_WORKSPACE_ID, 'onboarding.fastStart')),
  getAdvancedWizardEnabled: procedure.query(() =>
    getOnboardingFlag(DEFAULT_WORKSPACE_ID, 'onboarding.advancedWizard'),
  ),
  getKnowledgeSimpleTabsEnabled: inWorkspace.query(({ input }) =>
    getKnowledgeFlag(input.workspaceId, 'knowledge.simpleTabs'),
  ),
  getKnowledgeClaimsSurfacesEnabled: inWorkspace.query(({ input }) =>
    getKnowledgeFlag(input.workspaceId, 'knowledge.claimsSurfaces'),
  ),

  getDararConfig: procedure.query(() => getDararConfig()),
  setDarar: procedure
    .input(z.object({ enabled: z.boolean(), hour: z.number().int().min(0).max(23).optional() }))
    .mutation(({ input }) => {
      // The hour is a whole number from 0 to 23 or absent by now. An absent hour is passed on as
      // such, so what it means is up to the function called here.
      setDarar(input);
      return { success: true };
    }),
});
