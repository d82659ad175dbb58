import { and, count, eq, inArray, sql, type SQL } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { readCredentialRow, signedInUser } from '#main/connections/index.ts';
import {
  agents,
  chatMessages,
  chatSessions,
  connections,
  getAppSetting,
  getDb,
  getSetting,
  knowledgeDocs,
  memoryItems,
  playbooks,
  workflowRuns,
} from '#main/db/index.ts';
import { getOnboardingFlag } from '#main/lib/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

const countOf = (table: SQLiteTable, ...conditions: SQL[]): number =>
  getDb()
    .select({ rows: count() })
    .from(table)
    .where(and(...conditions))
    .get()?.rows ?? 0;

export const exists = (table: SQLiteTable, ...conditions: SQL[]): boolean =>
  getDb()
    .select({ one: sql`1` })
    .from(table)
    .where(and(...conditions))
    .limit(1)
    .get() !== undefined;

const hasApiKey = (): boolean =>
  ['anthropic', 'google', 'openai'].some((provider) => Boolean(readCredentialRow(`apikey:${provider}`)));

export function getOnboardingStatus(workspaceId: string) {
  const here = sql`workspace_id = ${workspaceId}`;
  const complete = getSetting(workspaceId, 'onboardingComplete');
  const isFirstLaunch = getAppSetting('hasSeenFirstLaunch') === null;
  return {
    onboardingComplete: complete === 'true',
    isFirstLaunch,
    /** At the first launch and when the owner asks for it again; not for each new workspace. */
    isDue:
      (complete === 'false' || (isFirstLaunch && complete !== 'true')) &&
      !getOnboardingFlag(DEFAULT_WORKSPACE_ID, 'onboarding.fastStart'),
    hasApiKey: hasApiKey(),
    connectionCount: countOf(connections),
    agentCount: countOf(agents, here),
    playbookCount: countOf(playbooks, here, eq(playbooks.listed, true)),
    guidelineCount: countOf(knowledgeDocs, here, eq(knowledgeDocs.folder, KNOWLEDGE_FOLDERS.guidelines)),
  };
}

/** Which of the first steps the owner has taken. */
export function getOnboardingCompletionStatus(workspaceId: string) {
  const here = sql`workspace_id = ${workspaceId}`;
  const chats = getDb()
    .select({ id: chatSessions.id })
    .from(chatSessions)
    .where(eq(chatSessions.workspaceId, workspaceId));
  return {
    'api-key': hasApiKey(),
    connection: exists(connections, eq(connections.status, 'connected')),
    chat: exists(chatMessages, eq(chatMessages.role, 'user'), inArray(chatMessages.sessionId, chats)),
    context: exists(knowledgeDocs, here, eq(knowledgeDocs.active, true)),
    'playbook-run': exists(workflowRuns, here),
    memory: exists(memoryItems, here),
    guideline: exists(knowledgeDocs, here, eq(knowledgeDocs.folder, KNOWLEDGE_FOLDERS.guidelines)),
  };
}

function accountFirstName(): string | null {
  const [word] = signedInUser()?.name?.trim().split(/\s+/) ?? [];
  return word && !word.includes('@') ? word : null;
}

export function getHomeGreeting(hour = new Date().getHours()) {
  const firstName = accountFirstName();
  const time = hour < 12 ? 'morning' : hour < 18 ? 'afternoon' : 'evening';
  return { firstName, greeting: firstName ? `Good ${time}, ${firstName}` : `Good ${time}` };
}
