import type { SetupCardStep } from '#shared/feed/index.ts';

interface StepCopy {
  title: string;
  statusChip: string;
  what: string | null;
  skipLabel: string;
}

export const STEP_COPY: Record<SetupCardStep, StepCopy> = {
  model_key: {
    title: 'Add a key for an AI model',
    statusChip: 'Setup · first step',
    what: 'Your agents think with a model of Anthropic, OpenAI or Google, which bills you for what they use. One key of any of them is enough, and it stays on this computer.',
    skipLabel: 'Look around first',
  },
  hero: {
    title: 'What should Tavrin find for you?',
    statusChip: 'Setup · 2 min',
    what: null,
    skipLabel: 'Skip setup',
  },
  confirm_facts: {
    title: 'Confirm what you sell',
    statusChip: 'Setup · re-scores the scan',
    what: 'Found while researching your company — confirm what’s right, reject what isn’t. Confirmed facts become your scoring profile.',
    skipLabel: 'Later',
  },
  role: {
    title: 'What’s your role?',
    statusChip: 'Setup · one click',
    what: 'Sharpens what Tavrin suggests and how it writes for you.',
    skipLabel: 'Skip',
  },
  connect_email: {
    title: 'Connect your email',
    statusChip: 'Setup · first inbox review',
    what: 'Ivo reviews your Gmail, clears the noise, and drafts replies to what needs you. Tavrin can also check your calendar and Drive. Nothing sends until you approve it.',
    skipLabel: 'Not now',
  },
  import_notes: {
    title: 'Import your notes',
    statusChip: 'Setup · local folder',
    what: 'Point Tavrin at a notes folder (.md, .txt, .docx, .pdf) — it reads them when relevant and cites what it uses.',
    skipLabel: 'Not now',
  },
  certifications: {
    title: 'Which registrations do you hold?',
    statusChip: 'Setup · 15 pts of every score',
    what: 'Set-aside eligibility can’t be inferred from your website — it’s the one thing only you know.',
    skipLabel: 'Skip — keeps honest defaults',
  },
  deal_band: {
    title: 'What contract sizes are worth your time?',
    statusChip: 'Setup',
    what: 'Replaces the generic value band in scoring.',
    skipLabel: 'Skip',
  },
  geography_runway: {
    title: 'Where can you deliver — and how much runway do you need?',
    statusChip: 'Setup',
    what: null,
    skipLabel: 'Skip',
  },
  digest: {
    title: 'Scan every morning at 7:00?',
    statusChip: 'Setup · last step',
    what: 'Your scoring profile is set — the daily digest will use it. New fits land here and on your funnel.',
    skipLabel: 'Not now',
  },
  first_run: {
    title: 'Finding RFPs that fit you',
    statusChip: 'First search',
    what: null,
    skipLabel: 'Hide',
  },
  tour: {
    title: 'Show me around',
    statusChip: 'Tour · 1 min',
    what: 'A quick look at where things are: the task box, then Rooms, Documents, Knowledge and Studio. Each page also offers to show you around when you first open it.',
    skipLabel: 'Skip tour',
  },
};
