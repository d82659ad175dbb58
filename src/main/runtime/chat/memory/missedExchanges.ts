import { z } from 'zod';
import { getSetting, timestamp, upsertSetting, workspacesWith } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { parseJson } from '#shared/parseJson.ts';
import { findChatSession } from '../chatSessions.ts';
import { summarizeLastExchange } from './summarizeLastExchange.ts';

const log = createLogger('memory-summarizer');

const KEY = 'exchanges_to_remember';
const MOST = 100;
/** After a month of a spent budget, nobody waits for it any more. */
const KEPT_MS = 31 * 24 * 60 * 60 * 1000;

const ExchangesSchema = z
  .array(
    z.object({
      sessionId: z.string(),
      /** Of the answer. */
      messageId: z.string(),
      isPrivate: z.boolean(),
      at: z.string(),
    }),
  )
  .catch([]);
type Exchange = Omit<z.infer<typeof ExchangesSchema>[number], 'at'>;

const listed = (workspaceId: string) => ExchangesSchema.parse(parseJson(getSetting(workspaceId, KEY) ?? ''));

const store = (workspaceId: string, exchanges: z.infer<typeof ExchangesSchema>): void =>
  upsertSetting(workspaceId, KEY, JSON.stringify(exchanges.slice(-MOST)));

const withoutIt = (workspaceId: string, { messageId }: Exchange) =>
  listed(workspaceId).filter((other) => other.messageId !== messageId);

/** Those that a model is being asked about. */
const underWay = new Set<string>();

/**
 * Has a model look for what the owner told in an exchange. The assistant has said "Noted" by then, but Tavrin may be
 * closed before the model has answered, or the vendor be away. So the exchange stands on a list until it is done.
 */
export async function rememberExchange(
  workspaceId: string,
  exchange: Exchange,
  ask: () => Promise<boolean>,
): Promise<boolean> {
  const { messageId } = exchange;
  const at = listed(workspaceId).find((known) => known.messageId === messageId)?.at ?? timestamp();
  // Last, so that one which fails again and again is in no other's way.
  store(workspaceId, [...withoutIt(workspaceId, exchange), { ...exchange, at }]);
  underWay.add(messageId);
  try {
    const isDone = await ask();
    if (isDone) store(workspaceId, withoutIt(workspaceId, exchange));
    return isDone;
  } finally {
    underWay.delete(messageId);
  }
}

/** Does so for the exchanges that are still on the list, until one fails: then the others would as well. */
export async function rememberMissed(workspaceId: string): Promise<void> {
  const oldest = new Date(Date.now() - KEPT_MS).toISOString();
  for (const exchange of listed(workspaceId)) {
    const { sessionId, messageId, isPrivate, at } = exchange;
    // Another turn that has ended meanwhile does the same.
    const isLeft = listed(workspaceId).some((other) => other.messageId === messageId);
    if (!isLeft || underWay.has(messageId)) continue;
    if (at < oldest || !findChatSession(sessionId)) {
      store(workspaceId, withoutIt(workspaceId, exchange));
      continue;
    }
    const ask = () => summarizeLastExchange(sessionId, workspaceId, messageId, { isPrivate, isLate: true });
    if (!(await rememberExchange(workspaceId, exchange, ask))) return;
  }
}

/** The start has more pressing work. */
const AFTER_START_MS = 60_000;

/** Asks about what was still on the list when Tavrin was closed. What it returns ends that. */
export function startRememberingMissed(): () => void {
  const rememberAll = async () => {
    for (const workspaceId of workspacesWith(KEY)) await rememberMissed(workspaceId);
  };
  const failed = (err: unknown) => log.warn({ err }, 'What the owner told could not be looked for');
  const timer = setTimeout(() => void rememberAll().catch(failed), AFTER_START_MS).unref();
  return () => clearTimeout(timer);
}
