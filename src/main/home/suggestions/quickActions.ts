/*
 * Two read-only lists of shortcut cards for Home, as plain data without logic. What a card does
 * lies in `behavior`, told apart by `kind`: `navigate` carries a path, `prefill_chat` the
 * beginning of a message, and `playbook_picker` needs nothing more. Each card has an `id` of its
 * own across both lists, even where two lead to the same place, as `act-first-agent` and
 * `act-create-agent` do.
 */
import type { QuickAction } from '#shared/homepage.ts';

/** For a workspace that has nothing yet. */
export const FIRST_STEPS: readonly QuickAction[] = [
  {
    id: 'act-first-agent',
    icon: 'Users',
    title: 'Create your first agent',
    subtitle: 'Set up an AI assistant for your workspace',
    behavior: { kind: 'navigate', path: '/agents?new=true' },
    category: 'create',
  },
  {
    id: 'act-connect-tools',
    icon: 'Plug',
    title: 'Connect tools',
    subtitle: 'Link GitHub, Slack, and more',
    behavior: { kind: 'navigate', path: '/connections' },
    category: 'integrations',
  },
  {
    id: 'act-explore',
    icon: 'Sparkles',
    title: 'Explore examples',
    subtitle: 'Browse the template marketplace',
    behavior: { kind: 'navigate', path: '/marketplace' },
    category: 'help',
  },
];

/**
 * Cards for a workspace that is already in use. Both `prefill_chat` texts stop in mid-sentence and
 * end in a space: the owner types the rest, and without the space the first word would stick to
 * "about" or "for".
 */
export const EVERYDAY_ACTIONS: readonly QuickAction[] = [
  {
    id: 'act-draft',
    icon: 'FileText',
    title: 'Draft a document',
    subtitle: 'Write with AI assistance',
    behavior: { kind: 'prefill_chat', text: 'Draft a new document about ' },
    category: 'writing',
  },
  {
    id: 'act-run-playbook',
    icon: 'Play',
    title: 'Run a workflow',
    subtitle: 'Do again what you have set up',
    behavior: { kind: 'playbook_picker' },
    category: 'run',
  },
  {
    id: 'act-create-agent',
    icon: 'Users',
    title: 'Create an agent',
    subtitle: 'Build a new AI assistant',
    behavior: { kind: 'navigate', path: '/agents?new=true' },
    category: 'create',
  },
  {
    id: 'act-review-todos',
    icon: 'ListChecks',
    title: 'Review to-dos',
    subtitle: 'See what is still open',
    behavior: { kind: 'navigate', path: '/tasks' },
    category: 'planning',
  },
  {
    id: 'act-new-playbook',
    icon: 'Sparkles',
    title: 'New workflow',
    subtitle: 'Set up work that repeats',
    behavior: { kind: 'navigate', path: '/playbooks?new=true' },
    category: 'create',
  },
  {
    id: 'act-search',
    icon: 'Search',
    title: 'Search workspace',
    subtitle: 'Find anything in your workspace',
    behavior: { kind: 'prefill_chat', text: 'Search my workspace for ' },
    category: 'search',
  },
];
