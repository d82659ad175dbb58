/** The stages that a model works in. Each answer is data: the code puts the draft together and ties it to its evidence. */
import { z } from 'zod';
import { hashJson } from '#main/lib/index.ts';
import { countOf } from '#shared/countOf.ts';
import type { ProposalRequest } from '../request.ts';
import { withReading } from '../sources/evidence.ts';
import { MARKER } from '../../sources/segments.ts';
import type {
  Locator,
  ProposalDraft,
  ProposalEvidence,
  ProposalReview,
  ProposalStageResult,
} from '../stageResults.ts';
import { cleanHeading, headingKey, NEARLY_BLANK, prepareProposalPresentation } from './presentation.ts';
import {
  DRAFT_INSTRUCTIONS,
  REPAIR_INSTRUCTIONS,
  REQUIREMENTS_INSTRUCTIONS,
  REVIEW_INSTRUCTIONS,
  type ProposalRole,
} from './prompts.ts';
import { enforceReview, withinCompanyFacts } from './review.ts';
import { judgment, parseJson } from './stageModel.ts';

export interface Stage {
  request: ProposalRequest;
  stageId: string;
  signal: AbortSignal;
}

type Done = Promise<{ output: ProposalStageResult; costUsd: number }>;

/**
 * Trimmed before it is measured, so a string of blanks fails like an empty one.
 */
const text = z.string().trim().min(1);
/**
 * A list that the model leaves out is read as empty; one with a single malformed item fails the
 * whole answer.
 */
const list = <Item extends z.ZodType>(item: Item) => z.array(item).default([]);

/**
 * The outline is the one part that must be there, with at least one heading that still has a key.
 * Without it writePart would have nothing to write.
 */
const ReadingSchema = z.object({
  requirements: list(z.object({ text, mandatory: z.boolean(), quote: z.string().default('') })),
  deadlines: list(z.object({ text, quote: z.string().default('') })),
  gaps: list(text),
  outline: z.array(z.object({ heading: text.refine(headingKey), purpose: z.string().default('') })).min(1),
});

const SectionsSchema = z.object({
  sections: list(z.object({ heading: text, markdown: text })),
  citations: list(z.object({ requirementId: text, locator: text })),
  knowledgeSourceRefs: list(text),
});

/**
 * An unknown severity counts as blocking, the stricter reading. An unknown verdict has no such
 * fallback and fails the stage.
 */
const VerdictSchema = z.object({
  verdict: z.enum(['pass', 'repair']),
  issues: list(
    z.object({
      severity: z.enum(['blocking', 'advisory']).catch('blocking'),
      requirementId: z.string().nullish(),
      message: text,
    }),
  ),
});

async function ask<Schema extends z.ZodType>(
  stage: Stage,
  role: ProposalRole,
  instructions: string,
  payload: object,
  schema: Schema,
) {
  const { content, costUsd } = await judgment({ ...stage, role, instructions, payload });
  return { answer: parseJson(content, schema), costUsd };
}

/**
 * Gives the form that the model sees and sends back, such as text_segment:3. locatorOf turns it
 * into a locator again.
 */
const nameOf = ({ kind, value }: Locator): string => `${kind}:${value}`;

const requirementsOf = ({ requirements }: ProposalEvidence) =>
  requirements.map(({ id, text: wording, mandatory, locator }) => ({
    id,
    text: wording,
    mandatory,
    locator: nameOf(locator),
  }));

const citationsOf = ({ citations }: ProposalDraft) =>
  citations.map(({ requirementId, locator }) => ({ requirementId, locator: nameOf(locator) }));

/**
 * What drafter and reviewer both get. The template and the owner's instruction are added in
 * briefOf, so whatever is put here reaches the reviewer too.
 */
const materialOf = ({ request }: Stage, evidence: ProposalEvidence) => ({
  title: request.solicitation.title,
  solicitation: evidence.sourceText,
  solicitationLimits: evidence.limitations,
  companyMaterial: evidence.companyMaterial,
});

const briefOf = (stage: Stage, evidence: ProposalEvidence) => ({
  ...materialOf(stage, evidence),
  template: evidence.template,
  ownerInstruction: stage.request.instruction,
});

function planOf(stage: Stage, evidence: ProposalEvidence) {
  const { outline, deadlines, gaps } = evidence;
  return { ...briefOf(stage, evidence), requirements: requirementsOf(evidence), deadlines, gaps, outline };
}

/**
 * The first stage: its evidence, with the outline in it, is what writePart, repairDraft and
 * reviewDraft work from. Requirements already known go to the model along with the brief, and
 * withReading joins its answer to the base.
 */
