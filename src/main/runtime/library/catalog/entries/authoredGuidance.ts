/*
 * Puts together a constant list of eleven catalog entries, each joining a few searchable facts
 * with a full instruction text imported from one of three sibling modules. The texts are part of
 * the program, so no entry names a repository, path or revision, unlike the fetched skills of the
 * bundled catalog. The module a text comes from does not decide its category: the three from the
 * records module are filed under "custom" and "data". A new skill needs its text exported there
 * and an entry here with an id of its own.
 */
import type { SkillCatalogItem } from '#shared/schemas/skillCatalog.ts';
import { emailDrafting, jobDescriptions, meetingNotes, seoOptimizer } from './communicationInstructions.ts';
import { expenseReports, invoices, promptEngineer } from './recordsInstructions.ts';
import { businessReports, contractReview, humanizeWriting, proposals } from './writingInstructions.ts';

/**
 * Spread first into each entry, so a field that an entry sets itself would win over the one here;
 * at present none does. The entry "tavrin/invoices", for example, ends up with these four fields
 * plus its own id, name, category, tags, description and instructions. A change here reaches all
 * eleven entries at once. The const assertion keeps the tier typed as the literal "guidance";
 * without it the type would widen to string, which a field that takes only certain literals
 * refuses.
 */
const guidance = {
  source: 'tavrin',
  publisher: 'Tavrin',
  tier: 'guidance',
  license: 'Tavrin',
} as const;

/** Instructions alone, which come with Tavrin. */
export const TAVRIN_AUTHORED_GUIDANCE: readonly SkillCatalogItem[] = [
  {
    ...guidance,
    id: 'tavrin/humanize-writing',
    name: 'Humanize Writing',
    category: 'writing',
    tags: ['writing', 'editing', 'tone'],
    description: 'Rewrite AI-sounding drafts into clear, natural, human prose.',
    instructions: humanizeWriting,
  },
  {
    ...guidance,
    id: 'tavrin/seo-optimizer',
    name: 'SEO Optimizer',
    category: 'communication',
    tags: ['seo', 'marketing', 'content'],
    description:
      'Optimize content for search — keywords, titles, meta, and structure — without hurting readability.',
    instructions: seoOptimizer,
  },
  {
    ...guidance,
    id: 'tavrin/prompt-engineer',
    name: 'Prompt Engineer',
    category: 'custom',
    tags: ['prompts', 'meta', 'instructions'],
    description: 'Write effective prompts and agent/skill instructions with clear structure and examples.',
    instructions: promptEngineer,
  },
  {
    ...guidance,
    id: 'tavrin/meeting-notes',
    name: 'Meeting Notes',
    category: 'communication',
    tags: ['meetings', 'summary', 'notes'],
    description:
      'Turn raw notes or transcripts into a clean summary with decisions and owner-tagged action items.',
    instructions: meetingNotes,
  },
  {
    ...guidance,
    id: 'tavrin/proposals',
    name: 'Proposals',
    category: 'writing',
    tags: ['proposals', 'sales', 'sow'],
    description:
      'Draft persuasive client proposals and statements of work with clear scope, pricing, and next steps.',
    instructions: proposals,
  },
  {
    ...guidance,
    id: 'tavrin/business-reports',
    name: 'Business Reports',
    category: 'writing',
    tags: ['reports', 'status', 'executive'],
    description:
      'Write clear status, project, and executive reports — BLUF summary, metrics, risks, next steps.',
    instructions: businessReports,
  },
  {
    ...guidance,
    id: 'tavrin/email-drafting',
    name: 'Email Drafting',
    category: 'communication',
    tags: ['email', 'communication', 'writing'],
    description:
      'Write professional, effective emails — requests, follow-ups, announcements — with clear asks.',
    instructions: emailDrafting,
  },
  {
    ...guidance,
    id: 'tavrin/job-descriptions',
    name: 'Job Descriptions',
    category: 'communication',
    tags: ['hr', 'hiring', 'recruiting'],
    description: 'Write clear, inclusive job descriptions that attract the right candidates.',
    instructions: jobDescriptions,
  },
  {
    ...guidance,
    id: 'tavrin/invoices',
    name: 'Invoices',
    category: 'data',
    tags: ['invoice', 'finance', 'billing'],
    description: 'Create clear, professional invoices with line items, totals, and payment terms.',
    instructions: invoices,
  },
  {
    ...guidance,
    id: 'tavrin/expense-reports',
    name: 'Expense Reports',
    category: 'data',
    tags: ['expenses', 'finance', 'reimbursement'],
    description:
      'Summarize and organize expenses with categories, subtotals, and flags for missing receipts.',
    instructions: expenseReports,
  },
  {
    ...guidance,
    id: 'tavrin/contract-review',
    name: 'Contract Review',
    category: 'writing',
    tags: ['legal', 'contracts', 'review'],
    description:
      'Review contracts in plain language — summarize terms, flag risky clauses (not legal advice).',
    instructions: contractReview,
  },
];
