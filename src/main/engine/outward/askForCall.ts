/*
 * Puts a call before the owner and returns either his refusal or the exact arguments to send. An
 * approval given earlier may stand in for the first question. After each approval the world is
 * checked again: other answers, the sending account, the owner's own words, the facts shown and
 * his edits. Whatever fails a check becomes the remark of a new question, and the loop ends only
 * with a refusal or with an approval that passes them all. The owner sees redacted arguments
 * throughout; the secrets are put back only after he has approved.
 */
import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import { gateAnswer } from '#main/contracts/inputGates.ts';
import { isFromSafetyCopy } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { askMailboxAddress } from '#main/plans/index.ts';
import {
  allowFromNowOn,
  haveThingsChanged,
  knownOfCall,
  noteOwnerChanges,
  offerToAllow,
  readApproval,
  redactValue,
  restoreSecrets,
  whyAsked,
} from '#main/runtime/index.ts';
import { buildApprovalPresentation, type ActDecision, type KnownOfCall } from '#shared/approval/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { textOf } from '#shared/isRecord.ts';
import { isAnsweredAlready } from '../checks/ownAnswers.ts';
import { askWithPanel } from '../gates/askWithPanel.ts';
import { readRun } from '../runs.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import { answeredMessage, hasReached } from './sendIdentity.ts';
import { answeredElsewhere, chatSendStream, runSendStream } from './sendRecords.ts';
import { watchOwnersWords } from './watchOwnersWords.ts';
import { writtenAt } from './writtenAt.ts';

const log = createLogger('connection-dispatch');

export interface CallQuestion {
  call: ConnectionCall;
  options: DispatchOptions;
  reason?: string | undefined;
  decision: ActDecision;
  /** The owner may allow such calls for good. */
  standingAllowed?: boolean;
}

export type CallAnswer =
  | { approved: true; input: ToolArgs; standing: boolean }
  /** `answered` is false when nobody has said no either. */
  | { approved: false; answered: boolean };

/** Shows the owner a call as it will be made. Changed arguments are checked as if the agent had sent them. */
export async function askForCall({
  call,
  options,
  reason,
  decision,
  standingAllowed = false,
}: CallQuestion): Promise<CallAnswer> {
  const { qualifiedName: toolName, connectionName, integrationId, page } = call;
  const { workspaceId, runId, sessionId, secrets } = options;
  let early = options.earlyApproval;
  const task = { ...(runId && { runId }), ...(sessionId && { sessionId }) };
  // Three forms of the arguments are kept apart: `call.input` is the real one, `masked` has the
  // page's own masking where there is a page, and `shown` also has the secrets redacted.
  const masked = page?.masked ?? call.input;
  const shown = redactValue(masked, secrets);
  let args = early?.args ?? shown;
  const message = { runId, toolName };
  const allowable =
    decision.mayRepeat && !options.roomScope ? offerToAllow({ ...message, args: call.input }) : undefined;
  const lookUp = async () => (await knownOfCall(workspaceId, toolName, call.input)).known;
  // With an early approval these are the facts that the owner saw then, not fresh ones. The
  // comparison after the approval needs them to notice what has changed since.
  let found = early ? (early.props.known as KnownOfCall | undefined) : await lookUp();
  const written = early?.askedAt ?? writtenAt(options);
  const isOfCopy = isFromSafetyCopy(written);
  let remark = reason ?? (isOfCopy ? OF_COPY : (page?.reason ?? whyAsked(decision)));
  const ofFiles = call.attached?.known;
  // Made once, before the loop, because it remembers that it has already told of an answer.
  const isAnswered = watchAnswers(call, options, written);
  if ((runId || early) && (await isAnswered())) remark = ANSWERED;
  const isChanged = early && !isSameCall(early.props, { args: shown, connectionName, known: ofFiles });
  const ownersWords = early?.ownersWords ?? watchOwnersWords(call, options, written);
  const isMessage = call.sideEffect === 'external_send';
  let account = early ? textOf(early.props.sender) : call.account;
  // One remark per line, empty ones dropped. The test of an early approval below relies on the
  // line breaks.
  remark = [ownersWords(), isChanged && CHANGED, remark].filter(Boolean).join('\n');
  // A pass after the first always asks with `forceConfirm`, since `early` is used up in the first.
  for (let isAskedAgain = false; ; isAskedAgain = true) {
    const names = { ...found?.names, ...ofFiles?.names };
    // What this call does may be more than its tool does in general.
    const known = redactValue({ ...found, ...ofFiles, names, effect: call.sideEffect }, secrets);
    // To whom something has gone since the copy was made, nobody knows.
    if (isOfCopy) delete known.newPeople;
    // The stored props and the presentation are built from this one object, so they cannot differ.
    // The page's card comes last and wins where keys coincide.
    const named = {
      toolName,
      args,
      connectionName,
      ...(integrationId && { integrationId }),
      known,
      ...page?.card,
    };
    const ask = async () => {
      const outcome = await askWithPanel(
        { ...options, workspaceId, task },
        {
          panelType: 'tool_approval',
          gateKind: 'ui_panel',
          props: {
            ...named,
            presentation: buildApprovalPresentation(named),
            ...(remark && { reason: remark }),
            ...(isMessage && { writtenAt: written }),
            ...(account && { sender: account }),
            // Who has allowed all the rest did not know the new remark.
            ...((decision.isForced || isAskedAgain) && { forceConfirm: true }),
            ...(standingAllowed && { standingAllowed }),
            ...(allowable && { allowable }),
          },
        },
      );
      // Without an answer this reads as not approved, and `answered` stays false, which tells
      // silence from a refusal.
      const answer = gateAnswer(outcome);
      return { ...readApproval(answer ?? null), answered: answer !== undefined };
    };
    // An early approval counts only if each line of the present remark stood in the reason that
    // the owner read. If CHANGED has been put before the old reason, that line is missing from
    // `told`, and he is asked again.
    const told = textOf(early?.props.reason) ?? '';
    const isToldAll = remark.split('\n').every((line) => told.includes(line));
    const given = early && isToldAll ? { ...early, answered: true } : await ask();
    early = undefined;
    const { approved, args: editedArgs, standing = false, answered } = given;
    if (!approved) return { approved, answered };
    // What the owner saw last is what he has approved.
    args = editedArgs ?? args;
    // From here on each check that fails sets a remark and asks again. The owner's edits live on
    // in `args`, so the next question shows them.
    if (await isAnswered()) {
      remark = ANSWERED;
      continue;
    }
    const accountNow = account && (await askMailboxAddress(call.connectionId));
    if (accountNow && accountNow !== account) {
      remark = `While this waited here, ${connectionName} was signed in as ${accountNow}. It would ${isMessage ? 'leave from there, and not from' : 'be done there, and not for'} ${account}.`;
      // The new account becomes the one to compare with. Otherwise the next approval would fail on
      // the same difference.
      account = accountNow;
      continue;
    }
    const saidMeanwhile = ownersWords();
    if (saidMeanwhile) {
      remark = saidMeanwhile;
      continue;
    }
    if (
      await haveThingsChanged({ toolName, args: call.input, ...(integrationId && { integrationId }) }, found)
    ) {
      // Looked up again for the same reason: compared with the old facts, the change would be
      // found after every approval.
      found = await lookUp();
      remark = CHANGED;
      continue;
    }
    const accept = (input: ToolArgs): CallAnswer => {
      if (standing && allowable) allowFromNowOn({ ...message, args: input });
      return { approved, input, standing };
    };
    // Compared by identity: `args` is still the object `shown` only if nobody replaced it. Then
    // the real input goes out as it was, with nothing to restore.
    if (args === shown) return accept(call.input);
    // Secrets are restored first, then the page's masking is undone. If `unmask` yields nothing, a
    // hidden password has lost its place and the owner is asked again.
    const edited = restoreSecrets(args, masked, shown) as ToolArgs;
    const input = page ? page.unmask(edited) : edited;
    const fault = input
      ? faultOfChange(call, input)
      : 'Leave the hidden password in its field, or take it out.';
    if (input && !fault) {
      // Gets the redacted forms of both, not the input with its secrets.
      noteOwnerChanges(options, shown, args);
      return accept(input);
    }
    remark = `These changes can't be sent. ${fault}`;
  }
}

