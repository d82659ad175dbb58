/*
 * Builds a complete proposal from the owner's text alone, without calling a model. The text is
 * tidied once and then clipped to the length of each field, while its main words become the room's
 * name and handle. The result has one teammate and one job that runs when asked, in the same shape
 * as a drafted proposal, so it can go through the same planning.
 */
import type { ProgramRoomProposal } from '#shared/rooms/index.ts';
import { slugify } from '#shared/slugify.ts';
import { EMAIL_INTEGRATION_ID, needsEmailSource, significantWords } from './intentServices.ts';
import { clipText } from './salvageProposal.ts';

/** How a request is put, not what it is about. */
const ASKING_WORDS = new Set(
  'keep watch track monitor find help want need look after make sure every each check please tell review'.split(
    ' ',
  ),
);

/** A plain room made of the owner's own words, for when no model answers usefully. */
export function fallbackProposalFields(intent: string): ProgramRoomProposal {
  // A blank intent is replaced by a general sentence, so the fields clipped from it always have
  // text.
  const said = intent.replaceAll(/\s+/g, ' ').trim() || 'Look after this area of work.';
  const subject = significantWords(said)
    .filter((word) => !ASKING_WORDS.has(word))
    .slice(0, 3);
  const name =
    clipText(subject.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' '), 60) || 'New Room';
  // Cutting at 24 characters can end on a hyphen, which is then removed:
  // "neighbourhood-gardening-grants" is cut to "neighbourhood-gardening-" and ends up as
  // "neighbourhood-gardening".
  const slug = slugify(name).slice(0, 24).replace(/-$/, '');
  // Used for both the teammate and the job's accountable agent; the two must match, because plans
  // link them by name.
  const colleague = 'Robin';
  // The lead-in is 113 characters long, so with up to 450 of the goal the text stays within the
  // 600 that the model is allowed for firstWorkflowIntent, where it is used again.
  const firstTask = `Take a first look at up to 10 recent items and report those that need the owner, each with its source. The goal: ${clipText(said, 450)}`;
  const source = needsEmailSource(said)
    ? { key: 'email', label: 'E-mail', integrationId: EMAIL_INTEGRATION_ID, required: true }
    : { key: 'search', label: 'Public web', integrationId: null, required: false };
  return {
    name,
    roomHandle: slug.length >= 2 && slug !== 'item' ? `#${slug}` : '#new-room',
    description: clipText(said, 200),
    goalText: clipText(said, 300),
    guardrailsText: '',
    crew: [
      {
        name: colleague,
        role: 'looks after this room’s work',
        goal: clipText(said, 400),
        rationale: 'One teammate is enough to begin with.',
      },
    ],
    existingAgents: [],
    responsibilities: [
      {
        title: `Keep on top of ${name}`,
        purpose: clipText(said, 600),
        accountableAgent: colleague,
        requiredCapabilities: [
          {
            key: 'room-work-items',
            label: 'Room work items',
            integrationId: null,
            access: 'write',
            rationale: 'Saves what it finds for your review.',
          },
        ],
        sourceRequirements: [{ ...source, rationale: 'Where new items come from.' }],
        // Nobody has thought about how often, so nothing is spent unasked.
        cadence: { mode: 'manual', description: 'Run when asked' },
        firstTask,
        successEvidence: ['Each item that needs attention is shown with its source and a next step'],
      },
    ],
    criteriaGuideline: '',
    firstWorkflowIntent: firstTask,
  };
}
