import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import { LAYER_CAPS } from '../limits.ts';
import { excerpt, storedText } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

interface Remembered extends Pick<LoadedContextItem, 'kind' | 'id' | 'reason' | 'score'> {
  title: string;
  content: string;
}

const TITLE_CHARS = 40;

/** What the agent knows of the owner and the business from earlier work, each with the id to trace it by. */
export function memoryLayer({ request, material, budget, items }: PromptDraft): string {
  const memories = material.memories
    .filter(({ why }) => request.loading === 'full' || why !== 'relevant')
    .map(({ id, title, content, why, score }): Remembered => {
      const text = storedText(content);
      const isLinked = why === 'linked';
      return {
        id,
        kind: isLinked ? 'agent_memory' : 'memory',
        title: title || excerpt(text, TITLE_CHARS),
        content: text,
        ...(why !== 'always' && { reason: isLinked ? 'linked' : 'semantic' }),
        ...(score !== undefined && { score }),
      };
    });
  const entries: Remembered[] = [
    ...memories,
    ...material.pinned.map(({ id, title, content }) => ({
      id,
      title,
      content,
      kind: 'memory',
      reason: 'linked' as const,
    })),
    ...material.graph.map((unit) => ({ ...unit, kind: 'memory', reason: 'semantic' as const })),
  ];
  if (entries.length === 0) return '';
  const lines = entries.map(({ title, content, ...item }) => {
    items.push({ ...item, name: title, activation: item.reason === 'semantic' ? 'smart' : 'always' });
    // The title of a claim is made from its statement.
    const isRepeated = content.startsWith(title) || item.id?.startsWith('claim:');
    return `- ${isRepeated ? '' : `${title}: `}${excerpt(content, content.length)}`;
  });
  return budget.fit(`# What you remember\n${lines.join('\n')}`, LAYER_CAPS.memory);
}