const OF_COPY =
  'This stands as it did in the safety copy of your data, and may have been done since then. Look before you approve it.';
const ANSWERED =
  'While this waited here, the same message was answered from elsewhere. Approve only if a second answer should follow.';

const CHANGED =
  'While this waited here, what it would use was changed. Approve it only if it should go out as it stands now.';

/** Also its files are those that stood there, and not only called so. */
const isSameCall = (
  { args, connectionName, known }: Record<string, unknown>,
  now: { args: unknown; connectionName: string; known: KnownOfCall | undefined },
): boolean =>
  connectionName === now.connectionName &&
  stableJson(args) === stableJson(now.args) &&
  stableJson((known as KnownOfCall | undefined)?.documents ?? {}) === stableJson(now.known?.documents ?? {});

/** Tells once that the owner, a chat or another run has answered the message to which this call is an answer. */
function watchAnswers(
  { qualifiedName, input }: ConnectionCall,
  { workspaceId, runId, chatId = '' }: DispatchOptions,
  written: string,
) {
  const message = answeredMessage(input);
  const stream = runId ? runSendStream(runId) : chatSendStream(chatId);
  const since = (runId && readRun(runId)?.startTime) || written;
  // Once true, later calls return false. So the owner is warned one time, and his next approval is
  // not held up by the same answer.
  let isTold = false;
  return async (): Promise<boolean> => {
    if (isTold || !message) return false;
    const people = answeredElsewhere(workspaceId, { stream, message, since });
    isTold =
      (people.length > 0 && hasReached(people, input)) ||
      (await isAnsweredAlready(qualifiedName, input, since));
    return isTold;
  };
}

/** What the tool would refuse in the changed arguments, unless it would refuse the old ones as well. */
function faultOfChange(
  { connectionId, toolName, input }: ConnectionCall,
  changed: ToolArgs,
): string | undefined {
  const declared = mcpBridge.getMcpToolSchema(connectionId, toolName);
  if (!declared) return undefined;
  try {
    const schema = z.fromJSONSchema(declared);
    const { error } = schema.safeParse(changed);
    // A fault counts only if the old arguments pass the schema. If both fail, the owner's change
    // is not to blame and the call may go on.
    return error && schema.safeParse(input).success ? z.prettifyError(error) : undefined;
  } catch (err) {
    // Servers use more of JSON Schema than can be read here. They check their arguments themselves.
    log.debug({ err, toolName }, 'The schema of a tool could not be read');
    return undefined;
  }
}
