import { z } from 'zod';
import type { GmailMessage } from '../gmail/messages.ts';

export interface ReceivedMessage {
  id: string;
  threadId: string;
  /** In ms, as text. */
  internalDate: string;
  headers: { name: string; value: string }[];
  /** Empty when it was not read. */
  body: string;
  labels: string[];
}

export const receivedMessage = (message: GmailMessage, body = ''): ReceivedMessage => ({
  id: message.id ?? '',
  threadId: message.threadId ?? '',
  internalDate: message.internalDate ?? '',
  headers: (message.payload?.headers ?? []).map(({ name, value }) => ({
    name: name ?? '',
    value: value ?? '',
  })),
  body,
  labels: message.labelIds ?? [],
});

export const epochSecondsSchema = z.int().min(0);

export const pageTokenSchema = z
  .string()
  .max(200)
  .regex(/^[\w-]+$/, 'Not a page token');

/** One term of a Gmail search. What it looks for must hold no quotation mark. */
export const term = (name: string, value: string): string => `${name}:"${value}"`;
