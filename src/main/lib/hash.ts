import { createHash } from 'node:crypto';
import { stableJson } from '#shared/canonicalJson.ts';

export const sha256 = (content: string | Uint8Array): string =>
  createHash('sha256').update(content).digest('hex');

/** Keys and revisions are stored with it, so the same value must give the same text for good. */
export const hashJson = (value: unknown): string => sha256(stableJson(value));
