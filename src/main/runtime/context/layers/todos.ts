import { LAYER_CAPS } from '../limits.ts';
import type { PromptDraft } from './PromptDraft.ts';

/** The owner's to-dos that the turn is about, for agents that cannot read them on demand. */
export function todosLayer({ request, material, budget, items }: PromptDraft): string {
  if (request.loading === 'lazy' || material.todos.length === 0) return '';
  const lines = material.todos.map(({ title, status, priority, dueDate, description, score }) => {
    items.push({ kind: 'todo', name: title, activation: 'smart', ...(score !== undefined && { score }) });
    const facts = [status, priority, dueDate && `due ${dueDate}`].filter(Boolean).join(', ');
    return `- ${title} (${facts})${description && `: ${description}`}`;
  });
  return budget.fit(`# To-dos\n${lines.join('\n')}`, LAYER_CAPS.tasks);
}
