/** Which of Gmail's tabs the room reads: those that the owner chose, if the mailbox has tabs at all. */
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { GmailTab } from '#shared/email/gmailTabs.ts';
import { INBOX_DEFAULT_TABS, INBOX_GMAIL_TABS, normalizeInboxTabs } from '#shared/inbox/index.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { gmailInboxTransport, type InboxTransport } from './transport.ts';

const log = createLogger('inbox');

export const INBOX_TABS_KEY = 'inbox.gmailTabs';
const SHOWN_MAX_AGE_MS = 3_600_000;

/** By mailbox. */
const shownTabs = new Map<string, { tabs: GmailTab[] | null; at: number }>();

export function inboxChosenTabs(workspaceId: string): readonly GmailTab[] {
  let chosen: GmailTab[] = [];
  try {
    chosen = normalizeInboxTabs(JSON.parse(getSetting(workspaceId, INBOX_TABS_KEY) ?? '{}').tabs);
  } catch (err) {
    log.warn({ err, workspaceId }, 'The choice of Gmail tabs could not be read');
  }
  return chosen.length > 0 ? chosen : INBOX_DEFAULT_TABS;
}

export function storeInboxChosenTabs(workspaceId: string, tabs: readonly GmailTab[]): void {
  upsertSetting(workspaceId, INBOX_TABS_KEY, JSON.stringify({ tabs: normalizeInboxTabs(tabs) }));
}

/** As last heard: empty when the mailbox uses no tabs, null when unknown. */
export function inboxTabsShown(workspaceId: string): GmailTab[] | null {
  const mailbox = activeMailbox(workspaceId);
  return (mailbox && shownTabs.get(mailbox.id)?.tabs) ?? null;
}

export const inboxReadTabs = (workspaceId: string): readonly GmailTab[] =>
  inboxTabsShown(workspaceId)?.length === 0 ? INBOX_GMAIL_TABS : inboxChosenTabs(workspaceId);

/** Asks Gmail unless it has answered lately. When it fails to answer, the last answer stands. */
export async function checkInboxTabsShown(
  workspaceId: string,
  transport: InboxTransport = gmailInboxTransport,
  { force = false } = {},
): Promise<GmailTab[] | null> {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox) return null;
  const known = shownTabs.get(mailbox.id);
  if (known && !force && Date.now() - known.at < SHOWN_MAX_AGE_MS) return known.tabs;
  try {
    const tabs = await transport.tabsShown(mailbox.connectionId);
    shownTabs.set(mailbox.id, { tabs, at: Date.now() });
    return tabs;
  } catch (err) {
    log.warn({ err, workspaceId }, 'Gmail did not say which tabs it shows');
    return known?.tabs ?? null;
  }
}

/** They are the tabs among which the owner chooses. */
export async function inboxGmailTabs(workspaceId: string) {
  const shown = await checkInboxTabsShown(workspaceId);
  return {
    tabs: [...inboxReadTabs(workspaceId)],
    shown,
    account: activeMailbox(workspaceId)?.account ?? null,
  };
}
