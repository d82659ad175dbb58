import { createHash } from 'node:crypto';
import { createLogger } from '#main/log/index.ts';
import { RECIPIENT_FIELDS, recipientsIn, redactValue } from '#main/runtime/index.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import { type DispatchResult, reportedFailureMayHaveHappened } from './executeWithRetry.ts';
import { mcpErrorText } from './resultContent.ts';
import { addresseeOf } from './sendIdentity.ts';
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

/**
 * What this call may do once more. A model words a call anew when it makes it again, so only that is another which
 * names other people, and only once somebody has seen both.
 */
export function doubtsAbout(
  { qualifiedName, input }: ConnectionCall,
  { keyHash }: SendKey,
  pending: PendingSend[],
  wasSeen: (send: PendingSend) => boolean,
): PendingSend[] {
  const addressee = addresseeOf(input);
  const isAnother = (send: PendingSend) =>
    wasSeen(send) && Boolean(addressee && send.addressee && send.addressee !== addressee);
  return pending.filter(
    (send) => send.tool === qualifiedName && (send.keyHash === keyHash || !isAnother(send)),
  );
}

export function metaOf(
  { qualifiedName: tool, reaches }: ConnectionCall,
  input: ToolArgs,
  { secrets, incognito }: DispatchOptions,
): SendMeta {
  if (incognito) return { tool, call: 'its words are not kept' };
  const addressee = addresseeOf(input);
  const people = reaches && recipientsIn(input);
  return redactValue(
    {
      tool,
      call: describe(redactValue(input, secrets)),
      ...(addressee && { addressee }),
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

export function warning(
  { toolName, connectionName }: ConnectionCall,
  key: SendKey,
  inDoubt: PendingSend[],
  work: 'run' | 'chat',
): string {
  const same = inDoubt.find(({ keyHash }) => keyHash === key.keyHash);
  const named = (same ? [same] : inDoubt).map(({ call }) => `${toolName} (${call})`).join(' and ');
  const doubt = `Earlier in this ${work}, ${named} went to ${connectionName} and was never confirmed: it may have been done already.`;
  return same
    ? `${doubt} This is the same call. Approve to do it now.`
    : `${doubt} This call differs from it. Approve unless it would do the same again.`;
}

export const hasSucceeded = (result: DispatchResult): boolean => result.ok && !result.isError;

export const mayHaveBeenDone = (result: DispatchResult): boolean =>
  result.outcomeUnknown === true ||
  (result.ok && reportedFailureMayHaveHappened(mcpErrorText(result.result)));

/** The service has answered. What can't be noted down must not turn that into a failure. */
export function guarded(write: () => void): void {
  try {
    write();
  } catch (err) {
    log.error({ err }, 'The end of a call could not be recorded: it counts as unconfirmed');
  }
}
