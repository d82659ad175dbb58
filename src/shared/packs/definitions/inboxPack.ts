/*
 * Puts the inbox pack together from its seed plans and texts. Two playbooks do the same triage,
 * one as the landing playbook and one as a regular watch. For each, `seeded` supplies the name,
 * form and any trigger from its own plan, and `TRIAGE` adds what they have in common.
 */
import {
  INBOX_TRIAGE_AUTHORING_REQUIREMENTS,
  INBOX_TRIAGE_SEMANTIC_PLAN,
  INBOX_TRIAGE_SUCCESS_CRITERIA,
  INBOX_WATCH_AUTHORING_REQUIREMENTS,
  INBOX_WATCH_SEMANTIC_PLAN,
  TRIAGE_GUIDELINE_TITLE,
} from '../seeds/inboxSeeds.ts';
import type { SolutionPack } from '../solutionPack.ts';
import {
  INBOX_TRIAGE_GUIDELINE,
  INBOX_TRIAGE_INSTRUCTIONS,
  MAILROOM_SCAN_SKILL,
} from '../texts/inboxTexts.ts';
import { seeded } from './seeded.ts';

/**
 * Both playbooks hold these same arrays, so a change made to one in place would reach the other.
 */
const TRIAGE = {
  category: 'operations',
  instructions: INBOX_TRIAGE_INSTRUCTIONS,
  requiredTools: ['gmail_search', 'gmail_read', 'filter_unseen', 'emit_pack_record', 'mark_seen'],
  successCriteria: [...INBOX_TRIAGE_SUCCESS_CRITERIA],
};

/**
 * In the second playbook `description` comes after the spreads, so it replaces the objective that
 * `seeded` took from the plan; descriptions within a pack must differ. Keywords match inside
 * longer words, so 'email' also covers "emails", but "gmail" and "e-mail" do not contain it and
 * need entries of their own.
 */
export const INBOX_PACK: SolutionPack = {
  id: 'email-triage',
  name: 'Inbox Triage',
  tagline: 'See only the emails that need you',
  description:
    'Reads your new Gmail messages and shows the few that need a reply or a decision as cards on Home. It never replies for you.',
  icon: 'inbox',
  category: 'Operations',
  recommendedConnections: ['google-workspace'],
  missionKeywords: ['inbox', 'email', 'e-mail', 'gmail'],
  prerequisites: ['A Google account with Gmail'],
  agents: [
    {
      name: 'Inbox Assistant',
      role: 'Inbox triage',
      description: 'Reads your new mail and shows you the messages that need a reply or a decision.',
      tools: ['google-workspace'],
      riskTolerance: 'low',
    },
  ],
  playbooks: [
    {
      ...seeded(INBOX_TRIAGE_SEMANTIC_PLAN, INBOX_TRIAGE_AUTHORING_REQUIREMENTS),
      ...TRIAGE,
      isLanding: true,
    },
    {
      ...seeded(INBOX_WATCH_SEMANTIC_PLAN, INBOX_WATCH_AUTHORING_REQUIREMENTS),
      ...TRIAGE,
      description:
        'Check for new mail every 30 minutes, and surface what needs a reply or a decision from the owner.',
    },
  ],
  guidelines: [{ name: TRIAGE_GUIDELINE_TITLE, rule: INBOX_TRIAGE_GUIDELINE }],
  skills: [
    {
      name: 'Inbox scan summary',
      description: 'How to word the sender summaries and the closing message of an inbox review.',
      category: 'communication',
      instructions: MAILROOM_SCAN_SKILL,
    },
  ],
  playbookSources: [],
};
