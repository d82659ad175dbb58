export type MentionType = 'agent' | 'artifact' | 'playbook' | 'guideline' | 'context_file' | 'todo' | 'skill';

/** Context that the next message carries. */
export interface Mention {
  type: MentionType;
  id: string;
  name: string;
}

export interface MentionItem extends Mention {
  detail?: string;
}

export interface MentionTrigger {
  type: '@' | '#' | '/';
  /** What was typed after the character, up to the cursor. */
  query: string;
  /** Where the character stands. */
  startIndex: number;
}

/** The pick list that the text at the cursor asks for. */
export function detectMentionTrigger(text: string, cursorPos: number): MentionTrigger | undefined {
  for (let startIndex = cursorPos - 1; startIndex >= 0; startIndex--) {
    const type = text[startIndex];
    if (type === '\n') return undefined;
    if (type !== '@' && type !== '#' && type !== '/') continue;
    // Within a word it is part of a name, as in "@Q1/Q2".
    if (startIndex > 0 && !/\s/.test(text[startIndex - 1] ?? '')) continue;
    const query = text.slice(startIndex + 1, cursorPos);
    return query.includes(' ') ? undefined : { type, query, startIndex };
  }
  return undefined;
}

interface MentionGroup {
  type: MentionType;
  items: MentionItem[];
}

export type MentionCandidates = Record<
  'agents' | 'artifacts' | 'playbooks' | 'guidelines' | 'contextFiles' | 'todos' | 'skills',
  MentionItem[]
>;

/** What fits a query, in the order in which it is listed. Agents alone for "@", unless all kinds share it. */
export function mentionGroups(
  trigger: MentionTrigger['type'],
  query: string,
  candidates: MentionCandidates,
  unifiedMentions = false,
): MentionGroup[] {
  const { agents, artifacts, playbooks, guidelines, contextFiles, todos, skills } = candidates;
  const others: MentionGroup[] = [
    { type: 'artifact', items: artifacts },
    { type: 'playbook', items: playbooks },
    { type: 'guideline', items: guidelines },
    { type: 'context_file', items: contextFiles },
    { type: 'todo', items: todos },
    { type: 'skill', items: skills },
  ];
  const people: MentionGroup = { type: 'agent', items: agents };
  const groups = unifiedMentions ? [...others, people] : trigger === '@' ? [people] : others;
  const sought = query.toLowerCase();
  return groups
    .map(({ type, items }) => ({
      type,
      items: items.filter(({ name }) => name.toLowerCase().includes(sought)),
    }))
    .filter(({ items }) => items.length > 0);
}
