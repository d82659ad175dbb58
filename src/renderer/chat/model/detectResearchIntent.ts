// Matched anywhere in the lower-cased message, so a stem covers its endings.
const DISCOVERY_VERBS = [
  'find',
  'search for',
  'look for',
  'scan for',
  'scan across',
  'gather',
  'round up',
  'pull together',
  'compile a list',
  'discover',
  'surface',
  'hunt for',
  'dig up',
  'track down',
  'source',
  'identify',
];
// Plurals need no entry of their own.
const DISCOVERY_TARGETS = [
  'rfp',
  'rfq',
  'grant',
  'solicitation',
  'tender',
  'opportunit',
  'vendor',
  'supplier',
  'lead',
  'prospect',
  'competitor',
  'paper',
  'study',
  'studies',
  'article',
  'listing',
  'candidate',
  'job',
  'dataset',
  'source',
];
const COMPREHENSIVENESS_CUES = [
  'all of',
  'every ',
  'comprehensive',
  'exhaustive',
  'across sources',
  'across the web',
  'as many as',
  'a complete list',
  'a full list',
  'anything you can find',
  'everything you can find',
];
const EXISTENCE_RE = /\b(?:what|which|any)\b[^.?!]*\b(?:are there|available|out there|exist|can you find)\b/i;

interface ResearchIntent {
  isResearch: boolean;
  reason?: 'discovery_verb_and_target' | 'comprehensiveness_cue' | 'existence_question';
}

/** Whether a message reads like a request to discover things. Cheap enough for every keystroke. */
export function detectResearchIntent(message: string | null | undefined): ResearchIntent {
  const text = (message ?? '').toLowerCase();
  const has = (words: string[]) => words.some((word) => text.includes(word));
  if (!has(DISCOVERY_TARGETS)) return { isResearch: false };
  if (has(DISCOVERY_VERBS)) return { isResearch: true, reason: 'discovery_verb_and_target' };
  if (has(COMPREHENSIVENESS_CUES)) return { isResearch: true, reason: 'comprehensiveness_cue' };
  if (EXISTENCE_RE.test(text)) return { isResearch: true, reason: 'existence_question' };
  return { isResearch: false };
}
