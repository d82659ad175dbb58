import { contractLedger, type ContractEvent } from '#main/contracts/observers.ts';
import { isProvided } from '#main/contracts/service.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { textsOf } from '../../credentials/textsOf.ts';
import {
  classifyRecipient,
  normalizeEmailAddress,
  resolveSelfAddresses,
  type RecipientVerdict,
} from './recipients.ts';
import type { DispatchVerdict } from './recheckDispatchReadiness.ts';

const log = createLogger('send-approval');

export const RECIPIENT_FIELDS: readonly string[] = [
  'to',
  'cc',
  'bcc',
  'recipient',
  'recipients',
  'toRecipients',
  'ccRecipients',
  'bccRecipients',
  'to_email',
  'toEmail',
  'email',
  'emails',
  'email_address',
  'emailAddress',
];
/** Addresses here say from where the message goes, not to whom. */
const SENDER_FIELD = /^(?:account|from|reply_?to|sender|user)/i;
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
  selfAddresses?: readonly string[];
}

const proceed = (reasonCode: string): DispatchVerdict => ({ action: 'proceed', reasonCode });

/** Stops a run that nobody watches from writing to anybody but the owner. */
export function checkSendApproval(input: SendCheck): DispatchVerdict {
  const { toolName, workspaceId, runId, sideEffects, args, unattended } = input;
  if (sideEffects !== 'external_send') return proceed('not_external_send');
  if (runId === undefined) return proceed('no_run');
  try {
    const recipients = extractRecipients(args);
    const verdict = classifyAll(recipients, input.selfAddresses ?? resolveSelfAddresses(workspaceId));
    if (!unattended || !verdict || verdict.class === 'unresolved') {
      const reasonCode = unattended ? (verdict?.reasonCode ?? 'recipient_unreadable') : 'attended_run';
      observe(input, verdict, reasonCode);
      return proceed(reasonCode);
    }
    if (verdict.class === 'external') return refuse(input, verdict);
    record(input, {
      kind: 'policy_allowed',
      mode: 'enforced',
      outcome: 'ok',
      reasonCode: verdict.reasonCode,
      detail: { unattended: true, declaredApprovalRequired: input.declaredApprovalRequired },
    });
    return proceed(verdict.reasonCode);
  } catch (err) {
    log.warn({ err, tool: toolName }, 'The recipients of a message could not be checked');
    return proceed('check_failed');
  }
}

/** Every address that the arguments name, each once. */
export function extractRecipients(args: Record<string, unknown>): string[] {
  const named = RECIPIENT_FIELDS.flatMap((field) => {
    const value = args[field];
    return (Array.isArray(value) ? value : [value]).flatMap(recipientTexts);
  });
  // Every service has names of its own for them: whatever else is an address and nothing more may be one, too.
  const others = Object.entries(args)
    .filter(([field]) => !RECIPIENT_FIELDS.includes(field) && !SENDER_FIELD.test(field))
    .flatMap(([, value]) => [...textsOf(value)].filter((text) => normalizeEmailAddress(text)));
  return [...new Set([...named, ...others].flatMap(splitAddresses))];
}

/** Some services take a record with a name and an address. */
const recipientTexts = (value: unknown): string[] =>
  isRecord(value)
    ? [...textsOf(value)].filter((text) => text.includes('@'))
    : typeof value === 'string'
      ? [value]
      : [];

/** A comma also stands inside quoted names: "Smith, Ada" <ada@example.org>. */
const splitAddresses = (list: string): string[] =>
  (list.match(/(?:"[^"]*"|[^",;])+/g) ?? [])
    .map((part) => (/<([^<>]*)>\s*$/.exec(part)?.[1] ?? part).trim())
    .filter(Boolean);

/** One outsider among the recipients makes it a message to an outsider. */
function classifyAll(
  recipients: readonly string[],
  ownAddresses: readonly string[],
): RecipientVerdict | undefined {
  const verdicts = recipients.map((recipient) => classifyRecipient(recipient, ownAddresses));
  const find = (wanted: RecipientVerdict['class']) => verdicts.find((verdict) => verdict.class === wanted);
  return find('external') ?? find('unresolved') ?? find('self');
}

function refuse(input: SendCheck, verdict: RecipientVerdict): DispatchVerdict {
  const { toolName, declaredApprovalRequired } = input;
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
    'Do NOT retry this send, and do NOT ask for approval: approval gates auto-resolve in an unattended run, so ' +
      'there is no human on the other end. Instead, keep the message you composed (save it as an artifact or return ' +
      'it as your output) and state clearly in your final answer that delivery was withheld pending approval, naming ' +
      'the intended recipient.',
  ];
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
  if (!isProvided(contractLedger)) return;
  contractLedger.recordContractEvent({ workspaceId, runId, stepId, toolName, ...event });
}
