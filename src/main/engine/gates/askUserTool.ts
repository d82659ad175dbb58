import { z } from 'zod';
import { authoringTurns } from '#main/contracts/authoringTurns.ts';
import type { GateOutcome } from '#main/contracts/inputGates.ts';
import { recordGapSignal, type GapSignalInput } from '#main/knowledge/index.ts';
import { runMemory } from '#main/knowledge/index.ts';
import type { ToolDefinition, ToolExecutionContext, ToolInput } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { RichFormSchema } from '#shared/schemas/richForm.ts';
import { ASK_USER_DESCRIPTION, ASK_USER_INPUT_SCHEMA } from './askUserSchema.ts';
import { askWithPanel } from './askWithPanel.ts';

const CONFIRMATION = 'confirmation';

const UNATTENDED =
  'Nobody is present to answer. Go on with your best judgment and state in your answer what you assumed.';
const NO_ANSWER = 'The user gave no answer.';

/** Other tools call it for an explicit yes: only `confirmed: true` is one. */
export const askUserTool: ToolDefinition = {
  name: 'ask_user',
  description: ASK_USER_DESCRIPTION,
  inputSchema: ASK_USER_INPUT_SCHEMA,
  sideEffects: 'none',
  sideEffectClass: 'event',
  riskLevel: 'low',
  bookkeeping: true,
  mockResponse: { answer: 'Yes' },
  async execute(input, context) {
    const question = textOf(input.question);
    if (!question) return { error: 'question is required' };
    const panelType = textOf(input.panelType) ?? 'ask_user';
    const panel = panelProps(panelType, question, input);
    if ('error' in panel) return panel;
    const { props } = panel;
    const note = (kind: GapSignalInput['kind'], answer?: string) =>
      noteGap(context, panelType, { kind, question, answer });

    if (context.task.unattended) {
      note('ask_unattended');
      return unanswered(panelType, 'unattended', UNATTENDED);
    }
    const awayAnswer = context.inputGate.buildAwayDefaultAnswer(panelType, props);
    const outcome = await askWithPanel(context, {
      panelType,
      props,
      gateKind: 'ask_user',
      name: textOf(input.inputId),
      ...(awayAnswer !== null && { awayAutoResolve: { answer: awayAnswer } }),
    });
    const result = readAnswer(panelType, outcome);
    const answer = ownersAnswer(result);
    if (answer !== undefined) note('ask_answered', answer);
    // A turn that was stopped leaves no question open.
    else if (outcome.resolved || outcome.reason === 'timed_out') note('ask_unanswered');
    if (answer !== undefined && panelType === 'ask_user') learnFromAnswer(context, answer);
    if (panelType === CONFIRMATION && result.confirmed === true) confirmDraft(context);
    return result;
  },
};

/** Only the planner's own question: a yes that another tool asked for is not about the draft. */
function confirmDraft({
  task,
  toolCallName,
  authoringSessionId = task.authoringSessionId,
}: ToolExecutionContext): void {
  if (authoringSessionId && toolCallName === 'ask_user') authoringTurns.confirmDraft(authoringSessionId);
}

/** A chat's words reach the graph after its turn. A run has no such moment. */
function learnFromAnswer(
  { workspaceId, task, authoringSessionId }: ToolExecutionContext,
  answer: string,
): void {
  const { runId } = task;
  if (!runId || task.incognito || task.private || task.roomScope) return;
  if (authoringSessionId ?? task.authoringSessionId) return;
  runMemory.captureCorrection({ answer, workspaceId, refTable: 'workflow_runs', refId: runId, runId });
}

type Result = Record<string, unknown>;

function panelProps(
  panelType: string,
  question: string,
  input: ToolInput,
): { props: Result } | { error: string } {
  const { options, fields, richForm, values, items, preselected, min, max, plainText } = input;
  const given = (props: Result) => ({
    props: Object.fromEntries(
      Object.entries(props).filter(([, value]) => value !== undefined && value !== null),
    ),
  });
  switch (panelType) {
    case 'ask_user':
      return given({ question, options });
    case 'form':
      return given({ title: question, fields, values });
    case 'multi_select':
      return given({ title: question, items, preselected, min, max });
    case CONFIRMATION:
      return given({ question, ...(plainText === true && { plainText }) });
    case 'rich_form': {
      const { success, error } = RichFormSchema.safeParse(richForm);
      if (!success) return { error: `This form can't be shown. ${z.prettifyError(error)}` };
      return given({ ...(isRecord(richForm) && richForm), values });
    }
    default:
      return { error: `There is no panel type "${panelType}".` };
  }
}

const unanswered = (panelType: string, reason: string, note: string): Result => ({
  ...(panelType === CONFIRMATION ? { confirmed: false } : { answered: false }),
  reason,
  note,
});

function readAnswer(panelType: string, outcome: GateOutcome): Result {
  if (!outcome.resolved) return unanswered(panelType, outcome.reason, NO_ANSWER);
  const given = parse(outcome.answer);
  if (given._cancelled) return unanswered(panelType, 'cancelled', 'The user closed this without an answer.');
  return panelType === CONFIRMATION ? { confirmed: given.confirmed === true } : given;
}

function parse(answer: string): Result {
  try {
    const value: unknown = JSON.parse(answer);
    return isRecord(value) ? value : { answer: value };
  } catch {
    return { answer };
  }
}

const toText = (value: unknown): string =>
  typeof value === 'string' ? value : (JSON.stringify(value) ?? '');

/** What the owner has said himself; undefined when it was nothing. */
function ownersAnswer({ answered, skipped, autoResolved, answer, ...values }: Result): string | undefined {
  if (answered === false || skipped === true || autoResolved) return undefined;
  if (answer !== undefined) return toText(answer);
  return Object.entries(values)
    .map(([key, value]) => `${key}: ${toText(value)}`)
    .join('\n');
}

/** Facts that agents keep asking for are worth keeping. Other panels ask for decisions. */
function noteGap(
  { workspaceId, task, authoringSessionId }: ToolExecutionContext,
  panelType: string,
  gap: Pick<GapSignalInput, 'kind' | 'question' | 'answer'>,
): void {
  // Signals are read by a model of the workspace's choosing.
  if (task.private || task.incognito || (authoringSessionId ?? task.authoringSessionId)) return;
  if (panelType !== 'ask_user' && panelType !== 'form') return;
  const { runId = null, sessionId = null, agentId } = task;
  recordGapSignal({ workspaceId, ...gap, runId, sessionId, agentId });
}
