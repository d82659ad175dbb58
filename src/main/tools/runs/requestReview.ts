/*
 * Puts a question to the owner and holds the turn until the gate gives an outcome. The question
 * goes out as a step signal first; for an unattended task the call ends there with the fixed
 * answer to leave the matter undone. Otherwise the gate is stored, the panel is shown and the call
 * waits, all three under one inputId, which ties the answer to this question. The text that comes
 * back is then read into a decision and an answer, with silence and cancelling as decisions of
 * their own.
 */
import { z } from 'zod';
import { gateAnswer, LEFT_UNDONE } from '#main/contracts/inputGates.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { requiredText, textOrEmpty, textsOrOne } from '../support/parseInput.ts';
import { summarizeRunEvidence } from './summarizeRunEvidence.ts';

const PANEL = 'request_review';

export const requestReview = defineTool({
  name: 'request_review',
  description:
    'Have the owner look at what you have done and decide, and wait for it. Use it before anything that is hard to undo. For a fact that you lack use ask_user.',
  input: z.object({
    question: requiredText.describe('What to decide'),
    context: textOrEmpty.describe('What the owner needs to know for it'),
    options: textsOrOne.optional().describe('Answers to choose from'),
    inputId: textOrEmpty,
  }),
  sideEffects: 'none',
  riskLevel: 'low',
  bookkeeping: true,
  mockResponse: { decision: 'continue', answer: '' },
  async run({ question, context: background, options = [], ...named }, context) {
    const { task, inputGate } = context;
    // Models use one name again and again, and an earlier question of that name may have its answer.
    const inputId = [named.inputId, generateId()].filter(Boolean).join('-');
    const details = { question, ...(background && { context: background }) };
    emitSignal(context, { ...details, inputId, ...(task.unattended && { autoResolved: 'unattended' }) });
    // Returns before a gate is opened, since a blocking panel would wait for an owner who is not
    // there.
    if (task.unattended) {
      const { note, heldBack } = LEFT_UNDONE;
      return { decision: 'leave_undone', answer: note, heldBack };
    }

    const props = { ...details, hideSkip: true, ...optionsOf(options), ...evidenceOf(context) };
    // Stored first, so that the question outlives a restart.
    inputGate.openDurableChatGate({ sessionId: task.sessionId, inputId, panelType: PANEL, props });
    emitTraced(context, { type: 'ui_panel', panelType: PANEL, inputId, props, blocking: true });
    const outcome = await inputGate.resolveInputGate({
      workspaceId: context.workspaceId,
      runId: task.runId,
      sessionId: task.sessionId,
      gateKind: PANEL,
      inputId,
      signal: context.signal,
      emit: context.emit,
    });
    return readAnswer(gateAnswer(outcome));
  },
});

function emitSignal(context: ToolExecutionContext, payload: Record<string, unknown>): void {
  const { stepId } = context.task;
  emitTraced(context, { type: 'step_signal', signal: PANEL, payload, ...(stepId && { stepId }) });
}

function optionsOf(given: readonly string[]) {
  // Blank options are dropped, so ["Yes", " "] becomes ["Yes"]. If none is left the key is absent
  // and the panel gets no empty list.
  const options = given.filter((option) => option.trim() !== '');
  return options.length > 0 ? { options } : {};
}

/** What the turn has done until now, for an owner who has to judge it. */
function evidenceOf({ trace }: ToolExecutionContext) {
  const evidenceSummary = summarizeRunEvidence(trace);
  return evidenceSummary.totalToolCalls > 0 ? { evidenceSummary } : {};
}

function readAnswer(text: string | undefined): { decision: string; answer: string } {
  if (text === undefined) return { decision: 'no_response', answer: '' };
  let value: unknown;
  // An answer may be plain words or JSON. "Send it" does not parse, so it means continue, with the
  // words as the answer.
  try {
    value = JSON.parse(text);
  } catch {
    return { decision: 'continue', answer: text };
  }
  // JSON that is no object, such as 5, yields no fields here and ends as continue with the answer
  // "5".
  const { _cancelled, decision, answer } = isRecord(value) ? value : {};
  if (_cancelled) return { decision: 'cancelled', answer: '' };
  // Without a text in answer the raw JSON is passed on, so {"decision":"reject"} keeps its
  // decision and answers with itself.
  return {
    decision: typeof decision === 'string' ? decision : 'continue',
    answer: typeof answer === 'string' ? answer : text,
  };
}
