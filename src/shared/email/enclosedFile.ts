import { z } from 'zod';

/**
 * Files that an agent's message takes along. The agent names documents by their ids; before the call leaves, each id gives
 * way to the file itself, so that one argument serves the model, the owner's question and the mail server.
 */
export const attachSchema = z
  .array(z.string())
  .optional()
  .describe('Ids of Tavrin documents to send along as files');

/** Those of Tavrin's own servers that take it, by integration. */
const SENDERS: Readonly<Record<string, string>> = {
  'google-workspace': 'gmail_send',
  'microsoft-365': 'outlook_send_message',
};

export const takesDocuments = (toolName: string, integrationId?: string): boolean =>
  integrationId === undefined
    ? Object.values(SENDERS).includes(toolName)
    : SENDERS[integrationId] === toolName;

export interface EnclosedFile {
  name: string;
  mimeType: string;
  base64: string;
}

const HEAD = /^data:([\w.+-]+\/[\w.+-]+);name=([^;,]+);base64$/;

export const writeEnclosedFile = ({ name, mimeType, base64 }: EnclosedFile): string =>
  `data:${mimeType};name=${encodeURIComponent(name)};base64,${base64}`;

export function readEnclosedFile(written: string): EnclosedFile {
  const comma = written.indexOf(',');
  const [, mimeType, name] = HEAD.exec(written.slice(0, Math.max(comma, 0))) ?? [];
  if (!mimeType || !name) throw new Error('Only documents of Tavrin can be attached, by their ids.');
  return { name: decodeURIComponent(name), mimeType, base64: written.slice(comma + 1) };
}
