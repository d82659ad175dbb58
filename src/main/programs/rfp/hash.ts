import { createHash } from 'node:crypto';
import { stableJson } from '#shared/canonicalJson.ts';

/** Keys and revisions are stored with it, so the same value must give the same text for good. */
export const hash = (value: unknown): string => createHash('sha256').update(stableJson(value)).digest('hex');
