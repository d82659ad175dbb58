import { createHash } from 'node:crypto';
import { createLogger } from '#main/log/index.ts';
import { RECIPIENT_FIELDS, recipientsIn, redactValue, valuesOf } from '#main/runtime/index.ts';
import { readableName } from '#shared/readableName.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import type { DispatchResult } from './executeWithRetry.ts';
import { addresseeOf, answeredMessage } from './sendIdentity.ts';
import type { PendingSend, SendKey, SendMeta } from './sendRecords.ts';

const log = createLogger('connection-dispatch');

const MAX_DESCRIBED_FIELDS = 6;
const MAX_DESCRIBED_CHARS = 80;

export interface SendTracker {
  /** `done`: it must not be done again. `repeats`: why the owner has to decide about it first. */
  earlier: { done: string } | { repeats: string } | undefined;
  /** The call leaves now, with the arguments that were approved. */
  handOver(input: ToolArgs): void;
  settle(result: DispatchResult): void;
}

export const hash = (...parts: unknown[]): string =>
  createHash('sha256').update(parts.join('\n')).digest('hex');

/** By them a payment is known again that names nobody, however it is worded. */
export const amountsIn = (input: ToolArgs): string =>
  [...valuesOf(input)]
    .flatMap(([path, text]) => (path.length > 0 && /^[\d.,]*\d$/.test(text) ? String(Number(text)) : []))
    .sort()
    .join(' ');

/** What is known of a call also while its account is away. */
export type NamedCall = Pick<ConnectionCall, 'qualifiedName' | 'toolName' | 'connectionName' | 'input'>;

export interface Doubts {
  /** What this call may do once more. */
  inDoubt: PendingSend[];
  /** Why the owner has to decide. */
  warning: string | undefined;
}

/**
 * A model words a call anew when it makes it again, so only that is another which names other people, and only once
 * somebody has seen both. Where nobody is named, other amounts make another call, once the owner knows of the first.
 */
export function doubtsAbout(
  call: NamedCall,
  { keyHash }: SendKey,
  { work, pending, wasSeen }: { work: string; pending: PendingSend[]; wasSeen(send: PendingSend): boolean },
): Doubts {
  const { qualifiedName, input } = call;
  const addressee = addresseeOf(input);
  const amounts = amountsIn(input);
  const isAnother = (send: PendingSend) =>
    wasSeen(send) &&
    (addressee && send.addressee
      ? send.addressee !== addressee
      : send.isTold && (send.amounts === '' || send.amounts !== amounts));
  const inDoubt = pending.filter(
    (send) => send.tool === qualifiedName && (send.keyHash === keyHash || !isAnother(send)),
  );
  return { inDoubt, warning: inDoubt.length > 0 ? warningOf(call, keyHash, inDoubt, work) : undefined };
}

export function metaOf(
  { qualifiedName: tool, act }: ConnectionCall,
  input: ToolArgs,
  { secrets, incognito }: DispatchOptions,
): SendMeta {
  if (incognito) return { tool, call: 'its words are not kept' };
  const addressee = addresseeOf(input);
  const people = act.reaches && recipientsIn(input);
  const answers = answeredMessage(input);
  return redactValue(
    {
      tool,
      call: describe(redactValue(input, secrets)),
      amounts: amountsIn(input),
      ...(addressee && { addressee }),
      ...(answers && { answers }),
      ...(people?.length && { people }),
    },
    secrets,
  );
}

/** Enough for the owner to look for the call in its service. */
export function describe(input: ToolArgs): string {
  const isRecipient = (field: string) => Number(RECIPIENT_FIELDS.includes(field));
  return Object.entries(input)
    .sort(([a], [b]) => isRecipient(b) - isRecipient(a))
    .slice(0, MAX_DESCRIBED_FIELDS)
    .map(([field, value]) => {
      const text = `${field}: ${typeof value === 'string' ? value : JSON.stringify(value)}`.replace(
        /\s+/g,
        ' ',
      );
      return text.length > MAX_DESCRIBED_CHARS
        ? `${text.slice(0, MAX_DESCRIBED_CHARS).toWellFormed()}…`
        : text;
    })
    .join(', ');
}

function warningOf(
  { toolName, connectionName }: NamedCall,
  key: string,
  inDoubt: PendingSend[],
  work: string,
): string {
  const same = inDoubt.find(({ keyHash }) => keyHash === key);
  const named = (same ? [same] : inDoubt)
    .map(({ call }) => `“${readableName(toolName)}” (${call})`)
    .join(' and ');
  const doubt = `Earlier in this ${work}, ${named} went to ${connectionName} and was never confirmed: it may have been done already.`;
  return same
    ? `${doubt} This would do the same. Approve to do it now.`
    : `${doubt} This one differs from it. Approve unless it would do the same again.`;
}

export const hasSucceeded = (result: DispatchResult): boolean => result.ok && !result.isError;

/** Whether it was done. Undefined where nobody can tell. */
export function wasDone(result: DispatchResult): boolean | undefined {
  if (hasSucceeded(result)) return true;
  return result.outcomeUnknown ? undefined : false;
}

/** The service has answered. What can't be noted down must not turn that into a failure. */
export function guarded(write: () => void): void {
  try {
    write();
  } catch (err) {
    log.error({ err }, 'The end of a call could not be recorded: it counts as unconfirmed');
  }
}
