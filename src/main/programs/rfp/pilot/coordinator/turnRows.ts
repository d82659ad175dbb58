/** A received mail as the coordinator moves it, and the replies to it. */
import { and, eq, isNull, type SQL } from 'drizzle-orm';
import { getDb, rfpEmailMessages as messages } from '#main/db/index.ts';
import {
  activeRecipient,
  findConversation,
  type Conversation,
  type Pilot,
  type ReceivedMail,
} from '../pilotRows.ts';
import { enqueueEmail, type PilotMailInput } from '../sending/enqueueEmail.ts';
import { replyBinding } from '../sending/replyBinding.ts';
import type { ConversationAction } from './actionContract.ts';

export interface Reply extends Partial<Pick<PilotMailInput, 'kind' | 'taskId' | 'attachments'>> {
  key: string;
  text: string;
  sources?: readonly string[];
}

interface TurnIds {
  pilotId: string;
  conversationId: string;
  messageId: string;
}

/** The oldest comes first. */
export const messagesWhere = (pilotId: string, ...conditions: SQL[]): ReceivedMail[] =>
  getDb()
    .select()
    .from(messages)
    .where(and(eq(messages.pilotId, pilotId), ...conditions))
    .orderBy(messages.receivedAt, messages.id)
    .all();

export const findMessage = (pilotId: string, id: string | null): ReceivedMail | undefined =>
  id === null ? undefined : messagesWhere(pilotId, eq(messages.id, id))[0];

/** Whether the row was still in the given state, and was therefore changed. */
export const moveMessage = (
  { id, state }: Pick<ReceivedMail, 'id' | 'state'>,
  fields: Partial<ReceivedMail>,
  ...conditions: SQL[]
): boolean =>
  getDb()
    .update(messages)
    .set(fields)
    .where(and(eq(messages.id, id), eq(messages.state, state), ...conditions))
    .run().changes > 0;

/** Fails when nothing may be done for it any more. */
export function conversationOf(
  pilot: Pilot,
  { conversationId }: Pick<ReceivedMail, 'conversationId'>,
): Conversation {
  const conversation = findConversation(pilot.id, conversationId);
  if (!conversation) throw new Error('Private RFP conversation no longer exists');
  if (conversation.recipient && !activeRecipient(pilot, conversation.recipient))
    throw new Error("I can't act on this, since its writer was removed from the pilot.");
  return conversation;
}

/** Writes into the conversation's thread, under the received mail with that row id. */
export function replyTo(pilotId: string, conversationId: string, inputId: string | null, reply: Reply): void {
  const conversation = findConversation(pilotId, conversationId);
  if (!conversation) return;
  const binding = replyBinding(conversationId, inputId ?? undefined);
  const { subject } = conversation;
  enqueueEmail({ id: pilotId }, { kind: 'question', conversationId, subject, ...binding, ...reply });
}

/** The claim, the action's effects and the reply that `act` gives stand or fall together. False when it had ended. */
export function endTurn(
  { pilotId, conversationId, messageId: id }: TurnIds,
  action: ConversationAction,
  act: () => Omit<Reply, 'key'> & { key?: string },
): boolean {
  return getDb().transaction(() => {
    const processed = { state: 'processed', actionJson: action, coordinatorError: null } as const;
    if (!moveMessage({ id, state: 'coordinating' }, processed, isNull(messages.actionJson))) return false;
    replyTo(pilotId, conversationId, id, { key: `turn:${id}`, ...act() });
    return true;
  });
}
