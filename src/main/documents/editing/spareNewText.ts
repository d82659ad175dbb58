import type { AgentTask } from '#main/contracts/agents.ts';
import { changedSinceShown } from '#main/tools/index.ts';
import { fieldText } from '#shared/editResult.ts';
import { isRecord } from '#shared/isRecord.ts';

/**
 * The operations without those that would replace a block in which the owner has typed since the agent read it,
 * each with what the agent is told instead. Operations that quote their passage find only what they mean.
 */
export function spareNewText(
  task: AgentTask,
  documentId: string,
  content: string,
  operations: unknown,
): { changed: Map<string, string>; operations: unknown; errors: string[] } {
  const changed = changedSinceShown(task, documentId, content);
  if (changed.size === 0 || !Array.isArray(operations)) return { changed, operations, errors: [] };
  const errors: string[] = [];
  const harmless = (operations as unknown[]).filter((operation) => {
    const id = replacedBlocks(operation).find((replaced) => changed.has(replaced));
    if (id === undefined) return true;
    errors.push(
      `Block "${id}" has been changed since you read it, probably by the owner, so it stays as it is. It now reads ${JSON.stringify(changed.get(id))}. If your change still fits, make it with "replace", quoting the passage.`,
    );
    return false;
  });
  return { changed, operations: harmless, errors };
}

/** Whether an edit can only fail. */
export const isNothingLeft = (operations: unknown, errors: string[]): boolean =>
  errors.length > 0 && Array.isArray(operations) && operations.length === 0;

function replacedBlocks(operation: unknown): string[] {
  if (!isRecord(operation)) return [];
  const { op, id, ids, block, content, children } = operation;
  if (op === 'update_block') {
    const nested = isRecord(block) ? block : {};
    const isRewritten = [content, children, nested.content, nested.children].some((part) => part != null);
    return isRewritten ? [fieldText(id)] : [];
  }
  const isReplacing = op === 'replace_blocks' || op === 'remove_blocks';
  return isReplacing && Array.isArray(ids) ? ids.map(fieldText) : [];
}
