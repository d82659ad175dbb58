const MAX_CHARS = 600;
const TASK = 'Do the work now using my connected tools where they help, then tell me what you did.';

interface AskedTodo {
  title: string;
  description?: string | null;
  dueDate?: string | null;
}

const ask = (title: string) => `Help me complete this to-do: "${title}".`;

/** Half a character at the cut would reach the model as a broken one. */
const shortened = (text: string, room: number): string =>
  text.length <= room ? text : `${text.slice(0, Math.max(room - 1, 0)).replace(/[\uD800-\uDBFF]$/, '')}…`;

/** The chat message that asks an agent to do a to-do. A long description gives way, never the task or its date. */
export function todoRunPrompt({ title, description, dueDate }: AskedTodo): string {
  const ending = dueDate ? `It's due ${dueDate}. ${TASK}` : TASK;
  const asked = ask(shortened(title, MAX_CHARS - ask('').length - ending.length - 1));
  const intro = `${asked} Context: `;
  const room = MAX_CHARS - intro.length - ending.length - 1;
  const context = description?.trim();
  return context && room > 1 ? `${intro}${shortened(context, room)} ${ending}` : `${asked} ${ending}`;
}
