/*
 * Judges one outgoing call before it is made and answers with a verdict. Calls that reach nobody,
 * or that have no run while the owner is present, leave early and without an event. The rest have
 * their recipients classified, and `decideAct` weighs the result against the owner's presence and
 * what he has allowed. The call is then refused, let through with a note of the doubt, or let
 * through as permitted, and each of these paths records an event through `record`.
 */
import { createLogger } from '#main/log/index.ts';
import { recordContractEvent, type ContractEvent } from '#main/oversight/index.ts';
import { resolveSelfAddresses, type RecipientVerdict } from '#main/plans/index.ts';
import { decideAct } from '#shared/approval/index.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { isAllowedMessage } from './allowedMessages.ts';
import { classifyMessage, reachesPeople } from './messageRecipients.ts';
import type { DispatchVerdict } from './recheckDispatchReadiness.ts';

const log = createLogger('send-approval');

/**
 * Keeps an event small however many arguments a call brings: of 25 names the first 20 are
 * recorded.
 */
const MAX_ARG_FIELDS = 20;

export interface SendCheck {
  toolName: string;
  workspaceId: string;
  runId?: string | undefined;
  stepId?: string | undefined;
  sideEffects: SideEffectType | undefined;
  args: Record<string, unknown>;
  unattended: boolean;
  /** What the compiled plan says about the step: false when it expects the owner to be the recipient. */
  declaredApprovalRequired?: boolean | undefined;
  /**
   * Replaces the lookup by workspace. An empty list counts as given, so then nobody is recognised
   * as the owner.
   */
  selfAddresses?: readonly string[];
}

const proceed = (reasonCode: string): DispatchVerdict => ({ action: 'proceed', reasonCode });

/** Stops a run that nobody watches from writing to anybody but the owner. */
export function checkSendApproval(input: SendCheck): DispatchVerdict {
  const { toolName, workspaceId, runId, sideEffects, args, unattended } = input;
  if (!reachesPeople(toolName, sideEffects, args)) return proceed('not_external_send');
  if (runId === undefined && !unattended) return proceed('no_run');
  try {
    const verdict = classifyMessage(args, input.selfAddresses ?? resolveSelfAddresses(workspaceId));
    // Looked up for unattended runs only. The permission holds for the same tool, version of the
    // workflow and whole set of people, so one more recipient voids it.
    const allowed = unattended && isAllowedMessage(input) ? 'these_people' : 'everything';
    // A doubtful recipient counts as a stranger, just like an outsider. The owner and a message
    // that names nobody both pass as 'unnamed'.
    const { answer } = decideAct(
      { effect: 'external_send', reaches: verdict && verdict.class !== 'self' ? 'strangers' : 'unnamed' },
      { isOwnerHere: !unattended, allowed },
    );
    if (verdict && answer === 'leave') return refuse(input, verdict);
    // What names nobody, such as a post to a channel, still needs an approval that the owner gave beforehand.
    if (!unattended || !verdict) {
      const reasonCode = unattended ? 'recipient_unreadable' : 'attended_run';
      observe(input, verdict, reasonCode);
      return proceed(reasonCode);
    }
    // Only unattended calls that name somebody get here. The reason code describes the recipient,
    // so for people whom the owner has allowed it is `allowed` that explains why the message
    // passed.
    record(input, {
      kind: 'policy_allowed',
      mode: 'enforced',
      outcome: 'ok',
      reasonCode: verdict.reasonCode,
      detail: { unattended: true, allowed, declaredApprovalRequired: input.declaredApprovalRequired },
    });
    return proceed(verdict.reasonCode);
  } catch (err) {
    log.warn({ err, tool: toolName }, 'The recipients of a message could not be checked');
    // Nobody could step in during an unattended run, so there a failed check means a refusal. The
    // `try` spans the recording too, so an error thrown by it also ends here.
    if (!unattended) return proceed('check_failed');
    const message = `"${toolName}" was not sent: its recipients could not be checked. Say so in your answer.`;
    return { action: 'refuse', reasonCode: 'check_failed', message };
  }
}

function refuse(input: SendCheck, verdict: RecipientVerdict): DispatchVerdict {
  const { toolName, declaredApprovalRequired } = input;
  // Undefined means that the plan says nothing about the recipient, which is no divergence.
  const hasDiverged = declaredApprovalRequired === false;
  const reasonCode = hasDiverged ? 'recipient_diverged_from_plan' : 'external_send_unattended';
  record(input, {
    kind: 'policy_blocked',
    mode: 'enforced',
    outcome: 'invalid',
    reasonCode,
    detail: {
      unattended: true,
      recipientClass: verdict.class,
      recipientReason: verdict.reasonCode,
      declaredApprovalRequired,
    },
  });
  log.warn({ tool: toolName, reasonCode }, 'A message of an unattended run was not sent');
  const message = [
    `"${toolName}" was not sent. This run is executing unattended — nobody is present to approve it — and the ` +
      'recipient is not the workspace owner, so an outbound message to another person needs a human first.',
    hasDiverged &&
      'The compiled plan for this run says this message goes to the user themselves, so this recipient is a ' +
        'departure from the approved plan.',
    'It is kept as you wrote it, and Home asks the owner about it. So do NOT send it again, save it elsewhere or ask ' +
      'about it. Do the rest of the work, and say once in your final answer that delivery was withheld pending ' +
      'approval, naming the intended recipient. Leave it out of the headline, teaser and highlights of the summary, ' +
      'which stay after the owner has decided. Where that is all there is to tell, make the summary silent.',
  ];
  // `sendGuard` looks at the message alone, so a refusal without one would let the call through.
  // The filter drops the `false` that stands where nothing diverged.
  return { action: 'refuse', reasonCode, message: message.filter(Boolean).join(' ') };
}

function observe(input: SendCheck, verdict: RecipientVerdict | undefined, reasonCode: string): void {
  const { unattended, declaredApprovalRequired = null, args } = input;
  record(input, {
    kind: 'policy_would_block',
    mode: 'log_only',
    outcome: 'degraded',
    reasonCode,
    detail: {
      unattended,
      recipientClass: verdict?.class ?? null,
      declaredApprovalRequired,
      // Their names only: the values are the message.
      argFields: Object.keys(args).slice(0, MAX_ARG_FIELDS),
    },
  });
}

function record(
  { workspaceId, runId, stepId, toolName }: SendCheck,
  event: Omit<ContractEvent, 'workspaceId'>,
): void {
  recordContractEvent({ workspaceId, runId, stepId, toolName, ...event });
}
