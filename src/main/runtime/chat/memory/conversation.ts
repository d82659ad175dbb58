import { createLogger } from '#main/log/index.ts';
import { isProvided } from '#main/contracts/service.ts';
import { extractIntoGraph, knowledgeCore } from '#main/knowledge/index.ts';
import { getKnowledgeFlag } from '#main/lib/index.ts';
import { resolveModelForTask, withinBudget } from '#main/models/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { conversationKnowledge } from '#main/contracts/conversationKnowledge.ts';

const log = createLogger('memory-summarizer');

/** A line that only looks like the next turn is indented, or a quoted mail could speak as the owner. */
const withoutTurnMarks = (content: string): string => content.replaceAll(/^(?=(?:User|Assistant):)/gm, ' ');

export const writeConversation = (messages: readonly { role: string; content: string }[]): string =>
  messages
    .map(({ role, content }) => `${role === 'user' ? 'User' : 'Assistant'}: ${withoutTurnMarks(content)}`)
    .join('\n\n');

/** A chat that the owner holds on the private route. Nothing of it may go to another model. */
export interface ChatPrivacy {
  isPrivate?: boolean;
}

/** Null when there is none, or when the month's budget leaves no room for a call that nobody asked for. */
export const memoryModel = (workspaceId: string, { isPrivate }: ChatPrivacy): string | null =>
  withinBudget(workspaceId)
    ? resolveModelForTask('memory_extraction', {
        workspaceId,
        modelOverride: isPrivate ? TAVRIN_PRIVATE : null,
      })
    : null;

/** Files the conversation in the knowledge base and draws claims from it, unless it stands there already. */
export async function maybeExtractFromExchange(
  workspaceId: string,
  sessionId: string,
  conversation: string,
  assistantMessageId?: string,
): Promise<void> {
  if (!getKnowledgeFlag(workspaceId, 'knowledge.dualWrite')) return;
  const source = { workspaceId, content: conversation };
  try {
    const { sourceId, deduped } = knowledgeCore.captureSource({
      ...source,
      kind: 'chat_exchange',
      metadata: {
        sessionId,
        ...(assistantMessageId && { messageId: assistantMessageId }),
        capturedBy: 'memory-summarizer',
      },
    });
    if (deduped) return;
    await extractIntoGraph({ ...source, sourceId, sourceKind: 'chat_exchange' }).catch((err: unknown) =>
      log.warn({ err, sessionId }, 'Knowledge extraction failed (non-fatal)'),
    );
  } catch (err) {
    log.warn({ err, sessionId }, 'maybeExtractFromExchange: source capture failed (non-fatal)');
  }
}

/** Adds to the workspace's memory as a text, and distils it when enough has gathered. */
export async function growMemory(
  workspaceId: string,
  { text, source, time }: { text: string; source: string; time: string },
): Promise<void> {
  if (!isProvided(conversationKnowledge)) return;
  conversationKnowledge.appendEpisodic(workspaceId, text, source, time);
  try {
    await conversationKnowledge.maybeDistill(workspaceId);
  } catch (err) {
    log.warn({ err, workspaceId }, 'Auto-distillation check failed (non-fatal)');
  }
}
