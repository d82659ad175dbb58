/** The eight stages of a proposal run. The engine calls each once, in order, and keeps what it answers. */
import { readRun, type StageOutcome } from '#main/engine/index.ts';
import { countOf } from '#shared/countOf.ts';
import { isRecord } from '#shared/isRecord.ts';
import { oneLine } from '#shared/oneLine.ts';
import { prepareProposalPresentation } from './drafting/presentation.ts';
import { NEEDS_CONFIRMATION } from './drafting/prompts.ts';
import { enforceReview, UNANSWERED } from './drafting/review.ts';
import { readRequirements, repairDraft, reviewDraft, writePart, type Stage } from './drafting/writing.ts';
import { ProposalRequestSchema } from './request.ts';
import { projectRoomProposalPackage } from './roomDrafts.ts';
import { baseEvidence } from './sources/evidence.ts';
import { demandsOf } from '../sources/requirements.ts';
import { solicitationSource } from './sources/solicitation.ts';
import { buyersWords } from './sources/sourceKinds.ts';
import {
  loadOutputs,
  proposalDocx,
  type ProposalDraft,
  type ProposalEvidence,
  type ProposalReview,
  type ProposalStageResult,
} from './stageResults.ts';

/**
 * Takes the place of the review's own message for such issues. As the text is the same each time,
 * several of them become one point.
 */
const FOREIGN_SOURCE =
  'Check each statement about your company: the draft refers to a source that it was never given.';

/**
 * For outcomes put together in this module, which report no cost. The writing functions return
 * outcomes of their own.
 */
const unchanged = (output: ProposalStageResult): StageOutcome => ({ output, costUsd: 0 });

/**
 * Control enters here once per stage, and nothing is kept in memory between calls: a stage finds
 * its input in the stored outputs of earlier stages, by stage id. Renaming a stage therefore means
 * changing the ids here and in proposalPackageOf as well.
 */
export async function runProposalStage(
  runId: string,
  stageId: string,
  signal: AbortSignal,
): Promise<StageOutcome> {
  const run = readRun(runId);
  // A run that can't be found ends in the same error as an unfit input. The workspace is compared
  // too, so that a request can't be carried out in a run of another workspace.
  const { data: request } = ProposalRequestSchema.safeParse(run?.inputs.proposalRequest);
  // The playbook can be started by hand too, with any input.
  if (!request || request.workspaceId !== run?.workspaceId)
    throw new Error(
      'A proposal is started from its opportunity. Open the RFP room and ask for the draft there.',
    );
  const stage = { request, stageId, signal };
  const outputs = loadOutputs(runId);
  // Looks up a result when a stage asks for it, so a stage fails over a missing result only if it
  // needs that one.
  const from = <Key extends keyof ProposalStageResult>(earlierId: string, key: Key) => {
    const value = outputs.get(earlierId)?.[key];
    if (!value) throw new Error('An earlier stage of this proposal has left no result. Start a new draft.');
    return value;
  };

  // The two preparing stages are handled before the shared lookup of evidence below, since that
  // lookup needs what the second of them leaves behind.
  if (stageId === 'prepare_sources') return prepareSources(stage, ownersAnswer(run.inputs.proposalAnswer));
  if (stageId === 'prepare_requirements') return readRequirements(stage, from('prepare_sources', 'evidence'));
  const evidence = from('prepare_requirements', 'evidence');
  switch (stageId) {
    case 'draft_response':
      return writePart(stage, evidence);
    case 'complete_response':
      return writePart(stage, evidence, from('draft_response', 'draft'));
    case 'review':
      return reviewDraft(stage, evidence, from('complete_response', 'draft'));
    case 'repair_once': {
      // Both branches leave a draft under repair_once, so final_review and package can read it
      // there without knowing whether a repair took place.
      const [draft, review] = [from('complete_response', 'draft'), from('review', 'review')];
      if (review.verdict === 'pass') return unchanged({ draft, content: 'Nothing had to be repaired.' });
      return repairDraft(stage, evidence, draft, review);
    }
    case 'final_review': {
      const [draft, review] = [from('repair_once', 'draft'), from('review', 'review')];
      // Equal hashes mean that the first review was made of this very text. It is stored again
      // under final_review, where the package stage looks for it. This also covers a repair that
      // ended with the same draft.
      if (review.draftHash === draft.draftHash)
        return unchanged({ review, content: 'The draft is unchanged, so its review stands.' });
      // The first review goes along, so that the second can be made in the light of it.
      return reviewDraft(stage, evidence, draft, review);
    }
    case 'package':
      // Takes the draft and the review from the last stages that handle them, so that the two
      // belong together.
      return packageDraft(
        stage,
        runId,
        evidence,
        from('repair_once', 'draft'),
        from('final_review', 'review'),
      );
    default:
      throw new Error(
        `This version of Tavrin does not know the proposal stage ${stageId}. Start a new draft.`,
      );
  }
}

/** A mail's answer is its text; the window's panel sends a record. */
function ownersAnswer(stored: unknown): string {
  const text = isRecord(stored) && typeof stored.answer === 'string' ? stored.answer : '';
  let panel: unknown;
  try {
    // Ordinary prose isn't JSON, so parsing throws and the text is returned as it stands. A mail
    // that says just "42" does parse, but isn't a record, and is returned as text too.
    panel = JSON.parse(text);
  } catch {
    return text;
  }
  if (!isRecord(panel)) return text;
  // A record counts as an answer if its text is more than blanks and it isn't marked as skipped.
  // Other records end the run below.
  if (typeof panel.answer === 'string' && panel.answer.trim() && !panel.skipped) return panel.answer;
  // Skipped or closed: to ask again would hold the owner in a ring.
  throw new Error(
    'No proposal was drafted, since the solicitation is missing. Start a new draft when you have its text.',
  );
}

