import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import type { ToolArgs } from '../outward/connectionCall.ts';
import { addresseesOf, answeredMessage, emailAddressesIn, hasReached } from '../outward/sendIdentity.ts';
import { lastWrittenTo } from '../outward/sendRecords.ts';

const log = createLogger('held-messages');

/** Every mail service that Tavrin starts has it. */
const WRITTEN_SINCE = 'mail_written_since';
const ANSWERS_WITHIN_MS = 10_000;
/** The clock of a mail service differs from this computer's. */
const CLOCKS_DIFFER_MS = 60_000;

/**
 * Whether the owner has written to the same people in the same conversation since then, in his own mail program. Where
 * that cannot be seen, it counts as no.
 */
export async function hasOwnerAnswered(tool: string, input: ToolArgs, since: string): Promise<boolean> {
  const messageId = answeredMessage(input);
  const connectionId = connectionIdOfTool(tool) ?? '';
  if (!messageId || !mcpBridge.getMcpToolSchema(connectionId, WRITTEN_SINCE)) return false;
  try {
    const signal = AbortSignal.timeout(ANSWERS_WITHIN_MS);
    const asked = { messageId, since: afterOwnSends(addresseesOf(input), since) };
    const { content } = await mcpBridge.callToolDetailed(connectionId, WRITTEN_SINCE, asked, signal);
    const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('');
    const { to } = z.object({ to: z.array(z.string()) }).parse(JSON.parse(text));
    return to.length > 0 && hasReached(to.flatMap(emailAddressesIn), input);
  } catch (err) {
    log.warn({ err, connectionId }, 'Nobody can see whether the owner has answered himself');
    return false;
  }
}

/**
 * What Tavrin sends stands in the same folder as what the owner writes, and an answer to one message of a conversation
 * is none to the next.
 */
function afterOwnSends(people: readonly string[], since: string): string {
  const sent = lastWrittenTo(people, since);
  return sent ? timestamp(Date.parse(sent) + CLOCKS_DIFFER_MS) : since;
}
