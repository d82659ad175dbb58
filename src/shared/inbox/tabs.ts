import { GMAIL_TABS, type GmailTab } from '../email/gmailTabs.ts';

export const INBOX_GMAIL_TABS: readonly GmailTab[] = GMAIL_TABS;

export const INBOX_GMAIL_TAB_NAMES: Record<GmailTab, string> = {
  primary: 'Primary',
  updates: 'Updates',
  promotions: 'Promotions',
  social: 'Social',
  forums: 'Forums',
};

/** Until the owner chooses. Invoices, bookings and deliveries often stand in Updates. */
export const INBOX_DEFAULT_TABS: readonly GmailTab[] = ['primary', 'updates'];

/** The known tabs of a list, each once and in Gmail's order. */
export const normalizeInboxTabs = (tabs: unknown): GmailTab[] =>
  Array.isArray(tabs) ? GMAIL_TABS.filter((tab) => tabs.includes(tab)) : [];

/** It is the same for the same tabs in any order. */
export const inboxTabsKey = (tabs: readonly GmailTab[]): string => normalizeInboxTabs(tabs).join('+');

export const readsEveryTab = (tabs: readonly GmailTab[]): boolean =>
  GMAIL_TABS.every((tab) => tabs.includes(tab));

/** By its labels alone: Gmail may show a message of any kind in Primary. */
export const inboxTabOfLabels = (labels: readonly string[]): GmailTab =>
  GMAIL_TABS.find((tab) => labels.includes(`CATEGORY_${tab.toUpperCase()}`)) ?? 'primary';
