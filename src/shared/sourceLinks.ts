import { isRecord } from './isRecord.ts';
import { isSourceLink, type SourceLink } from './schemas/sourceLink.ts';

// Ids come from other services; half a surrogate pair in one must not throw.
const encode = (text: string) => encodeURIComponent(text.toWellFormed());

/** Without an account, the browser opens the thread in its first signed-in mailbox. */
export function gmailThreadUrl(threadId: string, account?: string): string {
  const mailbox = account?.trim();
  const query = mailbox ? `?authuser=${encode(mailbox)}` : '';
  return `https://mail.google.com/mail/u/0/${query}#all/${encode(threadId)}`;
}

/** For a Slack message whose own permalink is not known. */
export const slackPermalinkFallback = (channelId: string, ts: string): string =>
  `https://slack.com/archives/${encode(channelId)}/p${encode(ts.replace('.', ''))}`;

/** A run's outputs are stored as a list, or as a record that holds the list. */
export function normalizeOutputItems(outputs: unknown): unknown[] {
  if (Array.isArray(outputs)) return outputs;
  if (typeof outputs !== 'object' || outputs === null) return [];
  return 'items' in outputs && Array.isArray(outputs.items) ? outputs.items : [];
}

export const extractSourceLinks = (outputs: unknown): SourceLink[] =>
  normalizeOutputItems(outputs).filter(isSourceLink);

/** The run's answer: the last of its outputs that holds text. */
export function extractRunOutputText(outputs: unknown): string | undefined {
  for (const item of normalizeOutputItems(outputs).toReversed()) {
    if (typeof item === 'string' && item.trim()) return item;
    if (!isRecord(item) || isSourceLink(item)) continue;
    for (const text of [item.content, item.text]) if (typeof text === 'string' && text) return text;
  }
  return undefined;
}

/** It is the same for every link into one conversation. */
export function sourceLinkKey({ threadRef }: Pick<SourceLink, 'threadRef'>): string {
  return threadRef.kind === 'gmail'
    ? `gmail:${threadRef.threadId}`
    : `slack:${threadRef.channelId}:${threadRef.threadTs ?? threadRef.ts}`;
}
