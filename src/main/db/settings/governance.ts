/** The audit log's own policy: how many days it is kept, and how large its file may grow. */
export const AUDIT_RETENTION_DAYS_KEY = 'audit.retentionDays';
export const AUDIT_SIZE_CAP_MB_KEY = 'audit.sizeCapMb';

/** Governance settings whose change is recorded as a change of retention. */
export const RETENTION_SETTINGS: ReadonlySet<string> = new Set([
  AUDIT_RETENTION_DAYS_KEY,
  AUDIT_SIZE_CAP_MB_KEY,
]);

/** Governance settings whatever the lists below say. */
const GOVERNANCE_SETTINGS: ReadonlySet<string> = new Set(RETENTION_SETTINGS);

/** Settings whose changes say nothing about what the system may do. */
const NON_GOVERNANCE_SETTINGS: ReadonlySet<string> = new Set([
  // Derived state of organisation reporting
  'orgArm.agentOrigins',
  'orgArm.reportingState',
  'orgArm.codingAgentsState',
  // Presentation
  'studio.workflowCanvasV2',
  // Caches and state that the system rewrites
  'suggestion_clicks',
  'advice_state',
  'home.dismissedCards',
  'home.snoozedCards',
  'last_distilled_at',
  'memory_profile_cache',
  'memory_profile_generated_at',
  'knowledge.lastGapPassAt',
  'knowledge.lastGraphRefreshAt',
  'knowledge.lifecycleEnabledAt',
  // Markers of one-time data migrations
  'episodic_migration_v1',
  'fetch_autoconnect_v1',
  'filesystem_autoconnect_v1',
  // Progress of wizards
  'onboardingComplete',
  'workspace_stage',
  'onboarding.setupState',
  // Internal tuning and roll-out
  'prompt_cache_relocate_turn_context',
  'runtime.agentBackends',
  'resume_from_plan_state',
  'compiled_plan_progress',
  'guardrail_inject_divergence',
  // How the assistant and the owner appear
  'assistant_name',
  'assistant_avatar',
  'assistant_writing_style',
  'assistant_output_length',
  'proposal_base_template_id',
  'user_name',
  'user_avatar',
  // Progress of setting up the company's state
  'company.researchRun',
  'company.setupDismissed',
]);

const NON_GOVERNANCE_PREFIXES = [
  'apikey_check:',
  'knowledge.',
  'staging.',
  'authoring.',
  'compile.',
  'program.extras.',
];

/** Whether a change of the setting is recorded in the audit log. */
export function isGovernanceSetting(key: string): boolean {
  if (GOVERNANCE_SETTINGS.has(key)) return true;
  if (NON_GOVERNANCE_SETTINGS.has(key)) return false;
  return !NON_GOVERNANCE_PREFIXES.some((prefix) => key.startsWith(prefix));
}

const VALUE_REDACTED = ['key', 'token', 'secret', 'password'];
const LONGEST_LOGGED_VALUE = 120;

/** The form in which a setting's value enters the audit log. */
export function settingValueForLog(key: string, value: string | null): string | null {
  if (value === null) return null;
  const name = key.toLowerCase();
  if (VALUE_REDACTED.some((word) => name.includes(word))) return '[redacted]';
  return value.length > LONGEST_LOGGED_VALUE ? `[${value.length} chars]` : value;
}
