/*
 * Builds the list of skills from a public repository out of two constant tables. One holds skills
 * that can be installed and is used only when a revision is known; the other holds skills that are
 * shown with the reason why they cannot run. The list is put together anew on each call, so it
 * follows whatever revision is set at that moment.
 */
import type { SkillCatalogItem } from '#shared/schemas/skillCatalog.ts';
import { SKILLS_REPO, skillsRevision } from '../skillsRepository.ts';

const published = {
  source: 'anthropic',
  publisher: 'Anthropic',
  license: 'Apache-2.0',
} as const;

/** Instructions that are fetched when they are installed; by their folder in the repository. */
const fetched: Record<string, Omit<SkillCatalogItem, 'id' | keyof typeof published>> = {
  'internal-comms': {
    name: 'Internal Communications',
    category: 'communication',
    tags: ['updates', 'newsletter', 'team'],
    description: 'Write status updates, newsletters, FAQs and incident reports for the people you work with.',
  },
  'doc-coauthoring': {
    name: 'Document Co-Authoring',
    category: 'writing',
    tags: ['documents', 'drafting', 'review'],
    description: 'Write a longer document together, from gathering the context to testing it on readers.',
  },
  'brand-guidelines': {
    name: 'Brand Guidelines',
    category: 'writing',
    tags: ['brand', 'design', 'style'],
    description: 'An example of brand colours and typography as a skill, to adapt to your own brand.',
  },
  'theme-factory': {
    name: 'Theme Factory',
    category: 'communication',
    tags: ['design', 'slides', 'themes'],
    description: 'Give slides, documents and pages one consistent set of colours and fonts.',
  },
  'frontend-design': {
    name: 'Web Page Design',
    category: 'coding',
    tags: ['web', 'design', 'html'],
    description: 'Design web pages with a character of their own.',
  },
};

/**
 * These carry no path or revision, as there is nothing to fetch, and are listed whether or not a
 * revision is known.
 */
const unsupported: readonly SkillCatalogItem[] = [
  {
    ...published,
    id: 'anthropic/slack-gif-creator',
    name: 'Slack GIF Creator',
    tier: 'unsupported',
    category: 'communication',
    tags: ['gif', 'slack', 'animation'],
    hasScripts: true,
    description: 'Make animated GIFs in the sizes that Slack accepts.',
    unsupportedReason: 'This skill draws with Python programs, which Tavrin does not run.',
  },
  {
    ...published,
    id: 'anthropic/webapp-testing',
    name: 'Web App Testing',
    tier: 'unsupported',
    category: 'coding',
    tags: ['testing', 'browser', 'web'],
    hasScripts: true,
    description: 'Test a web application on your computer in a real browser.',
    unsupportedReason: 'This skill needs a command line and Python programs, which Tavrin does not run.',
  },
];

/** Skills of a public repository. Those to fetch are offered once a commit is named to fetch them from. */
export function bundledSkillCatalog(): SkillCatalogItem[] {
  // An undefined or empty revision counts as none, and the result is then the two unsupported
  // entries alone.
  const sourceRevision = skillsRevision();
  // The key serves twice: "theme-factory" gives the id "anthropic/theme-factory" and the path
  // "skills/theme-factory/SKILL.md". Renaming a key therefore changes both.
  const offered = Object.entries(sourceRevision ? fetched : {}).map(([folder, skill]) => ({
    ...published,
    ...skill,
    id: `anthropic/${folder}`,
    repo: SKILLS_REPO,
    path: `skills/${folder}/SKILL.md`,
    sourceRevision,
  }));
  // With a revision that makes seven entries, the five installable ones first.
  return [...offered, ...unsupported];
}
