import { and, eq, ne } from 'drizzle-orm';
import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import type { ToolArgs } from '../outward/connectionCall.ts';
import { addresseesOf, answeredMessage, emailAddressesIn, hasReached } from '../outward/sendIdentity.ts';
import { answeredElsewhere, lastWrittenTo } from '../outward/sendRecords.ts';

const log = createLogger('held-messages');

/** Every mail service that Tavrin starts has it. */
const WRITTEN_SINCE = 'mail_written_since';
const ANSWERS_WITHIN_MS = 10_000;
/** The clock of a mail service differs from this computer's. */
const CLOCKS_DIFFER_MS = 60_000;
/** How old a mail may be whose copy in another mailbox is looked for. */
const COPIES_LAST_MS = 30 * 24 * 3_600_000;

/**
 * Whether the message that a call answers has been answered since then by the owner in his own mail program, or at any
 * time its copy in another of his mailboxes, also by Tavrin: who writes to both expects one answer. Where that cannot be
 * seen, it counts as no.
 */
export async function isAnsweredAlready(tool: string, input: ToolArgs, since: string): Promise<boolean> {
  const message = answeredMessage(input);
  const connectionId = connectionIdOfTool(tool) ?? '';
  if (!message) return false;
  const people = addresseesOf(input);
  const isForAll = (to: string[]) => to.length > 0 && hasReached(to, input);
  const here = await askMailbox(connectionId, message, afterOwnSends(people, since));
  if (!here?.header || isForAll(here.to)) return isForAll(here?.to ?? []);
  const { header } = here;
  const longAgo = timestamp(Date.now() - COPIES_LAST_MS);
  const copies = await Promise.all(
    connectionsBeside(connectionId).map(async ({ id, workspaceId }) => {
      const copy = await askMailbox(id, header, afterOwnSends(people, longAgo));
      const byTavrin = copy?.id
        ? answeredElsewhere(workspaceId, { stream: '', message: copy.id, since: longAgo })
        : [];
      return isForAll(copy?.to ?? []) || isForAll(byTavrin);
    }),
  );
  return copies.includes(true);
}

const WrittenSchema = z.object({
  to: z.array(z.string()),
  id: z.string().optional(),
  header: z.string().optional(),
});

async function askMailbox(
  connectionId: string,
  messageId: string,
  since: string,
): Promise<z.infer<typeof WrittenSchema> | undefined> {
  if (!mcpBridge.getMcpToolSchema(connectionId, WRITTEN_SINCE)) return undefined;
  try {
    const signal = AbortSignal.timeout(ANSWERS_WITHIN_MS);
    const asked = { messageId, since };
    const { content } = await mcpBridge.callToolDetailed(connectionId, WRITTEN_SINCE, asked, signal);
    const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('');
    const { to, ...message } = WrittenSchema.parse(JSON.parse(text));
    return { ...message, to: to.flatMap(emailAddressesIn) };
  } catch (err) {
    log.warn({ err, connectionId }, 'Nobody can see whether a message has been answered');
    return undefined;
  }
}

/** The others of the same workspace. */
function connectionsBeside(connectionId: string): { id: string; workspaceId: string }[] {
  const { id, workspaceId } = connections;
  const db = getDb();
  const ofIt = db.select({ workspaceId }).from(connections).where(eq(id, connectionId));
  return db
    .select({ id, workspaceId })
    .from(connections)
    .where(and(eq(workspaceId, ofIt), ne(id, connectionId)))
    .all();
}

/**
 * What Tavrin sends stands in the same folder as what the owner writes, and an answer to one message of a conversation
 * is none to the next.
 */
function afterOwnSends(people: readonly string[], since: string): string {
  const sent = lastWrittenTo(people, since);
  return sent ? timestamp(Date.parse(sent) + CLOCKS_DIFFER_MS) : since;
}
