import { z } from 'zod';
import { isRecord } from '../isRecord.ts';
import { roomSourceRefSchema } from './programKnowledge.ts';

export const MAX_PINNED_WALL_TABS = 8;
/** In characters, after white space is collapsed. */
export const STANDING_RULE_MAX = 500;

/** Standing rules that say the same have the same key. */
export const standingRuleKey = (text: string): string => cleanRule(text).toLowerCase();

export const cleanRule = (text: string): string => text.replaceAll(/\s+/g, ' ').trim();

export const objectTabParamsSchema = z.object({ ref: roomSourceRefSchema });

/** A card, an answer or a document that the owner pinned on a room's wall. */
export interface WallTab {
  id: string;
  kind: 'object';
  params: z.infer<typeof objectTabParamsSchema>;
  title: string;
  origin: 'user';
  pinned: true;
  createdAt: string;
}

/** What an agent last asked the wall to show. */
export interface WallIntent {
  ref: { kind: 'artifact' | 'record'; id: string };
  title: string;
  proposePin: boolean;
  at: string;
}

/** Two tabs that show the same thing have the same id. */
export function tabId(kind: string, params: Record<string, unknown> = {}): string {
  const { recordType, ref } = params;
  if (kind === 'records') return `records:${typeof recordType === 'string' ? recordType : ''}`;
  if (kind !== 'object') return kind;
  return isRecord(ref) ? `object:${String(ref.kind)}:${String(ref.id)}` : 'object:unknown';
}
