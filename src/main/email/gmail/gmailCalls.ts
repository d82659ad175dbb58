import type { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import type { TextReading } from './records.ts';

type ToolInput = Record<string, unknown>;

/** Fails only when the call itself does; a failure that the tool reports is an answer. */
export async function callGmailText(
  connectionId: string,
  name: string,
  input: ToolInput,
  signal?: AbortSignal,
) {
  const { content, isError } = await mcpBridge.callToolDetailed(connectionId, name, input, signal);
  return { isError, text: content.map((block) => (block.type === 'text' ? block.text : '')).join('') };
}

/** The checked answer of a Gmail tool. Google's own words are the `cause` of a failure. */
export async function callGmail<Shape extends z.ZodType>(
  connectionId: string,
  name: string,
  input: ToolInput,
  shape: Shape,
  signal?: AbortSignal,
): Promise<z.output<Shape>> {
  const { isError, text } = await callGmailText(connectionId, name, input, signal);
  if (isError) {
    throw new Error('Gmail operation failed. Check the selected connection and reconnect if required.', {
      cause: text,
    });
  }
  try {
    return shape.parse(JSON.parse(text));
  } catch (cause) {
    // The owner reads this as the error of a channel.
    throw new Error('Gmail gave an answer that Tavrin could not read. Check the selected connection.', {
      cause,
    });
  }
}

const ATTACHMENT_HEADING = /^Attachment ".*?" \([^)\n]*\):\n\n/s;
const CUT_NOTE = /\n\n\[truncated at \d+ characters\]$/;

/** Null when the attachment has no text. */
export async function fetchGmailAttachmentText(
  connectionId: string,
  attachment: { messageId: string; filename: string; occurrence: number },
  signal?: AbortSignal,
): Promise<TextReading | null> {
  const answer = await callGmailText(connectionId, 'gmail_read_attachment', attachment, signal);
  if (answer.isError) throw new Error('Gmail could not read the attachment', { cause: answer.text });
  const heading = ATTACHMENT_HEADING.exec(answer.text)?.[0];
  if (!heading) return null;
  const content = answer.text.slice(heading.length);
  const text = content.replace(CUT_NOTE, '').trim();
  return text ? { text, complete: !CUT_NOTE.test(content) } : null;
}
