/** The pilot of a workspace, its people and its conversations, as they are stored. */
import { and, eq, ne, sql } from 'drizzle-orm';
import {
  getDb,
  rfpEmailColleagues as colleagues,
  rfpEmailConversations as conversations,
  type rfpEmailMessages as messages,
  rfpEmailOutbox as outbox,
  rfpEmailPilots as pilots,
  rfpEmailTasks as tasks,
  timestamp,
} from '#main/db/index.ts';
import type { EmailIdentity } from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { ownAddresses } from '#main/plans/index.ts';

export type Pilot = typeof pilots.$inferSelect;
export type Colleague = typeof colleagues.$inferSelect;
export type Conversation = typeof conversations.$inferSelect;
export type ReceivedMail = typeof messages.$inferSelect;
export type ProposalTask = typeof tasks.$inferSelect;

export const HELD_EMAIL_ERROR =
  'An email is held because Gmail could not confirm who sent it. Review it in the mail log, or delete it in Gmail.';

export const getPilot = (workspaceId: string): Pilot | undefined =>
  getDb().select().from(pilots).where(eq(pilots.workspaceId, workspaceId)).get();

export const findPilot = (pilotId: string): Pilot | undefined =>
  getDb().select().from(pilots).where(eq(pilots.id, pilotId)).get();

export function requirePilot(pilotId: string): Pilot {
  const pilot = findPilot(pilotId);
  if (!pilot) throw refusal('The email pilot no longer exists');
  return pilot;
}

export function requireOwnPilot(workspaceId: string): Pilot {
  const pilot = getPilot(workspaceId);
  if (!pilot) throw refusal('Save the email pilot settings first');
  return pilot;
}

export function updatePilot(pilotId: string, patch: Partial<Pilot>): void {
  getDb().update(pilots).set(patch).where(eq(pilots.id, pilotId)).run();
}

/** The owner has put something right or asks for something: that must not wait for the end of a back-off. */
export const endBackOff = (pilotId: string): void => updatePilot(pilotId, { retryAfter: null });

export const isRunning = (pilot: Pilot | undefined): pilot is Pilot =>
  Boolean(pilot?.enabled && pilot.verified);

/** The name and title that sign its mail. */
export const pilotIdentity = ({ config }: Pilot): EmailIdentity => ({
  name: config.coordinatorName,
  title: config.coordinatorTitle,
});

export function pilotPersona(pilot: Pilot): { name: string; fromName: string } {
  const { name, title } = pilotIdentity(pilot);
  return { name, fromName: `${name}, ${title}` };
}

const formats = new Map<string, Intl.DateTimeFormat>();

/** Making a format costs far more than using it. */
export function dateFormat(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = JSON.stringify(options);
  const format = formats.get(key) ?? new Intl.DateTimeFormat('en-US', options);
  formats.set(key, format);
  return format;
}

/** The date, as YYYY-MM-DD, and the hour of an instant in a zone. */
export function localTime(timeZone: string, at: Date | number = Date.now()): { day: string; hour: number } {
  const format = dateFormat({
    timeZone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: 'numeric',
    hourCycle: 'h23',
  });
  const { year, month, day, hour } = Object.fromEntries(
    format.formatToParts(at).map((p) => [p.type, p.value]),
  );
  return { day: `${year}-${month}-${day}`, hour: Number(hour) };
}

/** In the order in which they were added, removed ones included. */
export const colleaguesOf = (pilotId: string): Colleague[] =>
  getDb()
    .select()
    .from(colleagues)
    .where(eq(colleagues.pilotId, pilotId))
    .orderBy(sql`rowid`)
    .all();

export const colleagueAt = (pilotId: string, address: string): Colleague | undefined =>
  colleaguesOf(pilotId).find((colleague) => colleague.address === address);

/** The main recipient first. */
export const activeRecipients = (pilot: Pilot): { address: string; colleagueId?: string }[] => [
  { address: pilot.config.recipient },
  ...colleaguesOf(pilot.id)
    .filter(({ state }) => state === 'active')
    .map(({ address, id }) => ({ address, colleagueId: id })),
];

export const activeRecipient = (pilot: Pilot, address: string): boolean =>
  activeRecipients(pilot).some((recipient) => recipient.address === address);

/** Who speaks in a mail from this address: an owner who gets the pilot's mail may write from any of their own. */
export function speakerAt(pilot: Pilot, address: string): string {
  const { recipient, sender } = pilot.config;
  if (address === sender || activeRecipient(pilot, address)) return address;
  const own = new Set(ownAddresses(pilot.workspaceId).map((one) => one.toLowerCase()));
  return own.has(recipient) && own.has(address) ? recipient : address;
}

/** The pilot as if this person were its main recipient: for writing to them, never for deciding who may receive. */
export function recipientView(pilot: Pilot, recipient?: string | null): Pilot {
  if (!recipient || recipient === pilot.config.recipient) return pilot;
  const recipientName = colleagueAt(pilot.id, recipient)?.name ?? '';
  return { ...pilot, config: { ...pilot.config, recipient, recipientName } };
}

export function personLabel(pilot: Pilot, address?: string | null): string {
  const { recipient, recipientName } = recipientView(pilot, address).config;
  return recipientName.trim() || recipient;
}

export const findConversation = (pilotId: string, id: string): Conversation | undefined =>
  getDb()
    .select()
    .from(conversations)
    .where(and(eq(conversations.id, id), eq(conversations.pilotId, pilotId)))
    .get();

/** A colleague's address; null in a conversation of the main recipient. */
export const conversationRecipient = (conversationId: string): string | null =>
  getDb()
    .select({ recipient: conversations.recipient })
    .from(conversations)
    .where(eq(conversations.id, conversationId))
    .get()?.recipient ?? null;

export const findTask = (taskId: string): ProposalTask | undefined =>
  getDb().select().from(tasks).where(eq(tasks.id, taskId)).get();

/** A reset of the room keeps the pilot's settings and people; its removal takes those too. */
export function forgetPilot(workspaceId: string, keepConfiguration: boolean): void {
  const pilot = getPilot(workspaceId);
  if (!pilot) return;
  const db = getDb();
  if (!keepConfiguration) {
    db.delete(pilots).where(eq(pilots.id, pilot.id)).run();
    return;
  }
  db.delete(conversations).where(eq(conversations.pilotId, pilot.id)).run();
  db.delete(outbox)
    .where(and(eq(outbox.pilotId, pilot.id), ne(outbox.kind, 'verification')))
    .run();
  updatePilot(pilot.id, {
    // Or what was asked before would be found in Gmail again, and done again.
    createdAt: timestamp(),
    scanState: null,
    scanRetryAt: null,
    error: pilot.error === HELD_EMAIL_ERROR ? null : pilot.error,
  });
}
