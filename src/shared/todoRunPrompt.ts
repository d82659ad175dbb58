const MAX_CHARS = 600;

interface AskedTodo {
  title: string;
  description?: string | null;
  dueDate?: string | null;
}

/** The chat message that asks an agent to do a to-do. */
export const todoRunPrompt = ({ title, description, dueDate }: AskedTodo): string =>
  [
    `Help me complete this to-do: "${title}".`,
    description?.trim() && `Context: ${description.trim()}`,
    dueDate && `It's due ${dueDate}.`,
    'Do the work now using my connected tools where they help, then tell me what you did.',
  ]
    .filter(Boolean)
    .join(' ')
    .slice(0, MAX_CHARS);
