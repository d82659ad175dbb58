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
const MOST_EMAILS = 10;

/** Which emails a call is about: nobody knows one by its id. */
export async function emailNames(
  connectionId: string,
  integrationId: string | undefined,
  { messageIds, messageId, inReplyTo }: Args,
): Promise<Record<string, string> | undefined> {
  const reader = integrationId && EMAIL_READERS[integrationId];
  const ids = [messageIds, messageId, inReplyTo].flat().flatMap((id) => textOf(id) ?? []);
  if (!reader || ids.length === 0) return undefined;
  const found = ids.slice(0, MOST_EMAILS).map(async (id) => {
    const lines = resultText(await mcpBridge.callTool(connectionId, reader, { messageId: id })).split(
      '\n\n',
      1,
    );
    const field = (name: string) => new RegExp(`^${name}: (.+)$`, 'm').exec(lines[0] ?? '')?.[1];
    return [
      id,
      `“${field('Subject') ?? 'No subject'}” from ${field('From') ?? 'an unknown sender'}`,
    ] as const;
  });
  const late = setTimeout(LOOK_UP_MS, undefined, { ref: false });
  // Without them the card still says how many there are.
  const names = await Promise.race([Promise.allSettled(found), late]);
  return Object.fromEntries((names ?? []).flatMap((one) => (one.status === 'fulfilled' ? [one.value] : [])));
}

/** The emails that one of Tavrin's own tools takes from the owner's Gmail. */
export async function emailsTaken(workspaceId: string, { messageIds }: Args): Promise<ApprovalFact[]> {
  const gmail = findBuiltinConnection(workspaceId, 'google-workspace');
  const ids = [messageIds].flat().filter(Boolean);
  if (!gmail || ids.length === 0) return [];
  const names = Object.values((await emailNames(gmail.id, 'google-workspace', { messageIds: ids })) ?? {});
  const others = ids.length - names.length;
  if (names.length === 0) return [];
  return [{ label: 'Emails', text: [...names, ...(others > 0 ? [`and ${others} more`] : [])].join('\n') }];
}
