import { and, eq, gte, inArray, lt, or, sql } from 'drizzle-orm';
import { getDb, inboxMailboxes, inboxMessages, seenItems } from '#main/db/index.ts';
import { resolveSelfAddresses } from '#main/plans/index.ts';
import { CHAT_SEND_STREAM_PREFIX, SEND_STREAM_PREFIX } from '#main/tools/index.ts';
import type { Act } from '#shared/approval/index.ts';
import { isEmailAddress } from '#shared/emailAddresses.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import {
  classifyMessage,
  isWrittenText,
  reachesPeople,
  RECIPIENT_FIELDS,
  recipientsIn,
  valuesOf,
} from './messageRecipients.ts';

interface OutgoingCall {
  workspaceId: string;
  toolName: string;
  sideEffects: SideEffectType | undefined;
  args: Record<string, unknown>;
  /** The schema of its arguments. */
  schema: Record<string, unknown> | undefined;
}

/** Who gets the message that a call sends; undefined for one that tells nobody anything. */
export function whoGets(call: OutgoingCall): Act['reaches'] {
  const { workspaceId, toolName, sideEffects, args, schema } = call;
  if (!reachesPeople(toolName, sideEffects, args)) return undefined;
  const own = resolveSelfAddresses(workspaceId);
  const verdict = classifyMessage(args, own);
  if (!verdict) return 'unnamed';
  if (verdict.class === 'self')
    return sideEffects === 'external_send' && demandsRecipient(schema) ? 'only_the_owner' : 'unnamed';
  const known = [...own, ...knownPeople(workspaceId, recipientsIn(args))];
  return classifyMessage(args, known, true)?.class === 'self' ? 'people_he_knows' : 'strangers';
}

/**
 * Whether the tool sends to those that the call names and to nobody else. An answer also goes to whoever wrote, and a
 * post to its channel: an address of the owner beside that says nothing.
 */
export function demandsRecipient({ required }: Record<string, unknown> = {}): boolean {
  return Array.isArray(required) && required.some((field) => RECIPIENT_FIELDS.includes(field));
}

/** Such as the one whose mails a filter looks for. */
const isSender = (path: readonly string[]): boolean => /^(?:from|sender)$/i.test(path.at(-1) ?? '');

/** Those whom a call names, wherever that is, and to whom nothing has gone from here yet. */
export function newPeopleIn(workspaceId: string, args: Record<string, unknown>): string[] {
  // A list that can be read in two ways stands there whole. Its names may look like addresses.
  const inPieces = (text: string) => text.replace(/"[^"]*"/g, ' ').split(/[\s,;<>]+/);
  const elsewhere = [...valuesOf(args)]
    .flatMap(([path, text]) => (isWrittenText(path) || isSender(path) ? [] : inPieces(text.toLowerCase())))
    .filter(isEmailAddress);
  const named = [...recipientsIn(args).flatMap(inPieces), ...elsewhere];
  const people = [...new Set(named)].filter((person) => person.includes('@'));
  const known = new Set([...resolveSelfAddresses(workspaceId), ...knownPeople(workspaceId, people)]);
  return people.filter((person) => !known.has(person));
}

const ANSWERED = ['sent', 'replied_in_gmail'];

/** Those of them to whom the owner has written, or has let an agent write. New ones only get there by his yes. */
function knownPeople(workspaceId: string, people: readonly string[]): string[] {
  const { workspaceId: ofWorkspace, stream, payload } = seenItems;
  const begins = (prefix: string) => and(gte(stream, prefix), lt(stream, `${prefix.slice(0, -1)};`));
  const written = sql<string>`${payload} ->> 'people'`;
  const sends = getDb()
    .selectDistinct({ written })
    .from(seenItems)
    .where(
      and(
        eq(ofWorkspace, workspaceId),
        or(begins(SEND_STREAM_PREFIX), begins(CHAT_SEND_STREAM_PREFIX)),
        sql`${written} IS NOT NULL`,
      ),
    )
    .all()
    .flatMap((send) => JSON.parse(send.written) as string[]);
  const known = new Set(sends);
  const others = people.filter((person) => !known.has(person));
  if (others.length > 0) {
    const { mailboxId, senderAddress, stateReason } = inboxMessages;
    const answered = getDb()
      .selectDistinct({ address: senderAddress })
      .from(inboxMessages)
      .innerJoin(inboxMailboxes, eq(inboxMailboxes.id, mailboxId))
      .where(
        and(
          eq(inboxMailboxes.workspaceId, workspaceId),
          inArray(senderAddress, others),
          inArray(stateReason, ANSWERED),
        ),
      )
      .all();
    for (const { address } of answered) if (address) known.add(address);
  }
  return people.filter((person) => known.has(person));
}
