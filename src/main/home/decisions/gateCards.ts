/** The cards of runs that wait for the owner. */
import { listRunSteps, type listPendingRuns } from '#main/engine/index.ts';
import { buildApprovalPresentation, formatFriendlyDate } from '#shared/approval/index.ts';
import { rankFor, type DecisionAction, type DecisionCard } from '#shared/feed/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { PendingInputSchema, type PendingInput } from '#shared/schemas/pendingInput.ts';

const MAX_LINE_ITEMS = 4;
const MAX_REQUEST_CHARS = 1500;
const MAX_OPTIONS = 3;

export type PendingRun = ReturnType<typeof listPendingRuns>[number];
type Gate = Pick<DecisionCard, 'kind' | 'lifecycle' | 'title' | 'what' | 'actions' | 'panel'> & {
  key: string;
};

const money = (amount: number) => amount.toLocaleString('en-US', { style: 'currency', currency: 'USD' });
const joined = (separator: string, ...parts: unknown[]) => parts.filter(Boolean).join(separator);

/** `isWhole`: the text shows enough of the call for the owner to approve it there. */
function describeToolApproval(props: Record<string, unknown>) {
  const toolName = textOf(props.toolName);
  if (!toolName) return null;
  const args = isRecord(props.args) ? props.args : {};
  const connectionName = textOf(props.connectionName);
  const integrationId = textOf(props.integrationId);
  const card = buildApprovalPresentation({
    toolName,
    args,
    ...(connectionName && { connectionName }),
    ...(integrationId && { integrationId }),
  });
  const reason = textOf(props.reason);
  const why = reason && `Why: ${reason}`;
  if (card.kind === 'financial') {
    const {
      counterpartyLabel,
      counterpartyName = 'Unspecified',
      amount,
      date,
      paymentMethod,
      account,
      lines,
    } = card.financial;
    const items = lines
      .slice(0, MAX_LINE_ITEMS)
      .map((line) => joined(' — ', `• ${line.description}`, line.amount !== undefined && money(line.amount)));
    return {
      title: joined(' · ', `${card.title}: ${counterpartyName}`, amount !== undefined && money(amount)),
      what: joined(
        '\n',
        `${counterpartyLabel}: ${counterpartyName}`,
        joined(' · ', date && formatFriendlyDate(date), paymentMethod, account),
        ...items,
        card.consequence,
        why,
      ),
      isWhole: lines.length <= MAX_LINE_ITEMS,
    };
  }
  // As JSON, so that a line break in a stranger's text cannot pass for another argument.
  const request = Object.entries(args)
    .map(([name, value]) => `${JSON.stringify(name).slice(1, -1)}: ${JSON.stringify(value)}`)
    .join('\n');
  const isWhole = card.kind !== 'browser' && request.length <= MAX_REQUEST_CHARS;
  return {
    title:
      card.kind === 'vendor'
        ? `${card.title}: ${card.vendorName}`
        : card.kind === 'document'
          ? `Create document: ${card.document.name}`
          : card.title,
    what: joined(
      '\n',
      `Tool: ${toolName}`,
      card.consequence,
      card.destination && `Connection: ${card.destination}`,
      why,
      isWhole && request,
    ),
    isWhole,
  };
}

function inputGate(runId: string, panel: PendingInput): Gate {
  const { inputId, panelType, props } = panel;
  const answering = (
    id: string,
    label: string,
    answer?: object,
    tone: DecisionAction['tone'] = 'ghost',
  ): DecisionAction => ({
    id,
    label,
    tone,
    resolves: { via: 'runs.provideInput', runId, inputId, answer: answer ? JSON.stringify(answer) : '' },
  });
  const gate = { key: inputId, kind: 'question', lifecycle: 'awaiting_input', panel } as const;
  const open = [answering('answer', 'Answer', undefined, 'primary')];
  const approval = panelType === 'tool_approval' ? describeToolApproval(props) : null;
  if (approval) {
    const choices = [
      answering('approve', 'Approve', { action: 'approve' }, 'primary'),
      answering('reject', 'Not now', { _cancelled: true }),
    ];
    return {
      ...gate,
      title: approval.title,
      what: approval.what,
      actions: approval.isWhole ? choices : open,
    };
  }
  const question = textOf(props.question) ?? textOf(props.title) ?? textOf(props.message);
  const options =
    panelType === 'ask_user' && Array.isArray(props.options)
      ? props.options.flatMap((option) => textOf(option) ?? [])
      : [];
  const choices = options.map((option, place) => answering(`option-${place}`, option, { answer: option }));
  return {
    ...gate,
    title: question ?? 'A question for you',
    what: joined('\n', question, textOf(props.context)) || null,
    actions: choices.length > 0 && choices.length <= MAX_OPTIONS ? choices : open,
  };
}

function gateOf({ id: runId, status, pendingInput, awaitingStep }: PendingRun): Gate | undefined {
  if (status === 'awaiting_input') {
    const panel = PendingInputSchema.safeParse(pendingInput).data;
    return panel && inputGate(runId, panel);
  }
  const stepId = awaitingStep?.id ?? listRunSteps(runId).at(-1)?.id;
  if (!stepId) return undefined;
  if (status === 'awaiting_step_advance') {
    const actions: DecisionAction[] = [
      {
        id: 'continue',
        label: 'Continue',
        tone: 'primary',
        resolves: { via: 'runs.advanceStep', runId, stepId },
      },
    ];
    return {
      key: stepId,
      kind: 'question',
      lifecycle: status,
      title: 'A step is done. Go on to the next?',
      what: null,
      actions,
    };
  }
  const output: unknown = awaitingStep?.output;
  const result = isRecord(output) ? textOf(output.content) : undefined;
  return {
    key: stepId,
    kind: 'approval',
    lifecycle: status,
    title: result ? 'Review the result before it goes on' : 'Approve this work before it starts',
    what: result ?? awaitingStep?.name ?? null,
    actions: [
      {
        id: 'approve',
        label: 'Approve',
        tone: 'primary',
        resolves: { via: 'runs.approve', runId, stepId, approved: true },
      },
      {
        id: 'reject',
        label: 'Reject',
        tone: 'ghost',
        resolves: { via: 'runs.approve', runId, stepId, approved: false },
      },
    ],
  };
}

/** Its id names the question, so that what was typed for one never shows under the next. */
export function gateCardOf(run: PendingRun, now: number): DecisionCard | undefined {
  const gate = run.isAnswered ? undefined : gateOf(run);
  if (!gate) return undefined;
  const { key, ...card } = gate;
  const ageMs = Math.max(now - Date.parse(run.startTime), 0);
  return {
    ...card,
    id: `${card.kind}:${run.id}:${key}`,
    decisionKey: `workflow-run:${run.id}:${key}`,
    source: { type: 'workflow_run', id: run.id },
    statusChip: null,
    meta: run.taskTitle || run.playbookName || null,
    agentName: run.agentName || null,
    agentAvatar: run.agentAvatar || null,
    priority: null,
    href: run.playbookId ? `/jobs/${run.playbookId}/runs/${run.id}` : null,
    rank: rankFor({ blocking: true, ageMs }, now),
    ageMs,
    teammate: null,
  };
}
