/*
 * Finds the built-in template that shares the most words with a request and renders it as an
 * example for the planner. Both sides become sets of words, each template is scored by their
 * overlap, and the best score must reach the workspace's threshold. A request without usable words
 * ends before any scoring.
 */
import { getSetting } from '#main/db/index.ts';
import { DEFAULT_TEMPLATE_THRESHOLD } from './limits.ts';
import { PLAYBOOK_TEMPLATES, type PlaybookTemplate } from './playbookTemplates.ts';

/**
 * Compared after lowercasing, so entries must be in lower case.
 */
const STOP_WORDS = new Set(
  (
    'a an the and or of for to in on with is are be by as i we my our this that it do create make build can ' +
    'you me us help want need please should would'
  ).split(' '),
);

/** The words that tell what a text is about. */
export const tokenize = (text: string): Set<string> =>
  new Set(
    text
      .toLowerCase()
      .replaceAll(/[^a-z0-9\s]+/g, ' ')
      .split(/\s+/)
      .filter((word) => word.length >= 3 && !STOP_WORDS.has(word)),
  );

/** The share of the shorter side's words that both have: from 0 to 1. */
export function scoreTemplate(
  intentTokens: ReadonlySet<string>,
  { name, templateSearchKeys = [] }: Pick<PlaybookTemplate, 'name' | 'templateSearchKeys'>,
): number {
  const keyTokens = tokenize([...templateSearchKeys, name].join(' '));
  // 'track unpaid invoices' has 3 words and the invoice template 12; they share `unpaid` and
  // `invoices`, so the score is 2 / 3. Dividing by the smaller side keeps long key lists from
  // lowering the score of a short request. Words must be equal: `invoice` does not match
  // `invoices`.
  const smaller = Math.min(keyTokens.size, intentTokens.size);
  return smaller === 0 ? 0 : keyTokens.intersection(intentTokens).size / smaller;
}

export interface TemplateSection {
  templateSection: string;
  templateId: string | null;
  /** The best score, also when it was too low; null when nothing was scored. */
  similarityScore: number | null;
}

/** The built-in template closest to what the owner asks for, as an example of how to plan it. */
export function buildTemplateSection(
  workspaceId: string,
  intent: string,
  templates: readonly PlaybookTemplate[] = PLAYBOOK_TEMPLATES,
): TemplateSection {
  const tokens = tokenize(intent);
  if (tokens.size === 0) return { templateSection: '', templateId: null, similarityScore: null };
  let best: PlaybookTemplate | undefined;
  let similarityScore = 0;
  for (const template of templates) {
    const score = scoreTemplate(tokens, template);
    // A tie keeps the earlier template, and a score of 0 never makes one the best.
    if (score <= similarityScore) continue;
    best = template;
    similarityScore = score;
  }
  if (!best || similarityScore < threshold(workspaceId)) {
    return { templateSection: '', templateId: null, similarityScore };
  }
  return { templateSection: describe(best, similarityScore), templateId: best.id, similarityScore };
}

function threshold(workspaceId: string): number {
  const value = Number.parseFloat(getSetting(workspaceId, 'planner_template_threshold') ?? '');
  // NaN fails both comparisons, so a setting that is no number gives the default, as do 0 and 1.5.
  return value > 0 && value <= 1 ? value : DEFAULT_TEMPLATE_THRESHOLD;
}

function describe({ name, description, instructions, steps }: PlaybookTemplate, score: number): string {
  return [
    `# Closest Exemplar — "${name}"`,
    `This existing template most closely matches the user's intent (similarity ≈ ${score.toFixed(2)}). Use it as a structural reference; deviate when the user asks for something different.`,
    '',
    `Description: ${description}`,
    '',
    'Instructions:',
    instructions,
    ...(steps.length > 0 ? ['Reference steps:'] : []),
    ...steps.map((step, index) => `  ${index + 1}. ${step.name}`),
  ].join('\n');
}
