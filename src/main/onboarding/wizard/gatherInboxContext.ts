/*
 * Fetches a short text sample of recent mail over a connected mailbox. gatherInboxContext finds
 * the connection, lets pickInboxTool choose a reading tool by name, calls it with the arguments
 * that its schema declares and flattens the answer to text. A missing mailbox, a refused call and
 * a timeout all end in undefined.
 */
import { findBuiltinConnection, mcpBridge } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ConnectedSources } from '#shared/onboarding/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

const log = createLogger('inbox-context');

const EMAIL_INTEGRATION_IDS = { gmail: 'google-workspace', outlook: 'microsoft-365' };
const GATHER_TIMEOUT_MS = 15_000;
const MAX_CHARS = 6000;
const MIN_USEFUL_CHARS = 40;

const MAIL = /message|mail|thread|inbox/;
const READS = /list|search|recent|get|read|fetch|query/;
/**
 * Overrules READS and matches anywhere in the name, so get_draft and list_labels are both passed
 * over.
 */
const CHANGES = /send|draft|delete|trash|modify|create|update|reply|archive|label/;
const SCORES = [
  [/list/, 3],
  [/recent/, 3],
  [/search/, 2],
  [MAIL, 2],
] as const;

/** Only of a mailbox that the owner has named. */
function findEmailConnectionId(sources: ConnectedSources): string | undefined {
  // Gmail is tried before Outlook, and a source that the owner did not name is not even looked up.
  return Object.entries(EMAIL_INTEGRATION_IDS)
    .map(([source, id]) => (sources[source] ? findBuiltinConnection(DEFAULT_WORKSPACE_ID, id) : null))
    .find((connection) => connection?.status === 'connected')?.id;
}

export function pickInboxTool(tools: readonly { name: string; description?: string | undefined }[]) {
  const score = (name: string) =>
    SCORES.reduce((sum, [word, points]) => sum + (word.test(name.toLowerCase()) ? points : 0), 0);
  // The description may show that a tool concerns mail, but the name alone decides whether it
  // reads. By score, list_recent_messages gets 3 + 3 + 2 = 8 and beats search_messages with 2 + 2
  // = 4; equals keep the server's order.
  const name = tools
    .filter((tool) => MAIL.test(`${tool.name} ${tool.description}`.toLowerCase()))
    .map((tool) => tool.name)
    .filter((one) => READS.test(one.toLowerCase()) && !CHANGES.test(one.toLowerCase()))
    .toSorted((a, b) => score(b) - score(a))[0];
  if (!name) return undefined;
  // Both spellings of the cap are offered; the caller drops those that the tool does not declare.
  return {
    name,
    args: { maxResults: 15, limit: 15, ...(/search|query/i.test(name) && { query: 'newer_than:14d' }) },
  };
}

function textOf(result: unknown): string {
  if (typeof result === 'string') return result;
  if (Array.isArray(result)) return result.map(textOf).join('\n');
  // JSON.stringify returns undefined for undefined, hence the empty string at the end.
  return isRecord(result) && typeof result.text === 'string' ? result.text : (JSON.stringify(result) ?? '');
}

/** A sample of recent mail, or nothing. Never fails. */
export async function gatherInboxContext(sources: ConnectedSources = {}): Promise<string | undefined> {
  try {
    const connectionId = findEmailConnectionId(sources);
    const tools = connectionId ? mcpBridge.getToolsForConnection(connectionId) : [];
    const tool = pickInboxTool(tools);
    if (!connectionId || !tool) return undefined;
    // Servers refuse what they do not know.
    const { properties } = tools.find(({ name }) => name === tool.name)?.inputSchema ?? {};
    // A tool without declared properties is called with no arguments.
    const known = Object.entries(tool.args).filter(([name]) => isRecord(properties) && name in properties);
    const signal = AbortSignal.timeout(GATHER_TIMEOUT_MS);
    const { content, isError } = await mcpBridge.callToolDetailed(
      connectionId,
      tool.name,
      Object.fromEntries(known),
      signal,
    );
    // An error result becomes empty text and so falls under the minimum length below.
    const text = isError ? '' : textOf(content).slice(0, MAX_CHARS).trim();
    if (text.length < MIN_USEFUL_CHARS) return undefined;
    log.info({ tool: tool.name, length: text.length }, 'gathered inbox context');
    return text;
  } catch (err) {
    log.warn({ err }, 'inbox context gather failed (non-fatal)');
    return undefined;
  }
}
