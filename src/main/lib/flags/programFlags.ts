import { upsertSetting } from '#main/db/index.ts';
import { leverValue, readStoredFlag } from './readFlag.ts';

/** The environment variable that fixes each flag for a launch. */
export const ENV_LEVERS = {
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

export type ProgramFlag = keyof typeof ENV_LEVERS | 'programs.stateFirstQualification';

/** The other flags are on: each withdraws a feature that owners are meant to have. */
const OFF_BY_DEFAULT: ReadonlySet<ProgramFlag> = new Set<ProgramFlag>([
  // Shows the rooms of a demo company in place of the owner's own.
  'programs.kelvaneDemo',
  'programs.hiddenPacks',
  // Runs the inbox ledger without showing its work, which the ledger itself makes superfluous.
  'programs.inboxLedgerShadow',
  'programs.roomSharedChatUI',
]);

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
