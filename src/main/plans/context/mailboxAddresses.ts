import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { findTemplate, mcpBridge, renameConnection } from '#main/connections/index.ts';
import { connections, getAppSetting, getDb, setAppSetting } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { parseRecord } from '#shared/parseJson.ts';

const log = createLogger('recipients');

/** By connection. */
const ADDRESSES_KEY = 'mailbox_addresses';
const INTEGRATION = 'google-workspace';
const PROFILE_TOOL = 'gmail_pilot_profile';
/** Connections take a moment to come back after a start. */
const FIRST_LOOK_MS = 60_000;

const ProfileSchema = z.object({ account: z.email() });

const readKnown = () =>
  z
    .record(z.string(), z.string())
    .catch({})
    .parse(parseRecord(getAppSetting(ADDRESSES_KEY) ?? '{}'));

const mailboxes = () =>
  getDb()
    .select({ id: connections.id, name: connections.name, config: connections.config })
    .from(connections)
    .all()
    .filter(({ config }) => mcpBridge.getIntegrationId(config) === INTEGRATION);

/** Of the mailboxes that the owner has connected. */
export function mailboxAddresses(): string[] {
  const known = readKnown();
  return mailboxes().flatMap(({ id }) => known[id] ?? []);
}

/** Undefined for what is no mailbox, and before it has been asked. */
export const mailboxAddress = (connectionId: string): string | undefined => readKnown()[connectionId];

/** As the mailbox says it now: who has just signed in there may be somebody else, and nobody has noted it yet. */
export async function askMailboxAddress(connectionId: string): Promise<string | undefined> {
  if (mailboxes().some(({ id }) => id === connectionId)) await noteAddress(connectionId);
  return mailboxAddress(connectionId);
}

/** Asks each mailbox for its address once it is connected: it may be another account than before. */
export function keepMailboxAddresses(): () => void {
  const onConnected = ({ connectionId }: { connectionId: string }) => {
    if (mailboxes().some(({ id }) => id === connectionId)) void noteAddress(connectionId);
  };
  const timer = setTimeout(() => {
    const known = readKnown();
    tellApart(known);
    for (const { id } of mailboxes()) if (!known[id] && mcpBridge.isConnected(id)) void noteAddress(id);
  }, FIRST_LOOK_MS).unref();
  eventBus.on('connection.connected', onConnected);
  return () => {
    clearTimeout(timer);
    eventBus.off('connection.connected', onConnected);
  };
}

/** One mailbox is known by its service. Of several, each bears its address, unless the owner has named it himself. */
function tellApart(former: Record<string, string>): void {
  const service = findTemplate(INTEGRATION)?.name;
  const all = mailboxes();
  if (!service || all.length < 2) return;
  const known = readKnown();
  for (const { id, name } of all) {
    const isOurs = name === service || name === `${service} (${former[id]})`;
    const telling = `${service} (${known[id]})`;
    if (known[id] && isOurs && name !== telling) renameConnection(id, telling);
  }
}

async function noteAddress(connectionId: string): Promise<void> {
  try {
    const [block] = await mcpBridge.callTool(connectionId, PROFILE_TOOL, {});
    const { account } = ProfileSchema.parse(parseRecord(block?.type === 'text' ? block.text : ''));
    const isThere = getDb().select().from(connections).where(eq(connections.id, connectionId)).get();
    if (!isThere) return;
    const former = readKnown();
    setAppSetting(ADDRESSES_KEY, JSON.stringify({ ...former, [connectionId]: account }));
    tellApart(former);
  } catch (err) {
    log.warn({ err, connectionId }, 'The address of a mailbox is not known');
  }
}
