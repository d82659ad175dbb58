import { createHash } from 'node:crypto';

/** Tells whether a tool's description changed: the start of the SHA-1 of the trimmed text. */
export const descriptionHashFor = (description: string | undefined): string =>
  createHash('sha1')
    .update((description ?? '').trim())
    .digest('hex')
    .slice(0, 16);
