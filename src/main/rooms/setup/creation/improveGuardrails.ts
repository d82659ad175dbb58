/*
 * Asks a language model once to tighten the guardrails an owner has drafted, or to propose a few
 * when the draft is blank. The two exported functions differ only in where the context comes from:
 * a program looked up by its id, or the fields typed in for a room that is still being set up.
 * Both check or look up the program first and then hand over to the shared rewrite step, which
 * picks a model, builds the message and trims the answer.
 */
import { ServiceError } from '#main/lib/index.ts';
import { callLLMForText, resolveModelForTask } from '#main/models/index.ts';
import { CHARTER_GUARDRAILS_MAX } from '#shared/rooms/index.ts';
import { readProgramCharterRow } from '../../definitions/charterRow.ts';
import { requireProgram } from '../../definitions/programs.ts';
import { requireCustomPrograms } from './programListings.ts';

const MAX_OUTPUT_TOKENS = 800;

const SYSTEM_PROMPT = `You help a business owner write guardrails for an automated program — standing
guidance their AI agents read verbatim before every run. Rewrite the draft into
clear, specific, one-per-line guardrails in the owner's voice:
- keep every constraint the owner already expressed (never drop or invert one);
- make vague lines concrete and actionable; split compound lines;
- add at most 2 new lines, only where the program context makes an obvious gap;
- no headings, no bullets/numbering, no commentary — output ONLY the guardrail lines;
- stay under ${CHARTER_GUARDRAILS_MAX} characters total.`;

/** Nothing is saved: the owner reads the answer in his editor first. */
async function rewrite(
  workspaceId: string,
  program: string | undefined,
  goal: string | undefined,
  draft: string,
) {
  const model = resolveModelForTask('artifact_generate', { workspaceId });
  if (model === null)
    throw new ServiceError('PRECONDITION_FAILED', 'No model available — add an API key or sign in.');
  // Missing context leaves out its line instead of sending an empty label, and a goal of blanks
  // counts as missing. The empty string puts a blank line between the context and the draft.
  const message = [
    ...(program ? [`Program: ${program}`] : []),
    ...(goal?.trim() ? [`Owner's goal: ${goal.trim()}`] : []),
    '',
    draft.trim()
      ? `Draft guardrails to improve:\n${draft.trim()}`
      : 'No draft yet — propose 3-5 starter guardrails for this program.',
  ].join('\n');
  const options = { workspaceId, usageType: 'guardrails_improve', maxTokens: MAX_OUTPUT_TOKENS };
  // The limit in the prompt is only a request, so the slice enforces it, if need be in the middle
  // of a line. Trimming comes first so that leading blanks do not use up the limit.
  const improved = (await callLLMForText(model, SYSTEM_PROMPT, message, options))
    .trim()
    .slice(0, CHARTER_GUARDRAILS_MAX);
  // An answer of nothing but blanks is empty after the trim. It becomes an error, so that the
  // caller never gets an empty text as an improvement.
  if (!improved) throw new ServiceError('UNPROCESSABLE_CONTENT', 'The model returned nothing — try again.');
  return { improved };
}

export async function improveGuardrails(workspaceId: string, programId: string, draft: string) {
  const { name, description } = requireProgram(workspaceId, programId);
  return rewrite(
    workspaceId,
    `${name} — ${description}`,
    readProgramCharterRow(workspaceId, programId)?.goalText,
    draft,
  );
}

/** For a room that does not exist yet. */
export async function improveDraftGuardrails(input: {
  workspaceId: string;
  programName?: string | undefined;
  goalText?: string | undefined;
  draft: string;
}) {
  requireCustomPrograms(input.workspaceId);
  return rewrite(input.workspaceId, input.programName, input.goalText, input.draft);
}
