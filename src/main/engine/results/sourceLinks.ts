/*
 * Turns the stored events of a run into links to the Gmail threads and Slack messages that it
 * sent. The events come from the run's own log, or from its steps where that log is empty or only
 * a summary. Each successful tool result is sorted by the name of its tool and then parsed, either
 * from structured fields or from text, so both shapes of an answer lead to the same kind of link.
 * Nothing is written here, and an answer that can't be read yields no link instead of an error.
 */
import { eq } from 'drizzle-orm';
import { getDb, runSteps, workflowRuns } from '#main/db/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { SourceLink, ThreadRef } from '#shared/schemas/sourceLink.ts';
import { gmailThreadUrl, slackPermalinkFallback, sourceLinkKey } from '#shared/sourceLinks.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { isLogSummary } from './eventLogSummary.ts';

type Ref<Kind extends ThreadRef['kind']> = Extract<ThreadRef, { kind: Kind }>;

/** The mail threads and messages that a run has sent, each once, in the order in which they were sent. */
export function collectSourceLinksForRun(runId: string): SourceLink[] {
  const links = new Map<string, SourceLink>();
  for (const event of eventsOfRun(runId)) {
    if (!isRecord(event) || event.type !== 'tool_result' || typeof event.tool !== 'string') continue;
    // An event without an outcome counts as a success. Only an outcome that is present and differs
    // from 'ok' drops the event.
    if (event.outcome !== undefined && event.outcome !== 'ok') continue;
    const link = extractLinkFromToolResult(event.tool, event.output);
    // A Map keeps the order of insertion, so the first link of a key holds its place and a later
    // one with the same key is ignored.
    if (link && !links.has(sourceLinkKey(link))) links.set(sourceLinkKey(link), link);
  }
  return [...links.values()];
}

function eventsOfRun(runId: string): unknown[] {
  const db = getDb();
  const own = db
    .select({ events: workflowRuns.eventLogJson })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get()?.events;
  if (own?.length && !isLogSummary(own)) return own;
  return db
    .select({ eventLog: runSteps.eventLog })
    .from(runSteps)
    .where(eq(runSteps.runId, runId))
    .all()
    .flatMap(({ eventLog }) => eventLog ?? []);
}

const isGmailSendOrReply = (tool: string): boolean => {
  const name = bareToolName(tool).toLowerCase();
  // The verb must stand between underscores or at an end of the name: gmail_send_message passes,
  // while resend_email and gmail_search do not.
  return /e?mail|message/.test(name) && /(^|_)(send|reply)(_|$)/.test(name) && !name.includes('slack');
};

const isSlackPost = (tool: string): boolean => {
  const name = bareToolName(tool).toLowerCase();
  // The same bounds hold here: conversations_add_message passes, but slack_get_posts does not,
  // since "posts" is no whole verb of the list.
  return /^(slack_|conversations_|chat_)/.test(name) && /(^|_)(post|send|reply|add)(_|$)/.test(name);
};

/** Undefined for a tool that sends nothing, and for an answer that names no conversation. */
export function extractLinkFromToolResult(tool: string, output: unknown): SourceLink | undefined {
  // Slack has to be asked first. A name such as chat_send_message passes both tests and would
  // otherwise be read as mail.
  if (isSlackPost(tool)) {
    const post = parseSlackPostResult(output);
    if (!post) return undefined;
    const { threadRef, permalink } = post;
    return {
      kind: 'slack',
      url: permalink ?? slackPermalinkFallback(threadRef.channelId, threadRef.ts),
      label: 'Open in Slack',
      threadRef,
      direction: 'outbound',
    };
  }
  const threadRef = isGmailSendOrReply(tool) ? parseGmailThreadRef(output) : undefined;
  if (!threadRef) return undefined;
  const url = gmailThreadUrl(threadRef.threadId);
  return { kind: 'gmail', url, label: 'Open in Gmail', threadRef, direction: 'outbound' };
}

export function parseGmailThreadRef(output: unknown): Ref<'gmail'> | undefined {
  const fields = isRecord(output) ? output : {};
  const text = extractTextContent(output) ?? '';
  const named = textOf(fields.threadId);
  const threadId = named ?? /Thread ID:\s*([\w-]+)/.exec(text)?.[1];
  if (!threadId) return undefined;
  // Both ids come from the same source. When the thread was named by a field, a message id in the
  // text is not used; otherwise "Message ID: m1" and "Thread ID: t1" are both read from the text.
  const messageId = named ? textOf(fields.messageId) : /Message ID:\s*([\w-]+)/.exec(text)?.[1];
  return { kind: 'gmail', threadId, ...(messageId && { messageId }) };
}

/** The message, with its own address when Slack gave one. */
export function parseSlackPostResult(
  output: unknown,
): { threadRef: Ref<'slack'>; permalink?: string } | undefined {
  if (!isRecord(output)) return undefined;
  const message = isRecord(output.message) ? output.message : {};
  const first = (...values: unknown[]) => values.map(textOf).find(Boolean);
  const channelId = first(output.channel, output.channelId, output.channel_id, message.channel);
  const ts = first(output.ts, output.message_ts, message.ts);
  // The fields may be wrapped as JSON in a text block, so the text is parsed and tried again. This
  // ends, because each round parses a shorter text and anything but a record gives undefined.
  if (!channelId || !ts) return parseSlackPostResult(parseJson(extractTextContent(output)));
  const threadTs = first(output.thread_ts, output.threadTs, message.thread_ts);
  const permalink = textOf(output.permalink);
  return {
    threadRef: { kind: 'slack', channelId, ts, ...(threadTs && { threadTs }) },
    ...(permalink?.startsWith('https://') && { permalink }),
  };
}

export function extractTextContent(output: unknown): string | undefined {
  if (!isRecord(output)) return undefined;
  const blocks = Array.isArray(output.content) ? output.content : [];
  const block: unknown = blocks.find(
    (part: unknown) => isRecord(part) && part.type === 'text' && typeof part.text === 'string',
  );
  // The first text block wins, and a plain text field counts only when there is no such block.
  const text = isRecord(block) ? block.text : output.text;
  return typeof text === 'string' ? text : undefined;
}

function parseJson(text: string | undefined): unknown {
  try {
    return text === undefined ? undefined : JSON.parse(text);
  } catch {
    return undefined;
  }
}
