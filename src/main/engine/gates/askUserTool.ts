import { z } from 'zod';
import { planAuthoring } from '#main/contracts/planAuthoring.ts';
import { LEFT_UNDONE, type GateOutcome } from '#main/contracts/inputGates.ts';
import { recordGapSignal, type GapSignalInput } from '#main/knowledge/index.ts';
import { runMemory } from '#main/knowledge/index.ts';
import {
  anyObject,
  defineTool,
  number,
  requiredText,
  textsOrOne,
  type ToolExecutionContext,
} from '#main/tools/index.ts';
import { agentRuntime, isMarkedWork, ownersAnswer } from '#main/runtime/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { RichFormSchema } from '#shared/schemas/richForm.ts';
import { withSentMeanwhile } from '../checks/sentMeanwhile.ts';
import { askWithPanel } from './askWithPanel.ts';

const CONFIRMATION = 'confirmation';

const UNATTENDED =
  'Nobody is there to answer. Leave undone what this decides and is hard to undo. Go on with the rest by your best judgment, and say in your answer what you assumed.';
/** A room tells its owner of open questions in cards of its own. */
const ASKED_ON_HOME =
  'Home asks the owner, and you go on here with the answer. So do not ask it again, and leave it out of the headline, teaser and highlights of the summary. Where that is all there is to tell, make the summary silent.';
const NO_ANSWER = 'The user gave no answer.';

/**
 * What a model is told of a question. A call may name more for its panel: the `items` of a choice with their ids and
 * which of them are `preselected`, or `plainText` for a confirmation that must show its text as it stands, and
 * `writtenAt` for a message in it.
 */
const QuestionSchema = z.looseObject({
  question: requiredText,
  options: textsOrOne.optional(),
  panelType: z.enum(['form', 'rich_form', 'multi_select', CONFIRMATION]).optional(),
  fields: z
    .array(z.unknown())
    .optional()
    .describe('form: {key, label, type: text, textarea, number, select or toggle, options?, required?}')
    .meta({ items: { type: 'object' } }),
  richForm: anyObject.optional().describe('rich_form: {title, groups: [{key, label, fields}], derived?}'),
  values: anyObject.optional().describe('Filled in beforehand'),
  min: number.optional(),
  max: number.optional(),
});
type Question = z.infer<typeof QuestionSchema>;

/** Other tools call it for an explicit yes: only `confirmed: true` is one. */
export const askUserTool = defineTool({
  name: 'ask_user',
  description:
    'Ask the owner something and wait for the answer. Suggest answers as options, the best one first and marked " (recommended)"; the owner can always write another. For a yes or no use the panelType "confirmation", to have several options picked "multi_select", for several facts at once "form", and "rich_form" where these need groups, dates, line items or computed values.',
  input: QuestionSchema,
  sideEffects: 'none',
  riskLevel: 'low',
  bookkeeping: true,
  mockResponse: { answer: 'Yes' },
  async run(call, context) {
    const { question, panelType = 'ask_user' } = call;
    const panel = panelProps(call);
    if ('error' in panel) return panel;
    const { props } = panel;
    const note = (kind: GapSignalInput['kind'], answer?: string) =>
      noteGap(context, panelType, { kind, question, answer });

    if (context.task.unattended) {
      note('ask_unattended');
      if (panelType === CONFIRMATION) return { confirmed: false, reason: 'unattended', ...LEFT_UNDONE };
      if (context.task.roomScope) return unanswered(panelType, 'unattended', UNATTENDED);
      return {
        ...unanswered(panelType, 'unattended', `${UNATTENDED} ${ASKED_ON_HOME}`),
        heldBack: true,
      };
    }
    // Whoever has misled the agent could have it ask for a password.
    const mayMislead = panelType !== CONFIRMATION && isMarkedWork(context.task);
    const outcome = await askWithPanel(context, {
      panelType,
      props: mayMislead ? { ...props, mayMislead } : props,
      gateKind: 'ask_user',
      name: textOf(call.inputId),
    });
    const result = readAnswer(panelType, outcome);
    const answer = ownersAnswer(result);
    if (answer !== undefined) note('ask_answered', answer);
    // A turn that was stopped leaves no question open.
    else if (outcome.resolved) {
      // Whoever writes his answer beside a form closes that without one.
      const beside = agentRuntime.unreadMessages(context.task).at(-1);
      note(beside ? 'ask_answered' : 'ask_unanswered', beside);
    }
    if (answer !== undefined && panelType === 'ask_user') learnFromAnswer(context, answer);
    if (panelType === CONFIRMATION && result.confirmed === true) confirmDraft(context);
    return answer === undefined ? result : withSentMeanwhile(context.task.runId, result);
  },
});

/** Only the planner's own question: a yes that another tool asked for is not about the draft. */
function confirmDraft({
  task,
  toolCallName,
  authoringSessionId = task.authoringSessionId,
}: ToolExecutionContext): void {
  if (authoringSessionId && toolCallName === 'ask_user') planAuthoring.confirmDraft(authoringSessionId);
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

function panelProps({
  panelType,
  question,
  options,
  ...call
}: Question): { props: Result } | { error: string } {
  const { fields, richForm, values, preselected, min, max, plainText, writtenAt } = call;
  const given = (props: Result) => ({
    props: Object.fromEntries(
      Object.entries(props).filter(([, value]) => value !== undefined && value !== null),
    ),
  });
  switch (panelType) {
    case undefined:
      return given({ question, options });
    case 'form':
      return given({ title: question, fields, values });
    case 'multi_select': {
      const items = call.items ?? options?.map((option) => ({ id: option, label: option }));
      return given({ title: question, items, preselected, min, max });
    }
    case CONFIRMATION:
      return given({ question, ...(plainText === true && { plainText, writtenAt }) });
    case 'rich_form': {
      const { success, error } = RichFormSchema.safeParse(richForm);
      if (!success) return { error: `This form can't be shown. ${z.prettifyError(error)}` };
      return given({ ...richForm, values });
    }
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
