/** The eight stages of a proposal run. The engine calls each once, in order, and keeps what it answers. */
import type { StageOutcome } from '#main/contracts/engine.ts';
import { readRun } from '#main/engine/index.ts';
import { countOf } from '#shared/countOf.ts';
import { isRecord } from '#shared/isRecord.ts';
import { prepareProposalPresentation } from './drafting/presentation.ts';
import { NEEDS_CONFIRMATION } from './drafting/prompts.ts';
import { enforceReview } from './drafting/review.ts';
import { readRequirements, repairDraft, reviewDraft, writePart, type Stage } from './drafting/writing.ts';
import { ProposalRequestSchema } from './request.ts';
import { projectRoomProposalPackage } from './roomDrafts.ts';
import { baseEvidence } from './sources/evidence.ts';
import { solicitationSource } from './sources/solicitation.ts';
import {
  loadOutputs,
  proposalDocx,
  type ProposalDraft,
  type ProposalEvidence,
  type ProposalReview,
  type ProposalStageResult,
} from './stageResults.ts';

const MAX_ISSUES_TOLD = 3;

const unchanged = (output: ProposalStageResult): StageOutcome => ({ output, costUsd: 0 });

export async function runProposalStage(
  runId: string,
  stageId: string,
  signal: AbortSignal,
): Promise<StageOutcome> {
  const run = readRun(runId);
  const { data: request } = ProposalRequestSchema.safeParse(run?.inputs.proposalRequest);
  // The playbook can be started by hand too, with any input.
  if (!request || request.workspaceId !== run?.workspaceId)
    throw new Error(
      'A proposal is started from its opportunity. Open the RFP room and ask for the draft there.',
    );
  const stage = { request, stageId, signal };
  const outputs = loadOutputs(runId);
  const from = <Key extends keyof ProposalStageResult>(earlierId: string, key: Key) => {
    const value = outputs.get(earlierId)?.[key];
    if (!value) throw new Error('An earlier stage of this proposal has left no result. Start a new draft.');
    return value;
  };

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
      const [draft, review] = [from('complete_response', 'draft'), from('review', 'review')];
      if (review.verdict === 'pass') return unchanged({ draft, content: 'Nothing had to be repaired.' });
      return repairDraft(stage, evidence, draft, review);
    }
    case 'final_review': {
      const [draft, review] = [from('repair_once', 'draft'), from('review', 'review')];
      if (review.draftHash === draft.draftHash)
        return unchanged({ review, content: 'The draft is unchanged, so its review stands.' });
      return reviewDraft(stage, evidence, draft, review);
    }
    case 'package':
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
    panel = JSON.parse(text);
  } catch {
    return text;
  }
  if (!isRecord(panel)) return text;
  if (typeof panel.answer === 'string' && panel.answer.trim() && !panel.skipped) return panel.answer;
  // Skipped or closed: to ask again would hold the owner in a ring.
  throw new Error(
    'No proposal was drafted, since the solicitation is missing. Start a new draft when you have its text.',
  );
}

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
  const evidence = baseEvidence(request, found.source);
  const limitations = found.limitation ? [found.limitation] : evidence.limitations;
  const content = [
    `Read ${countOf(found.source.segments.length, 'passage')} of the solicitation.`,
    ...limitations,
  ].join(' ');
  return unchanged({ evidence: { ...evidence, limitations }, content });
}

async function packageDraft(
  { request, signal }: Stage,
  runId: string,
  evidence: ProposalEvidence,
  draft: ProposalDraft,
  review: ProposalReview,
): Promise<StageOutcome> {
  if (review.verdict !== 'pass' || enforceReview(evidence, draft, review).verdict !== 'pass') {
    const reasons = review.issues.filter(({ severity }) => severity === 'blocking');
    const told = reasons.slice(0, MAX_ISSUES_TOLD).map(({ message }) => ` ${message}`);
    throw new Error(
      `The draft did not pass its review, so no document was made.${told.join('')} Add the missing company facts, then start a new draft.`,
    );
  }
  const { title } = request.solicitation;
  // In the document itself, since it travels without the message that came with it.
  const caveats = evidence.limitations.map((limitation) => `> ${limitation}\n\n`).join('');
  const { markdown, warnings } = await prepareProposalPresentation({
    outline: evidence.outline,
    content: `${caveats}${draft.content}`,
    title,
  });
  const exported = await proposalDocx({ markdown, title });
  const open = markdown.split(NEEDS_CONFIRMATION.slice(0, -1)).length - 1;
  const notes = [
    ...evidence.limitations,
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
  signal.throwIfAborted();
  const proposal = { title, markdown, notes };
  const published = projectRoomProposalPackage({ request, runId, package: proposal });
  // The answer of a run is seen by all who see the run, and a draft by mail is its asker's alone.
  const told = published ? notes.map((note) => `- ${note}`).join('\n') : '';
  const content = `The proposal draft is ready for your review. Nothing was submitted.\n\n${told}`.trim();
  return unchanged({ package: proposal, content });
}
