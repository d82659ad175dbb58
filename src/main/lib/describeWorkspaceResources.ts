import { and, desc, eq } from 'drizzle-orm';
import { connections, getDb, knowledgeDocs, playbooks } from '#main/db/index.ts';

/** Of each kind: a prompt should name what matters, not everything. */
const NAMED = 30;

/** What the workspace has, by name, so that instructions use the owner's own terms. Null when it has nothing. */
export function describeWorkspaceResources(workspaceId: string): string | null {
  const db = getDb();
  const sections = {
    // Connections belong to the account, whatever workspace their row names.
    Connections: db
      .select({ name: connections.name, about: connections.description })
      .from(connections)
      .orderBy(connections.name)
      .limit(NAMED)
      .all(),
    Playbooks: db
      .select({ name: playbooks.name, about: playbooks.description })
      .from(playbooks)
      .where(and(eq(playbooks.workspaceId, workspaceId), eq(playbooks.listed, true)))
      .orderBy(desc(playbooks.lastModified))
      .limit(NAMED)
      .all(),
    'Knowledge documents': db
      .select({ name: knowledgeDocs.title, about: knowledgeDocs.folder })
      .from(knowledgeDocs)
      .where(and(eq(knowledgeDocs.workspaceId, workspaceId), eq(knowledgeDocs.active, true)))
      .orderBy(desc(knowledgeDocs.updatedAt))
      .limit(NAMED)
      .all(),
  };
  const text = Object.entries(sections)
    .filter(([, named]) => named.length > 0)
    .map(([title, named]) => `### ${title}\n${named.map(line).join('\n')}`)
    .join('\n\n');
  return text || null;
}

function line({ name, about }: { name: string; about: string | null }): string {
  const short = about?.split('\n', 1)[0]?.slice(0, 120).trim();
  return short ? `- ${name}: ${short}` : `- ${name}`;
}
