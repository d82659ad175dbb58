import { bareMcpToolName } from '#main/connections/index.ts';
import { gateAnswer } from '#main/contracts/inputGates.ts';
import { type Approval, QUIT_REASON, readApproval } from '#main/runtime/index.ts';
import type { NewHold } from '#main/lib/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import type { KnownOfCall } from '#shared/approval/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { awayAmong } from '../checks/awayServices.ts';
import { askWithPanel, type AskingContext } from '../gates/askWithPanel.ts';
import { chatGateStore, type ChatGateRow } from '../gates/chatGateStore.ts';
import type { ToolArgs } from './connectionCall.ts';
import type { DispatchResult } from './executeWithRetry.ts';
import { notApproved } from './runApprovalGate.ts';
import { wasDone } from './sendTracker.ts';
import { doubtsInChat } from './trackInChat.ts';
import { watchOwnersWords } from './watchOwnersWords.ts';

/** A yes to a call that was asked for before its account was there. */
export interface EarlyApproval extends Approval {
  /** What the owner was shown. */
  props: Record<string, unknown>;
  /** When the question was first put. */
  askedAt: string;
  /** Tells what the owner has said since then and was not told here. */
  ownersWords: () => string | undefined;
}

/**
 * Makes a call of a chat. One about which it was asking when Tavrin closed begins with the question, as it stood: the
 * account may be on its way, or signed out. While that keeps an approved call from being made, its question comes back
 * and says so. `dispatch` asks anew only where something has come up that the owner was not shown.
 */
export async function repeatWaitingCall(
  context: AskingContext & Pick<ToolExecutionContext, 'noteActs'>,
  connectionId: string,
  dispatch: (approval?: EarlyApproval) => Promise<DispatchResult>,
): Promise<DispatchResult> {
  let question = questionBefore(context);
  // What the agent had written, where the owner's changes are not a part of the call yet.
  let written = {};
  let away: NewHold | undefined;
  if (!question) {
    const result = await dispatch();
    away = isLeftUndone(result) ? awayAmong([connectionId]) : undefined;
    question = away && approvedQuestion(context);
    if (!question) return result;
    written = { args: question.props.args };
  }
  const asked = withoutHindrance(question.props);
  // What he changed before stands on the panel from then on.
  const props: Record<string, unknown> = { ...asked, args: readApproval(question.answer).args ?? asked.args };
  const qualifiedName = textOf(props.toolName) ?? '';
  const askedAt = textOf(props.writtenAt) ?? question.createdAt;
  const { effect: sideEffect = 'external_send' } = (props.known ?? {}) as KnownOfCall;
  const ownersWords = watchOwnersWords(
    { sideEffect, input: props.args as ToolArgs },
    { workspaceId: context.workspaceId, chatId: context.task.sessionId },
    askedAt,
  );
  let { args } = props;
  // Tavrin may have ended while it was being done.
  const { warning } = doubtsInChat(
    {
      qualifiedName,
      toolName: bareMcpToolName(qualifiedName, connectionId),
      connectionName: textOf(props.connectionName) ?? connectionId,
      input: props.args as ToolArgs,
    },
    context.workspaceId,
    question.sessionId,
  );
  let told: string | undefined;
  for (;;) {
    const hindrance = away && hindranceBy(away, textOf(props.connectionName));
    context.noteActs?.(false);
    told = linesOf(told, ownersWords());
    const reason = linesOf(warning, told, hindrance?.reason ?? textOf(props.reason));
    const outcome = await askWithPanel(context, {
      panelType: 'tool_approval',
      gateKind: 'ui_panel',
      props: { ...props, args, ...hindrance, ...(reason && { reason }) },
    });
    const answer = gateAnswer(outcome);
    const approval = readApproval(answer ?? null);
    if (!approval.approved) {
      const { error, declined } = notApproved(qualifiedName, answer !== undefined);
      return { ok: false, error, ...(declined && { declined }), dispatchPhase: 'not_dispatched' };
    }
    args = approval.args ?? args;
    const result = await dispatch({
      ...approval,
      args: args as ToolArgs,
      props: { ...props, ...written, reason },
      askedAt,
      ownersWords,
    });
    if (!isLeftUndone(result)) return result;
    away = awayAmong([connectionId]);
    // Who approves and closes Tavrin at once finds the question again, should the call not have left by then.
    if (!away && context.signal?.reason !== QUIT_REASON) return result;
  }
}

const isLeftUndone = (result: DispatchResult): boolean =>
  wasDone(result) === false && (result.ok || !result.declined);

const hindranceBy = ({ cause }: NewHold, account = 'The account') => ({
  hinderedBy: cause,
  // It stays true once the account is back.
  reason: `${account} was not available when you approved this, so it was not done. Approve it again once the account is back.`,
  // Who has allowed everything in the chat would answer at once, and again and again.
  forceConfirm: true,
});

/** The one that the call under way has just had its yes to. */
function approvedQuestion({ task, trace }: AskingContext): ChatGateRow | undefined {
  const last = trace.findLast(({ type }) => type === 'ui_panel' || type === 'tool_call');
  if (task.runId !== undefined || last?.type !== 'ui_panel') return undefined;
  const question = chatGateStore.getByInputId(last.inputId);
  return question?.panelType === 'tool_approval' && readApproval(question.answer).approved
    ? question
    : undefined;
}

/** Each once: what was told before Tavrin closed stands in the reason of that question. */
const linesOf = (...texts: (string | undefined)[]): string =>
  [...new Set(texts.flatMap((text) => text?.split('\n') ?? []))].filter(Boolean).join('\n');

function questionBefore({ task, trace }: AskingContext): ChatGateRow | undefined {
  const call = trace.findLast((event) => event.type === 'tool_call');
  if (task.runId !== undefined || !call?.repeats) return undefined;
  return chatGateStore.getByInputId(call.repeats);
}

/** What kept the call from being made then may be over. */
function withoutHindrance(props: Record<string, unknown>): Record<string, unknown> {
  if (!props.hinderedBy) return props;
  const { hinderedBy: _cause, reason: _reason, forceConfirm: _forced, ...asked } = props;
  return asked;
}
