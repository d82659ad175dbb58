/** The tabs of Gmail's inbox. */
export const GMAIL_TABS = ['primary', 'updates', 'promotions', 'social', 'forums'] as const;
export type GmailTab = (typeof GMAIL_TABS)[number];

/** What keeps a search to some of the tabs; null when it names them all. */
export function gmailTabsQuery(tabs: readonly GmailTab[]): string | null {
  const chosen = GMAIL_TABS.filter((tab) => tabs.includes(tab));
  if (chosen.length === GMAIL_TABS.length) return null;
  const terms = chosen.map((tab) => `category:${tab}`).join(' ');
  const anyOf = chosen.length > 1 ? `{${terms}}` : terms;
  return chosen.includes('primary') ? anyOf : `${anyOf} -category:primary`;
}
