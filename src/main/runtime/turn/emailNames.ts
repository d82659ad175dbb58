import { setTimeout } from 'node:timers/promises';
import { findBuiltinConnection, mcpBridge, resultText } from '#main/connections/index.ts';
import type { ApprovalFact } from '#shared/approval/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { LOOK_UP_MS } from './thingsOfCall.ts';

type Args = Record<string, unknown>;

/** How each service's emails are read. Both begin with lines of their own, before the first word of the sender's. */
const EMAIL_READERS: Readonly<Record<string, string>> = {
  'google-workspace': 'gmail_read',
  'microsoft-365': 'outlook_read_message',
};
/** More are told by their senders. */
const MOST_EMAILS = 10;
/** Services refuse whoever asks for much at once. */
const READ_AT_ONCE = 20;

const idsIn = ({ messageIds, messageId, inReplyTo }: Args): string[] =>
  [messageIds, messageId, inReplyTo].flat().flatMap((id) => textOf(id) ?? []);

/** They stay as they were written. */
export const namesEmails = (integrationId: string | undefined, args: Args): boolean =>
  integrationId !== undefined && Object.hasOwn(EMAIL_READERS, integrationId) && idsIn(args).length > 0;

interface EmailHead {
  id: string;
  subject: string;
  from: string;
}

/** Those that could be read while the owner's question waits. */
async function readHeads(connectionId: string, reader: string, ids: string[]): Promise<EmailHead[]> {
  const heads: EmailHead[] = [];
  const left = ids.values();
  const signal = AbortSignal.timeout(LOOK_UP_MS);
  const readOn = async () => {
    for (const id of left) {
      if (signal.aborted) return;
      const answer = await mcpBridge.callTool(connectionId, reader, { messageId: id }).catch(() => []);
      const [lines = ''] = resultText(answer).split('\n\n', 1);
      const field = (name: string) => new RegExp(`^${name}: (.+)$`, 'm').exec(lines)?.[1];
      if (lines)
        heads.push({
          id,
          subject: field('Subject') ?? 'No subject',
          from: field('From') ?? 'an unknown sender',
        });
    }
  };
  const late = setTimeout(LOOK_UP_MS, undefined, { ref: false });
  await Promise.race([Promise.all(Array.from({ length: READ_AT_ONCE }, readOn)), late]);
  return heads.toSorted((one, other) => ids.indexOf(one.id) - ids.indexOf(other.id));
}

/** Which emails a call is about: nobody knows one by its id. Without them the card still says how many there are. */
export async function emailNames(
  connectionId: string,
  integrationId: string | undefined,
  args: Args,
): Promise<Record<string, string> | undefined> {
  const reader = integrationId && EMAIL_READERS[integrationId];
  const ids = idsIn(args);
  if (!reader || ids.length === 0) return undefined;
  const heads = ids.length > MOST_EMAILS ? [] : await readHeads(connectionId, reader, ids);
  return Object.fromEntries(heads.map(({ id, subject, from }) => [id, `“${subject}” from ${from}`]));
}

/** Of many emails, who has written how many. A customer's that does not belong there stands among the first. */
export async function emailSenders(
  connectionId: string,
  integrationId: string | undefined,
  args: Args,
): Promise<ApprovalFact | undefined> {
  const reader = integrationId && EMAIL_READERS[integrationId];
  const ids = idsIn(args);
  if (!reader || ids.length <= MOST_EMAILS) return undefined;
  const heads = await readHeads(connectionId, reader, ids);
  const senders = [...Map.groupBy(heads, ({ from }) => from)].toSorted(
    ([, some], [, others]) => some.length - others.length,
  );
  const unread = ids.length - heads.length;
  const lines = senders.map(([from, emails]) => `${emails.length} from ${from}`);
  return { label: 'Emails', text: [...lines, ...(unread > 0 ? [`${unread} more`] : [])].join('\n') };
}

/** The emails that one of Tavrin's own tools takes from the owner's Gmail. */
export async function emailsTaken(workspaceId: string, { messageIds }: Args): Promise<ApprovalFact[]> {
  const gmail = findBuiltinConnection(workspaceId, 'google-workspace');
  if (!gmail) return [];
  const args = { messageIds };
  const senders = await emailSenders(gmail.id, 'google-workspace', args);
  if (senders) return [senders];
  const names = Object.values((await emailNames(gmail.id, 'google-workspace', args)) ?? {});
  const others = idsIn(args).length - names.length;
  if (names.length === 0) return [];
  return [{ label: 'Emails', text: [...names, ...(others > 0 ? [`and ${others} more`] : [])].join('\n') }];
}
