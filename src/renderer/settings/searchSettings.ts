export const SECTION_NAMES = {
  account: 'Account',
  general: 'General',
  credentials: 'Credentials',
  connections: 'Connections',
  tools: 'Tools',
  cost_usage: 'Cost & Usage',
  privacy: 'Privacy',
  activity_log: 'Activity Log',
  memory: 'Memory',
  plugins: 'Plugins',
} as const;
export type SectionId = keyof typeof SECTION_NAMES;

export interface SettingsSearchEntry {
  section: SectionId;
  group: string;
  /** The `data-setting` of the element inside the section. */
  target: string;
  label: string;
  keywords: string;
}

const entry = (section: SectionId, target: string, label: string, keywords: string): SettingsSearchEntry => ({
  section,
  group: SECTION_NAMES[section],
  target,
  label,
  keywords,
});

/** A setting that is not listed here cannot be found. */
// prettier-ignore
const SETTINGS_SEARCH_ENTRIES: readonly SettingsSearchEntry[] = [
  entry('account', 'profile', 'Profile and avatar', 'name identity picture display'),
  entry('account', 'about', 'About and updates', 'version system information update'),
  entry('general', 'default-model', 'Default Model', 'ai model provider auto private'),
  entry('general', 'default-approval', 'Default Approval Mode', 'approval permission ask workflow steps auto approve'),
  entry('general', 'allowed-tools', 'Always-allowed built-in tools', 'permission approval revoke tools'),
  entry('general', 'getting-started', 'Getting started', 'onboarding tour restart reset advanced setup'),
  entry('general', 'darar-toggle', 'Daily insight scan', 'darar proactive radar pulse follow ups'),
  entry('credentials', 'credentials', 'API keys and credentials', 'api key secret token provider anthropic openai google custom'),
  entry('connections', 'connections', 'Connected tools and integrations', 'mcp connection installed recommended sign in expired reconnect'),
  entry('tools', 'custom-tools', 'Custom tools', 'new tool wizard code calculation'),
  entry('tools', 'built-in-tools', 'Built-in tools', 'disable enable switch off web search'),
  entry('cost_usage', 'budget', 'Monthly budget', 'spending limit cost budget money'),
  entry('cost_usage', 'usage', 'Usage breakdown', 'credits spend daily chart tasks runs chats usage'),
  entry('cost_usage', 'org-reporting', 'Organization reporting', 'company agent resources cloud console daily metrics disconnect consent'),
  entry('cost_usage', 'org-coding-agents', 'Claude Code and Codex reporting', 'claude code codex coding agents laptop repositories organization usage cost'),
  entry('privacy', 'analytics', 'Usage analytics', 'privacy tracking consent anonymous share data'),
  entry('privacy', 'data-handling', 'Model requests and provider retention', 'privacy prompts processing routing proxy private data handling'),
  entry('activity_log', 'activity-export', 'Export activity', 'download audit compliance history bundle'),
  entry('activity_log', 'retention', 'Run history retention', 'retention history days delete keep log'),
  entry('memory', 'memory', 'Memory notes and profile', 'memory journal beliefs knowledge maintenance notes'),
  entry('plugins', 'plugins', 'Import and export plugins', 'plugin install file export setup review trust compatibility'),
];

/** The entries in which every word of the query occurs, in the order of the index. */
export function searchSettings(query: string): SettingsSearchEntry[] {
  const terms = query.toLocaleLowerCase().split(/\s+/).filter(Boolean);
  if (terms.length === 0) return [];
  return SETTINGS_SEARCH_ENTRIES.filter(({ group, label, keywords }) => {
    const text = `${group} ${label} ${keywords}`.toLocaleLowerCase();
    return terms.every((term) => text.includes(term));
  });
}
