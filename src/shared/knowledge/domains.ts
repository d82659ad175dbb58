/** What a knowledge base should cover. `icon` is the name of an icon of the window. */
export const KNOWLEDGE_DOMAINS = [
  {
    id: 'organization',
    label: 'Organization',
    description: 'Team structure, roles, and communication channels',
    icon: 'Building2',
  },
  {
    id: 'strategy',
    label: 'Strategy',
    description: 'Vision, OKRs, and strategic priorities',
    icon: 'Target',
  },
  {
    id: 'processes',
    label: 'Processes',
    description: 'Workflows, review cadences, and decision frameworks',
    icon: 'Workflow',
  },
  {
    id: 'domain_knowledge',
    label: 'Domain Knowledge',
    description: 'Technical architecture, product specs, and industry context',
    icon: 'BookOpen',
  },
  {
    id: 'external_intelligence',
    label: 'External Intelligence',
    description: 'Competitor landscape, market research, and regulatory environment',
    icon: 'Globe',
  },
] as const;

export type KnowledgeDomainId = (typeof KNOWLEDGE_DOMAINS)[number]['id'];

const PLACEHOLDER = /\[(?:(?:your|list|describe|add|enter|specify|name) |e\.g\.|details)/i;

/** Whether a text still holds a template's blanks. Ask it of the plain text, not of the stored JSON. */
export const hasPlaceholders = (text: string): boolean => PLACEHOLDER.test(text);

const PLACEHOLDER_CHARS = 80;

/** The first of a plain text's blanks, as in "[Your company name]". */
export function firstPlaceholder(text: string): string | undefined {
  const start = text.search(PLACEHOLDER);
  return start === -1 ? undefined : /^[^\]\n]*\]?/.exec(text.slice(start, start + PLACEHOLDER_CHARS))?.[0];
}
