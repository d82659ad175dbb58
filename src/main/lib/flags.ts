import { getSetting, upsertSetting } from '#main/db/index.ts';
import { keptUntilWrite } from './keptUntilWrite.ts';
import { parseJson } from '#shared/parseJson.ts';

/** Each flag with its environment variable. All are on by default. */
const AUTHORING_FLAGS = {
  /** The compiler asks where it would otherwise merge sources by itself or pass over an operation. */
  'authoring.compiler_strict': 'TAVRIN_COMPILER_STRICT',
  /** A model reviews the plan that the planner proposes. */
  'compile.semantic_critic': null,
  /** A required input that nothing fills becomes a question for the owner instead of an error. */
  /** The planner's chat is also written to the log of the authoring session. */
  'authoring.single_bus': 'TAVRIN_SINGLE_BUS',
  /** What safe steps really produce is observed during a build. */
  'authoring.grounded_compile': 'TAVRIN_GROUNDED_COMPILE',
  /** Those observations may correct the wiring. */
  'authoring.grounded_rebind': 'TAVRIN_GROUNDED_REBIND',
};

/** Each flag with its default. */
const KNOWLEDGE_FLAGS = {
  'knowledge.dualWrite': true,
  'knowledge.projectionsEnabled': true,
  'knowledge.retrieverV2': true,
  'knowledge.uiEntryPoint': true,
  'knowledge.lifecycleScheduled': false,
  'knowledge.continuousGraph': true,
  'knowledge.agenticWritingContext': true,
  'knowledge.broadenPush': true,
  'knowledge.simpleTabs': true,
  'knowledge.claimsSurfaces': false,
};

/** The environment variable that fixes each flag for a launch. */
const ENV_LEVERS = {
  'programs.unifiedRfpScan': 'TAVRIN_UNIFIED_RFP_SCAN',
  'programs.rfpScanReducer': 'TAVRIN_RFP_SCAN_REDUCER',
  'programs.guidedFirstRun': 'TAVRIN_GUIDED_FIRST_RUN',
  'programs.roomMoments': 'TAVRIN_ROOM_MOMENTS',
  'programs.roomVoiceLLM': 'TAVRIN_ROOM_VOICE',
  'programs.scanShow': 'TAVRIN_SCAN_SHOW',
  'programs.shareableOutput': 'TAVRIN_SHAREABLE_OUTPUT',
  'programs.kelvaneDemo': 'TAVRIN_KELVANE_DEMO',
  'programs.customPrograms': 'TAVRIN_CUSTOM_PROGRAMS',
  'programs.guidedWorkCards': 'TAVRIN_GUIDED_WORK_CARDS',
  'programs.wallTabs': 'TAVRIN_WALL_TABS',
  'programs.roomSharedChatUI': 'TAVRIN_ROOM_SHARED_CHAT_UI',
  'programs.roomConversationLanes': 'TAVRIN_ROOM_CONVERSATION_LANES',
  'programs.scanContract': 'TAVRIN_SCAN_CONTRACT',
  'programs.roomSetupConversation': 'TAVRIN_ROOM_SETUP_CONVERSATION',
  'programs.expenseEmailIntake': 'TAVRIN_EXPENSE_EMAIL_INTAKE',
  'programs.expenseEmailSenders': 'TAVRIN_EXPENSE_EMAIL_SENDERS',
  'programs.expenseSingleCallResolver': 'TAVRIN_EXPENSE_SINGLE_CALL_RESOLVER',
  'programs.rfpEmailInboundThreads': 'TAVRIN_RFP_EMAIL_INBOUND_THREADS',
  'programs.clearanceTrustLine': 'TAVRIN_CLEARANCE_TRUST_LINE',
  'programs.directAgentChat': 'TAVRIN_DIRECT_AGENT_CHAT',
  'programs.proposedActions': 'TAVRIN_PROPOSED_ACTIONS',
  'programs.roomSetupInterview': 'TAVRIN_ROOM_SETUP_INTERVIEW',
  'programs.workflowLearner': 'TAVRIN_WORKFLOW_LEARNER',
  'programs.browserUse': 'TAVRIN_BROWSER_USE',
  'programs.hiddenPacks': 'TAVRIN_HIDDEN_PACKS',
  'programs.unifiedRoomShell': 'TAVRIN_UNIFIED_ROOM_SHELL',
  'programs.workFocus': 'TAVRIN_WORK_FOCUS',
  'programs.mailClaims': 'TAVRIN_MAIL_CLAIMS',
  'programs.senderCards': 'TAVRIN_SENDER_CARDS',
  'programs.appCardRule': 'TAVRIN_APP_CARD_RULE',
  'programs.oneTeammate': 'TAVRIN_ONE_TEAMMATE',
  'programs.composerActions': 'TAVRIN_COMPOSER_ACTIONS',
  'programs.backgroundStatusCard': 'TAVRIN_BACKGROUND_STATUS_CARD',
  'programs.quietRoomHeader': 'TAVRIN_QUIET_ROOM_HEADER',
  'programs.inboxLedgerShadow': 'TAVRIN_INBOX_LEDGER_SHADOW',
  'programs.inboxLedger': 'TAVRIN_INBOX_LEDGER',
} as const;

/** The other flags are on: each withdraws a feature that owners are meant to have. */
const OFF_BY_DEFAULT: ReadonlySet<ProgramFlag> = new Set<ProgramFlag>([
  // Shows the rooms of a demo company in place of the owner's own.
  'programs.kelvaneDemo',
  'programs.hiddenPacks',
  // Runs the inbox ledger without showing its work, which the ledger itself makes superfluous.
  'programs.inboxLedgerShadow',
  'programs.roomSharedChatUI',
]);

