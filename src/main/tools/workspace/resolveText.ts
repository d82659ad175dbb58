import { and, eq } from 'drizzle-orm';
import { artifacts, getDb } from '#main/db/index.ts';
import { artifactText } from '../search/artifactText.ts';

const ID_PATTERN = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** The text that an argument means: that of a document by its id, or the argument itself. */
export function resolveText(
  value: string,
  workspaceId: string,
): { text: string; label: string } | { error: string } {
  if (!ID_PATTERN.test(value)) return { text: value, label: 'inline' };
  const document = getDb()
    .select()
    .from(artifacts)
    .where(and(eq(artifacts.id, value), eq(artifacts.workspaceId, workspaceId)))
    .get();
  if (!document) return { error: `Artifact not found: ${value}` };
  return { text: artifactText(document), label: document.name };
}