/**
 * Ends in one of two ways: with a question to the owner when no source could be had, or with the
 * first evidence. The question is returned and not thrown, so that the run can wait for an answer
 * instead of failing.
 */
async function prepareSources({ request, signal }: Stage, answer: string): Promise<StageOutcome> {
  const found = await solicitationSource(request, answer, signal);
  if (!found.source) {
    const { problems, documentNames } = found;
    const question = [
      answer.trim() !== '' &&
        "Your answer doesn't say yet what the buyer requires, so I can't draft from it.",
      `I couldn't read the solicitation for “${request.solicitation.title}”${problems.length > 0 ? `: ${problems.join('; ')}` : ''}.`,
      documentNames.length > 0 && `Its documents are ${documentNames.join(', ')}.`,
      request.origin.kind === 'email'
        ? 'Reply with the solicitation attached, or paste its scope and requirements, and I will draft from that.'
        : 'Paste its text here, or at least its scope and requirements, and I will draft from that.',
    ];
    return { question: question.filter(Boolean).join(' ') };
  }
  const known = request.requirements;
  // Requirements that came with the request win, and the text is searched only when there are
  // none. The search gets the buyer's words alone; otherwise the owner's note or our own headings
  // could be taken for demands.
  const requirements = known.length > 0 ? known : await demandsOf(buyersWords(found.source));
  const evidence = baseEvidence({ ...request, requirements }, found.source);
  // A limitation found with the source replaces those that baseEvidence worked out; the two are
  // not added up.
  const limitations = found.limitation ? [found.limitation] : evidence.limitations;
  const content = [
    `Read ${countOf(found.source.segments.length, 'passage')} of the solicitation.`,
    ...limitations,
  ].join(' ');
  return unchanged({ evidence: { ...evidence, limitations }, content });
}

/** What the review has left after the one repair, in words that need no list of requirements beside them. */
function openPointsOf({ requirements }: ProposalEvidence, issues: ProposalReview['issues']): string[] {
  const points = issues
    .filter(({ severity }) => severity === 'blocking')
    .map(({ id, requirementId, message }) => {
      const requirement = requirements.find((one) => one.id === requirementId);
      // Tested first, so these issues get the fixed sentence even when they name a requirement.
      if (id.startsWith('KNOWLEDGE-')) return FOREIGN_SOURCE;
      // An unanswered requirement is shown by its own text, because the owner has no list to look
      // an id up in. If the id matches no requirement, the message stands. One line is needed,
      // since a point becomes an item of a Markdown list.
      return oneLine(
        id.startsWith(UNANSWERED) && requirement ? `Not answered yet: ${requirement.text}` : message,
      );
    });
  return [...new Set(points)];
}

/**
 * Builds the final Markdown, gathers what the owner must know, and then publishes to the room.
 * Publishing comes last, so an error in any step before it leaves the room as it was.
 */
async function packageDraft(
  { request, signal }: Stage,
  runId: string,
  evidence: ProposalEvidence,
  draft: ProposalDraft,
  review: ProposalReview,
): Promise<StageOutcome> {
  // Whatever is still open goes to the owner with the draft. Only a review of something else is worth nothing.
  const { issues } = enforceReview(evidence, draft, review);
  // A mismatch of hashes is the one kind of issue that stops the package here. Other blocking
  // issues are handed to the owner as points to settle.
  if (issues.some(({ id }) => id.startsWith('HASH-')))
    throw new Error('The review does not belong to this draft, so no document was made. Start a new draft.');
  const openPoints = openPointsOf(evidence, issues);
  const { title } = request.solicitation;
  // In the document itself, since it travels without the message that came with it.
  const caveats = evidence.limitations.map((limitation) => `> ${limitation}\n\n`).join('');
  const settleFirst =
    openPoints.length > 0
      ? `**Settle these points, then delete this list:**\n\n${openPoints.map((point) => `- ${point}\n`).join('')}\n`
      : '';
  // Gets the limitations, the open points and the draft as one text, so that what it returns is
  // the same Markdown that is exported, counted and published.
  const { markdown, warnings } = await prepareProposalPresentation({
    outline: evidence.outline,
    content: `${caveats}${settleFirst}${draft.content}`,
    title,
  });
  // Exported here for its warnings; the document itself isn't stored. An export that throws also
  // stops the stage before anything is published.
  const exported = await proposalDocx({ markdown, title });
  // Splitting at a marker gives one piece more than there are markers: four pieces mean three
  // places. The marker's last character is left off, so that a marker with further words before
  // its end is counted as well.
  const open = markdown.split(NEEDS_CONFIRMATION.slice(0, -1)).length - 1;
  const notes = [
    ...evidence.limitations,
    ...openPoints,
    ...(open > 0
      ? [
          `${countOf(open, 'place')} marked ${NEEDS_CONFIRMATION} ${open === 1 ? 'needs' : 'need'} your answer.`,
        ]
      : []),
    ...evidence.deadlines,
    ...evidence.gaps.map((gap) => `To do: ${gap}`),
    ...warnings,
    ...exported.warnings,
  ];
  // The last chance to stop: a run cancelled during the export must not publish its draft.
  signal.throwIfAborted();
  const proposal = { title, markdown, notes };
  // The result decides how much the run's message tells. Without publication, the message says
  // that the draft is ready and leaves the notes out.
  const published = projectRoomProposalPackage({ request, runId, package: proposal });
  // The answer of a run is seen by all who see the run, and a draft by mail is its asker's alone.
  const told = published ? notes.map((note) => `- ${note}`).join('\n') : '';
  const content = `The proposal draft is ready for your review. Nothing was submitted.\n\n${told}`.trim();
  return unchanged({ package: proposal, content });
}