export async function readRequirements(stage: Stage, base: ProposalEvidence): Done {
  const payload = { ...briefOf(stage, base), knownRequirements: requirementsOf(base) };
  const { answer, costUsd } = await ask(stage, 'drafter', REQUIREMENTS_INSTRUCTIONS, payload, ReadingSchema);
  const entries = answer.outline.map(({ heading, purpose }) => ({
    heading: cleanHeading(heading).heading,
    purpose,
  }));
  // One entry for each heading key. A Map keeps the place of the first and the value of the last,
  // so A, B, A gives the second A, then B. Section lookups later go by the same key.
  const outline = [...new Map(entries.map((entry) => [headingKey(entry.heading), entry])).values()];
  const evidence = withReading(base, { ...answer, outline });
  const content = `${countOf(evidence.requirements.length, 'requirement')}, to be answered in ${countOf(outline.length, 'section')}.`;
  return { output: { evidence, content }, costUsd };
}

/** Nothing for a slip of the model's: the place where the requirement was found holds then. */
function locatorOf(name: string, { sourceId, sourceText }: ProposalEvidence): Locator | undefined {
  // The brackets are taken off if the model sent them and then put on again, so text_segment:3 and
  // [text_segment:3] are read alike. Without a match all three names stay unset or empty.
  const [marker, kind, value = ''] = new RegExp(MARKER).exec(`[${name.replace(/^\[(.*)\]$/, '$1')}]`) ?? [];
  // The marker must stand in the source text itself. A well-formed place that the model made up
  // gives undefined, and merge then falls back on the requirement's own locator.
  return marker && sourceText.includes(marker)
    ? { sourceId, kind: kind as Locator['kind'], value }
    : undefined;
}

