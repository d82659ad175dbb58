/*
 * Designs a room from the owner's sentence by fixed rules, and also answers for a teammate's
 * profile, its capabilities and the guardrails. answerAsRoomDesigner tells these tasks apart by a
 * phrase in the whole request, since the prompt holds only the material to work on. For a room, up
 * to two words of the sentence become the subject, which runs through its name, handle, goal and
 * first task. The guardrails come back as plain text, the other answers as JSON.
 */
import type { ModelRequest } from '../modelStandIns.ts';

const FILLERS = new Set(
  'about after each every from have help keep look that them this track watch what with'.split(' '),
);

const capitalised = (word: string) => word.charAt(0).toUpperCase() + word.slice(1);

const GMAIL = {
  key: 'gmail',
  label: 'Gmail',
  integrationId: 'google-workspace',
  required: true,
  rationale: 'The work arrives by mail.',
};

const QUICKBOOKS = {
  key: 'quickbooks',
  label: 'QuickBooks',
  integrationId: 'quickbooks',
  access: 'write',
  required: true,
  rationale: 'Approved expenses are posted there.',
};

/**
 * Spread last into the responsibility, so its sources, cadence and first task replace those set
 * before. The task holds the words of the priceCheck script, which can then play the job.
 */
const PRICE_CHECK = {
  sourceRequirements: [
    {
      key: 'browser',
      label: 'Browser',
      integrationId: 'browser',
      required: true,
      rationale: 'The prices stand on the shop’s website.',
    },
  ],
  cadence: { mode: 'interval', description: 'Every hour' },
  firstTask: 'Price check.',
};

/** A room named after the owner's sentence. It needs an account only when that speaks of a shop's prices or of mail or QuickBooks. */
function proposalFor(intent: string) {
  // With line breaks turned into spaces, the pattern for prices and a shop also matches across
  // what were two lines.
  const sentence = intent.replaceAll(/\s+/g, ' ').trim();
  // “Keep track of late invoices” leaves “late” and “invoices”, which gives “Late Invoices Desk”
  // and “#late-invoices”. Words under four letters do not match, so the fillers need not list
  // them.
  const words = (sentence.toLowerCase().match(/[a-z]{4,}/g) ?? [])
    .filter((word) => !FILLERS.has(word))
    .slice(0, 2);
  // The subject has two words at most, so the handle has only one space to replace.
  const subject = words.join(' ') || 'new work';
  // Used twice below: as a capability and, unless the sentence speaks of mail, as the source. When
  // it names both, Gmail is the source and QuickBooks stays a capability.
  const books = /quickbooks/i.test(sentence) ? [QUICKBOOKS] : [];
  return {
    name: `${subject.split(' ').map(capitalised).join(' ')} Desk`,
    roomHandle: `#${subject.replace(' ', '-')}`,
    description: sentence,
    goalText: `Nothing about ${subject} is missed, and every open point has a next step.`,
    guardrailsText: 'Ask before anything is sent.\nName the source of every figure.',
    crew: [
      {
        name: 'Mara',
        role: `keeps on top of ${subject}`,
        goal: sentence,
        rationale: 'Someone has to read what comes in and prepare the answers.',
      },
    ],
    existingAgents: [],
    responsibilities: [
      {
        title: `Review ${subject}`,
        purpose: sentence,
        accountableAgent: 'Mara',
        requiredCapabilities: [
          {
            key: 'room-work-items',
            label: 'Room work items',
            integrationId: null,
            access: 'write',
            rationale: 'Saves what it finds.',
          },
          ...books,
        ],
        sourceRequirements: /\b(?:e-?|g)?mails?\b/i.test(sentence) ? [GMAIL] : books,
        cadence: { mode: 'manual', description: 'Run when asked' },
        firstTask: `List what is open about ${subject}, and prepare the most urgent answer.`,
        successEvidence: ['Every open point has a card'],
        ...(/prices?\b.*\bshop/i.test(sentence) && PRICE_CHECK),
      },
    ],
    criteriaGuideline:
      'A deadline within two weeks matters.\nA customer who waits matters.\nAdvertising does not.',
    firstWorkflowIntent: `List what is open about ${subject}.`,
    classification: 'program',
    pipelineShaped: false,
  };
}

/**
 * Only the description depends on the intent, and it is cut to 400 characters.
 */
const profileFor = (intent: string) => ({
  name: 'Room Teammate',
  role: 'Operations',
  description: intent.slice(0, 400),
  writingStyle: 'brief and friendly',
  riskTolerance: 'low',
});

/**
 * The same for a teammate of any room.
 */
const CAPABILITIES = {
  tools: [],
  permissions: [],
  memory: ['Name the source of every figure.', 'Leave the sending to the owner.'],
  planApproval: 'auto',
  preferredModel: null,
  outputLength: 'concise',
  citationPolicy: 'when_available',
};

/** Drafts a room, its teammates and its guardrails. Nothing for other questions. */
export function answerAsRoomDesigner({
  prompt,
  body,
}: Pick<ModelRequest, 'prompt' | 'body'>): string | undefined {
  const asked = JSON.stringify(body);
  if (asked.includes('a standing workspace where a user and an AI crew'))
    return JSON.stringify(proposalFor(prompt));
  if (asked.includes('produce a detailed agent profile')) return JSON.stringify(profileFor(prompt));
  if (asked.includes('You are an AI agent capabilities analyst')) return JSON.stringify(CAPABILITIES);
  if (!asked.includes('write guardrails for an automated program')) return undefined;
  // What follows the marker is the draft. Without the marker a single rule takes its place, and in
  // both cases the rule about asking first is added as the last line.
  const draft = prompt.split('Draft guardrails to improve:\n')[1] ?? 'Name the source of every figure.';
  return `${draft}\nAsk me before anything is sent or paid.`;
}
