/** Plays the drafter and the reviewer of a proposal, from the data of each stage. */
import type { ModelRequest } from '../modelStandIns.ts';

interface Requirement {
  id: string;
  text: string;
  locator: string;
}

/**
 * One shape serves four stages, and the fields that are there tell them apart: knownRequirements
 * for reading, sectionsToWrite for writing, a draft in one string for the review, and a draft in
 * sections for the repair.
 */
interface Payload {
  title: string;
  solicitation: string;
  companyMaterial: string;
  knownRequirements?: Requirement[];
  requirements?: Requirement[];
  sectionsToWrite?: string[];
  draft?: string | { heading: string; markdown: string }[];
}

const OUTLINE = ['Executive Summary', 'Technical Approach', 'Qualifications', 'Compliance Matrix', 'Price'];
const OPEN = '[NEEDS CONFIRMATION]';
/** The first draft makes it up, so that there is something to review and to repair. */
const BOAST = 'We are the leading supplier in the state.';

function reading({ solicitation, knownRequirements = [] }: Payload) {
  // Cuts after a full stop with white space behind it and at line breaks, then drops list marks.
  // “The sign must be lit. Bids are due May 4.” gives one requirement and one deadline; a sentence
  // with both words would be in both lists.
  const sentences = solicitation.split(/(?<=\.)\s+|\n/).map((sentence) => sentence.replace(/^[-*\s]+/, ''));
  // The comparison is letter for letter, so a known requirement in other words comes back as new.
  // Deadlines do not pass through it.
  const isNew = (sentence: string) => !knownRequirements.some(({ text }) => text === sentence);
  return {
    requirements: sentences
      .filter((sentence) => /\b(?:shall|must)\b/.test(sentence) && isNew(sentence))
      .map((text) => ({ text, mandatory: true, quote: text })),
    deadlines: sentences
      .filter((sentence) => /\bdue\b/.test(sentence))
      .map((text) => ({ text, quote: text })),
    gaps: ['Your price'],
    outline: OUTLINE.map((heading) => ({ heading, purpose: `The ${heading.toLowerCase()}.` })),
  };
}

function section(heading: string, { title, companyMaterial, requirements = [] }: Payload): string {
  // Only the first paragraph counts, and in it the lines with a label: “Founded: 1998” is a fact,
  // “# About: us” is not. Without such a line, Qualifications asks for confirmation instead.
  const facts = companyMaterial.split('\n\n')[0]?.match(/^[^#\n:]+: .+$/gm) ?? [];
  switch (heading) {
    case 'Executive Summary':
      return `This proposal answers “${title}”. It describes how we propose to do the work, what qualifies us, and where each requirement is answered. ${BOAST}`;
    case 'Technical Approach':
      return `We propose to work in three phases, each accepted by your project lead before the next begins.\n\n### Phases\n\n1. **Survey.** We confirm the scope on site.\n2. **Pilot.** We deliver a first part and test it with your staff.\n3. **Roll-out.** We complete the work and train its users.\n\n### Schedule\n\nThe start date and the length of each phase: ${OPEN}.`;
    case 'Qualifications':
      return (
        facts.map((fact) => `- ${fact}`).join('\n') || `Our products, certifications and past work: ${OPEN}.`
      );
    case 'Compliance Matrix': {
      // A bar inside a requirement would end its table cell early, so “a|b” becomes “a/b”.
      const rows = requirements.map(({ text }) => `| ${text.replaceAll('|', '/')} | ${OPEN} |`);
      return ['| Requirement | Response |', '| --- | --- |', ...rows].join('\n');
    }
    // Price comes here, and so does a heading that the outline does not have.
    default:
      return `Our price for the work as described: ${OPEN}.`;
  }
}

function answerOf(payload: Payload): object {
  const { knownRequirements, requirements = [], sectionsToWrite, draft = [] } = payload;
  // An empty list is truthy, so a first reading with nothing known yet comes here too. The test
  // has to stay ahead of the others, which would take such a payload for a later stage.
  if (knownRequirements) return reading(payload);
  if (sectionsToWrite) {
    // The requirements are listed only in the Compliance Matrix, so they are cited only when that
    // section is written.
    const answered = sectionsToWrite.includes('Compliance Matrix') ? requirements : [];
    return {
      sections: sectionsToWrite.map((heading) => ({ heading, markdown: section(heading, payload) })),
      citations: answered.map(({ id, locator }) => ({ requirementId: id, locator })),
    };
  }
  if (typeof draft === 'string') {
    const message = `Executive Summary: “${BOAST}” is not in the company material.`;
    return draft.includes(BOAST)
      ? { verdict: 'repair', issues: [{ severity: 'blocking', message }] }
      : { verdict: 'pass' };
  }
  // Sends back just the sections that hold the boast. section() puts it in once, so replacing the
  // first match is enough for the next review to pass.
  const boasting = draft.filter(({ markdown }) => markdown.includes(BOAST));
  return {
    sections: boasting.map(({ heading, markdown }) => ({ heading, markdown: markdown.replace(BOAST, '') })),
  };
}

export function answerAboutProposal({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  // The data is one line of JSON within a longer prompt, known by its first key and by
  // solicitationLimits. A prompt without such a line gives undefined.
  const data = /^\{"title":.*"solicitationLimits":.*\}$/m.exec(prompt)?.[0];
  return data && JSON.stringify(answerOf(JSON.parse(data) as Payload));
}
