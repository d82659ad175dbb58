import { eq, inArray, sql } from 'drizzle-orm';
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
import { countRows, getOnboardingFlag, hasRow } from '#main/lib/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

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
    connectionCount: countRows(connections),
    agentCount: countRows(agents, here),
    playbookCount: countRows(playbooks, here, eq(playbooks.listed, true)),
    // The plus has SQLite look up the few of the folder instead of reading the whole knowledge base at the start.
    guidelineCount: countRows(
      knowledgeDocs,
      sql`+workspace_id = ${workspaceId}`,
      eq(knowledgeDocs.folder, KNOWLEDGE_FOLDERS.guidelines),
    ),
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
    connection: hasRow(connections, eq(connections.status, 'connected')),
    chat: hasRow(chatMessages, eq(chatMessages.role, 'user'), inArray(chatMessages.sessionId, chats)),
    context: hasRow(knowledgeDocs, here, eq(knowledgeDocs.active, true)),
    'playbook-run': hasRow(workflowRuns, here),
    memory: hasRow(memoryItems, here),
    guideline: hasRow(knowledgeDocs, here, eq(knowledgeDocs.folder, KNOWLEDGE_FOLDERS.guidelines)),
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
