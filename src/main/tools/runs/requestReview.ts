import { gateAnswer } from '#main/contracts/inputGates.ts';
import { playbookRuns } from '#main/contracts/playbookRuns.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ToolDefinition, ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { textList, trimmedText } from '../support/inputText.ts';

const PANEL = 'request_review';

export const requestReview: ToolDefinition = {
  name: 'request_review',
  description:
    'Ask the owner to look at your work and decide, and wait for the answer. Use it before anything that is hard to undo, or when the owner must choose.',
  inputSchema: {
    type: 'object',
    properties: {
      question: { type: 'string', description: 'What the owner should decide' },
      context: { type: 'string', description: 'What the owner needs to know for it' },
      options: { type: 'array', items: { type: 'string' }, description: 'Answers to choose from' },
      inputId: { type: 'string', description: 'A name of your own for this question' },
    },
    required: ['question'],
  },
  sideEffects: 'none',
  sideEffectClass: 'event',
  riskLevel: 'low',
  bookkeeping: true,
  mockResponse: { decision: 'continue', answer: '' },
  async execute(input, context) {
    const { task, inputGate } = context;
    const question = trimmedText(input.question);
    const background = trimmedText(input.context);
    // Models use one name again and again, and an earlier question of that name may have its answer.
    const inputId = [trimmedText(input.inputId), generateId()].filter(Boolean).join('-');
    const details = { question, ...(background && { context: background }) };
    const autoResolved = task.unattended ? { autoResolved: 'unattended' } : {};
    emitSignal(context, { ...details, inputId, ...autoResolved });
    if (task.unattended) return { decision: 'continue', answer: '', ...autoResolved };

    const props = { ...details, hideSkip: true, ...optionsOf(input), ...evidenceOf(context) };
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
};

function emitSignal(context: ToolExecutionContext, payload: Record<string, unknown>): void {
  const { stepId } = context.task;
  emitTraced(context, { type: 'step_signal', signal: PANEL, payload, ...(stepId && { stepId }) });
}

function optionsOf(input: ToolInput) {
  const options = textList(input.options).filter((option) => option.trim() !== '');
  return options.length > 0 ? { options } : {};
}

/** What the turn has done until now, for an owner who has to judge it. */
function evidenceOf({ trace }: ToolExecutionContext) {
  const evidenceSummary = playbookRuns.summarizeRunEvidence(trace);
  return evidenceSummary.totalToolCalls > 0 ? { evidenceSummary } : {};
}

function readAnswer(text: string | undefined): { decision: string; answer: string } {
  if (text === undefined) return { decision: 'no_response', answer: '' };
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return { decision: 'continue', answer: text };
  }
  const { _cancelled, decision, answer } = isRecord(value) ? value : {};
  if (_cancelled) return { decision: 'cancelled', answer: '' };
  return {
    decision: typeof decision === 'string' ? decision : 'continue',
    answer: typeof answer === 'string' ? answer : text,
  };
}