/** New sections and citations take the place of their earlier namesakes. */
function merge(
  evidence: ProposalEvidence,
  earlier: ProposalDraft | undefined,
  part: z.infer<typeof SectionsSchema>,
): ProposalDraft {
  const written = part.sections.map(({ heading, markdown }) => {
    // Models often repeat the heading as the first line of the section. It is dropped here, since
    // the content below sets its own heading and would show it twice.
    const [first = '', ...rest] = markdown.split('\n');
    const body =
      first.startsWith('#') && headingKey(first) === headingKey(heading) ? rest.join('\n').trim() : markdown;
    // Within a section every heading is a subheading.
    const nested = body.replaceAll(/^#{1,2}(?= )/gm, '###');
    return {
      heading: cleanHeading(heading).heading,
      markdown: withinCompanyFacts(nested, evidence.companyMaterial),
    };
  });
  const all = [...(earlier?.sections ?? []), ...written];
  // Earlier sections come first, so a rewritten one keeps its place: A and B followed by a new B
  // and C give A, the new B, C. A section that the answer doesn't mention stays as it was.
  const sections = [...new Map(all.map((section) => [headingKey(section.heading), section])).values()];
  // A citation of a requirement id that the evidence doesn't have is dropped without an error.
  const cited = part.citations.flatMap(({ requirementId, locator }) => {
    const requirement = evidence.requirements.find(({ id }) => id === requirementId);
    return requirement ? { requirementId, locator: locatorOf(locator, evidence) ?? requirement.locator } : [];
  });
  // A new citation pushes out all the old ones of the same requirement; those of other
  // requirements stay.
  const kept = earlier?.citations.filter(
    (old) => !cited.some(({ requirementId }) => requirementId === old.requirementId),
  );
  // The source refs come from the part alone, unlike sections and citations. Whoever wants the
  // earlier ones kept must pass them in, as writePart does.
  const draft = {
    sections,
    content: sections.map(({ heading, markdown }) => `## ${heading}\n\n${markdown}`).join('\n\n'),
    evidenceHash: evidence.evidenceHash,
    citations: [...(kept ?? []), ...cited],
    knowledgeSourceRefs: [...new Set(part.knowledgeSourceRefs.map((ref) => ref.replace(/^\[(.*)\]$/, '$1')))],
  };
  // The hash is taken before it joins the object, so it covers the sections, the content, the
  // evidence hash, the citations and the refs, but not itself.
  return { ...draft, draftHash: hashJson(draft) };
}

/** The first half of the outline or, after an earlier part, all that is missing: a whole proposal outgrows one answer. */
export async function writePart(stage: Stage, evidence: ProposalEvidence, earlier?: ProposalDraft): Done {
  // Without an earlier draft the set is empty, and the whole outline counts as missing.
  const written = new Set(earlier?.sections.map(({ heading }) => headingKey(heading)));
  const missing = evidence.outline
    .map(({ heading }) => heading)
    .filter((heading) => !written.has(headingKey(heading)));
  // Nothing is asked of the model here, so the stage costs nothing and hands on the same draft
  // with the same hash.
  if (earlier && missing.length === 0)
    return { output: { draft: earlier, content: 'No section was left to write.' }, costUsd: 0 };
  // Five missing sections give three now and two in the next call. With a single one the first
  // part is also the last, and isLastPart says so.
  const sectionsToWrite = earlier ? missing : missing.slice(0, Math.ceil(missing.length / 2));
  const cited = new Set(earlier?.citations.map(({ requirementId }) => requirementId));
  const payload = {
    ...planOf(stage, evidence),
    writtenSoFar: earlier?.content ?? '',
    unansweredRequirementIds: evidence.requirements.map(({ id }) => id).filter((id) => !cited.has(id)),
    sectionsToWrite,
    isLastPart: sectionsToWrite.length === missing.length,
  };
  const { answer, costUsd } = await ask(stage, 'drafter', DRAFT_INSTRUCTIONS, payload, SectionsSchema);
  const knowledgeSourceRefs = [...(earlier?.knowledgeSourceRefs ?? []), ...answer.knowledgeSourceRefs];
  const draft = merge(evidence, earlier, { ...answer, knowledgeSourceRefs });
  return { output: { draft, content: `Wrote ${countOf(answer.sections.length, 'section')}.` }, costUsd };
}

/**
 * The model gets the whole draft but need only send back what it changes, for merge keeps the
 * rest. The new draft has a new hash, so a review of the old one doesn't carry over.
 */
export async function repairDraft(
  stage: Stage,
  evidence: ProposalEvidence,
  earlier: ProposalDraft,
  { issues }: ProposalReview,
): Done {
  const payload = {
    ...planOf(stage, evidence),
    draft: earlier.sections,
    citations: citationsOf(earlier),
    knowledgeSourceRefs: earlier.knowledgeSourceRefs,
    issues,
  };
  const { answer, costUsd } = await ask(stage, 'drafter', REPAIR_INSTRUCTIONS, payload, SectionsSchema);
  const content = `Rewrote ${countOf(answer.sections.length, 'section')}.`;
  return { output: { draft: merge(evidence, earlier, answer), content }, costUsd };
}

/** The reviewer hears nothing of the owner's wishes or the drafter's plan. Faults of form join its list, while they can be repaired. */
export async function reviewDraft(
  stage: Stage,
  evidence: ProposalEvidence,
  draft: ProposalDraft,
  earlier?: ProposalReview,
): Done {
  // The draft goes in as one string here, while repairDraft sends a list of sections. The tests
  // tell a review from a repair by that.
  const payload = {
    ...materialOf(stage, evidence),
    requirements: requirementsOf(evidence),
    draft: draft.content,
    citations: citationsOf(draft),
    ...(earlier && { earlierIssues: earlier.issues }),
  };
  const { answer, costUsd } = await ask(stage, 'reviewer', REVIEW_INSTRUCTIONS, payload, VerdictSchema);
  // The presentation is prepared only for its errors; the result itself is not used in this stage.
  const { errors } = await prepareProposalPresentation({
    ...payload,
    outline: evidence.outline,
    content: draft.content,
  });
  // Ids are given by position, so REVIEW-1 in a second review need not be the REVIEW-1 of the
  // first. Layout faults are blocking, except the nearly blank ones, which are left out. A null or
  // empty requirementId is removed.
  const issues = [
    ...answer.issues.map(({ requirementId, ...issue }, index) => ({
      ...issue,
      id: `REVIEW-${index + 1}`,
      ...(requirementId && { requirementId }),
    })),
    ...errors
      .filter((message) => !message.startsWith(NEARLY_BLANK))
      .map((message, index) => ({ id: `LAYOUT-${index + 1}`, severity: 'blocking' as const, message })),
  ];
  const { draftHash, evidenceHash } = draft;
  // The model's verdict is only an input. The message below reads the verdict and the issues that
  // enforceReview returns, which may differ from the answer. The two hashes bind the review to
  // this very draft.
  const review = enforceReview(evidence, draft, { draftHash, evidenceHash, issues, verdict: answer.verdict });
  const content =
    review.verdict === 'pass' ? 'The draft passed.' : `Found ${countOf(review.issues.length, 'issue')}.`;
  return { output: { review, content }, costUsd };
}
