import { and, eq, inArray } from 'drizzle-orm';
import { z } from 'zod';
import { agents, artifacts, getDb, playbooks } from '#main/db/index.ts';
import { todoOfChat } from '#main/tools/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import type { TurnDocument } from '../material/documents.ts';
import { idsOfType, type PromptRequest } from '../material/PromptRequest.ts';
import { excerpt } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

const INCOGNITO =
  'This chat is incognito: you cannot remember anything of it. Only documents that the owner asks for stay.';

/** What the owner is looking at, whom and what the message brings, and what it must not go on without. */
export function surroundingsLayer({ request, material, isNew }: PromptDraft): string {
  const lines = [
    request.task.incognito && isNew(INCOGNITO) && INCOGNITO,
    todo(request),
    openDocument(request),
    ...mentions(request),
    givenDocuments(material.documents),
    review(request),
  ].filter(Boolean);
  return lines.length > 0 ? `# Where this message comes from\n${lines.join('\n')}` : '';
}

/** Closed beside the last words, it costs no question of its own. */
function todo({ task: { type, workspaceId, sessionId } }: PromptRequest): string {
  const open = type === 'chat' && sessionId && todoOfChat(workspaceId, sessionId);
  return open
    ? `This chat is for the to-do "${oneLine(open.title)}" [id:${open.id}]. Once its work is truly done, write your closing words and in the same answer call \`update_todo\` with the status "done". Leave it open while anything of it is missing.`
    : '';
}

function openDocument({ task: { pageContext, workspaceId } }: PromptRequest): string {
  if (pageContext?.entityType !== 'artifact' || !pageContext.entityId) return '';
  const document = getDb()
    .select({ name: artifacts.name, type: artifacts.type })
    .from(artifacts)
    .where(and(eq(artifacts.id, pageContext.entityId), eq(artifacts.workspaceId, workspaceId)))
    .get();
  return document
    ? `The owner has this document open; "this document" means it: "${oneLine(document.name)}" [id:${pageContext.entityId}] (${document.type})`
    : '';
}

/** Documents and knowledge files that are named have layers of their own. */
function mentions(request: PromptRequest): string[] {
  const { workspaceId } = request.task;
  const find = (kind: 'agent' | 'playbook', table: typeof agents | typeof playbooks): string[] => {
    const ids = idsOfType(request, kind);
    if (ids.length === 0) return [];
    return getDb()
      .select({ id: table.id, name: table.name, description: table.description })
      .from(table)
      .where(and(inArray(table.id, ids), eq(table.workspaceId, workspaceId)))
      .all()
      .map(
        ({ id, name, description }) =>
          `The owner names the ${kind} "${oneLine(name)}" [id:${id}]${description && ` — ${excerpt(description, 160)}`}`,
      );
  };
  return [...find('agent', agents), ...find('playbook', playbooks)];
}

/** A message such as "Log this" does not say which of the documents was handed over with it. */
function givenDocuments(documents: readonly TurnDocument[]): string {
  const given = documents
    .filter(({ why }) => why === 'mentioned')
    .map(({ name }) => `"${excerpt(name, 80)}"`);
  return given.length > 0 ? `The owner gave you ${given.join(', ')} for this: read them first.` : '';
}

const ReviewSchema = z.object({ question: z.string().min(1), options: z.array(z.string()).default([]) });

/** Some commands of the owner come with a question that must be asked before anything follows from the work. */
function review({ task }: PromptRequest): string {
  const { data } = ReviewSchema.safeParse(task.requiredReview);
  if (!data) return '';
  const options = data.options.length > 0 ? ` Its options: ${JSON.stringify(data.options)}.` : '';
  return `When your result is ready, call \`request_review\` with exactly this question and wait for the answer before you act on it: "${data.question}"${options}`;
}