const SHELL_FLAGS = {
  'shell.library': { lever: 'TAVRIN_LIBRARY', byDefault: true },
  'shell.agentResourceManager': { lever: 'TAVRIN_AGENT_RESOURCE_MANAGER', byDefault: true },
  'shell.agentProfiles': { lever: 'TAVRIN_AGENT_PROFILES', byDefault: true },
};

const ONBOARDING_FLAGS = {
  // Its lever only withdraws the set-up cards; it cannot force them on a workspace.
  'onboarding.fastStart': { lever: 'TAVRIN_FAST_START', turnsOn: false, byDefault: true },
  'onboarding.advancedWizard': { lever: 'TAVRIN_ADVANCED_WIZARD', turnsOn: true, byDefault: false },
};

/** Each flag with its default. */
const HOME_FLAGS = {
  // The ranking judges what waits for the owner as well.
  'home.curator': true,
  'home.knowledgeGaps': true,
  // To-dos have a popover of their own: then they are no cards besides.
  'home.todosWidget': false,
  // A room's card can be worked on where it stands on Home.
  'home.roomWorkCards': true,
  // One button for each card, the ways to be rid of it under "More".
  'home.simpleCards': false,
};

/** One screen reads the same few flags once for each room, run or card. */
const storedSettings = keptUntilWrite<string | null>();

/** The parsed value of a setting that holds JSON; undefined when it is missing or no JSON. */
function readJsonSetting(workspaceId: string, key: string): unknown {
  const stored = storedSettings([workspaceId, key], () => getSetting(workspaceId, key));
  return stored === null ? undefined : parseJson(stored);
}

/** Only a stored JSON boolean counts; the text "true" or the number 1 does not. */
function readStoredFlag(workspaceId: string, key: string, byDefault: boolean): boolean {
  const value = readJsonSetting(workspaceId, key);
  return typeof value === 'boolean' ? value : byDefault;
}

/** What an environment variable fixes for the whole launch: "1" on, "0" off, anything else nothing. */
function leverValue(lever: string): boolean | null {
  const value = process.env[lever];
  if (value === '1') return true;
  return value === '0' ? false : null;
}

export type AuthoringFlag = keyof typeof AUTHORING_FLAGS;

/** Unlike with other flags, the environment decides only for a workspace that stores nothing. */
export function getAuthoringFlag(workspaceId: string, flag: AuthoringFlag): boolean {
  const lever = AUTHORING_FLAGS[flag];
  if (lever && getSetting(workspaceId, flag) === null) return leverValue(lever) ?? true;
  return readStoredFlag(workspaceId, flag, true);
}

export type KnowledgeFlag = keyof typeof KNOWLEDGE_FLAGS;

export const getKnowledgeFlag = (workspaceId: string, flag: KnowledgeFlag): boolean =>
  readStoredFlag(workspaceId, flag, KNOWLEDGE_FLAGS[flag]);

const STAGING_MODES = ['off', 'log'] as const;
export type StagingMode = (typeof STAGING_MODES)[number];

/** What the critic audit does with what it finds. */
export function getStagingMode(workspaceId: string): StagingMode {
  const value = readJsonSetting(workspaceId, 'staging.criticAudit');
  if (typeof value === 'boolean') return value ? 'log' : 'off';
  return STAGING_MODES.find((mode) => mode === value) ?? 'off';
}

export type ProgramFlag = keyof typeof ENV_LEVERS | 'programs.stateFirstQualification';

export interface LeverOverride {
  value: boolean;
  /** The environment variable that fixes the flag. */
  lever: string;
}

/** What the environment fixes a flag to; null when the workspace decides. */
export function programFlagEnvOverride(flag: ProgramFlag): LeverOverride | null {
  if (flag === 'programs.stateFirstQualification') return null;
  const lever = ENV_LEVERS[flag];
  const value = leverValue(lever);
  return value === null ? null : { value, lever };
}

export const getProgramFlag = (workspaceId: string, flag: ProgramFlag): boolean =>
  programFlagEnvOverride(flag)?.value ?? readStoredFlag(workspaceId, flag, !OFF_BY_DEFAULT.has(flag));

/** Stores a flag. While the environment fixes it, that takes effect with the first launch that does not. */
export function setProgramFlag(workspaceId: string, flag: ProgramFlag, value: boolean): void {
  upsertSetting(workspaceId, flag, String(value));
}

export type ShellFlag = keyof typeof SHELL_FLAGS;

export function getShellFlag(workspaceId: string, flag: ShellFlag): boolean {
  const { lever, byDefault } = SHELL_FLAGS[flag];
  return leverValue(lever) ?? readStoredFlag(workspaceId, flag, byDefault);
}

export type OnboardingFlag = keyof typeof ONBOARDING_FLAGS;

export function getOnboardingFlag(workspaceId: string, flag: OnboardingFlag): boolean {
  const { lever, turnsOn, byDefault } = ONBOARDING_FLAGS[flag];
  const fixed = leverValue(lever);
  if (fixed === false || (fixed === true && turnsOn)) return fixed;
  return readStoredFlag(workspaceId, flag, byDefault);
}

export const getHomeFlag = (workspaceId: string, flag: keyof typeof HOME_FLAGS): boolean =>
  readStoredFlag(workspaceId, flag, HOME_FLAGS[flag]);
