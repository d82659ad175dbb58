import type { FailureKind, Interruption, Script } from './script.ts';

export type Json = Record<string, unknown>;

/** What a protocol writes: one server-sent event, or an interruption between two of them. */
export type Frame = string | Interruption;

/** What every vendor's request comes down to. */
export interface Question {
  model: string;
  /** The text of the last message from the user, without the notes before it. */
  prompt: string;
  /** The names of the tools on offer. */
  tools: string[];
}

export interface Refusal {
  status: number;
  body: Json;
  headers?: Record<string, string>;
}

export interface Protocol {
  vendor: 'anthropic' | 'openai' | 'google';
  /** Matched against the path below the vendor's base address. */
  path: RegExp;
  readKey: (headers: Record<string, string | undefined>) => string | undefined;
  readQuestion: (body: Json, path: string) => Question;
  write: (script: Script, question: Question, body: Json) => Iterable<Frame>;
  /** The reason stands in place of what the vendor usually says. */
  refuse: (kind: FailureKind, retryAfter: number, reason?: string) => Refusal;
  /** The event that reports a failure inside a stream that has begun. */
  breakOff: (refusal: Refusal) => string;
}

export function event(name: string, data: Json): string {
  return `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`;
}

export function isJson(value: unknown): value is Json {
  return typeof value === 'object' && value !== null;
}

export function listOf(value: unknown): Json[] {
  return Array.isArray(value) ? value.filter(isJson) : [];
}

/** The text of a message's content, which is a text or a list of parts in all protocols. */
export function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  return listOf(content)
    .map(({ text }) => (typeof text === 'string' ? text : ''))
    .join('');
}

/** A message as it was written: Tavrin's own notes stand before it. */
export const withoutNotes = (text: string): string => text.replace(/^<notes>.*?<\/notes>\s*/s, '');

export function bearer(authorization: string | undefined): string | undefined {
  return authorization?.replace(/^Bearer /, '');
}
