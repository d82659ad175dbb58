import { createPublicKey, verify } from 'node:crypto';
import { z } from 'zod';
import type { UpdateFeed } from './updateFeed.ts';

/**
 * What a feed publishes in `latest.json`: the newest version and its package, a gzipped tar archive of
 * the application's folder. `signature` is the publisher's ed25519 signature, in base64, of the UTF-8
 * text `JSON.stringify([version, file, size, sha512])`.
 */
const ManifestSchema = z.object({
  version: z.string().regex(/^\d{1,9}\.\d{1,9}\.\d{1,9}$/),
  /** The package's name, beside the manifest. */
  file: z.string().regex(/^[\w-][\w.-]*$/),
  size: z.number().int().positive(),
  sha512: z.string().regex(/^[0-9a-f]{128}$/),
  signature: z.base64(),
});
export type Manifest = z.infer<typeof ManifestSchema>;

const TIMEOUT_MS = 30_000;

export async function readManifest({ url, publicKey }: UpdateFeed, signal: AbortSignal): Promise<Manifest> {
  const response = await fetch(new URL('latest.json', url), {
    cache: 'no-store',
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
  });
  if (!response.ok) throw new Error(`The update feed answered with status ${response.status}`);
  const manifest = ManifestSchema.parse(await response.json());
  const { version, file, size, sha512, signature } = manifest;
  const signed = Buffer.from(JSON.stringify([version, file, size, sha512]));
  if (!verify(null, signed, readKey(publicKey), Buffer.from(signature, 'base64'))) {
    throw new Error('The update feed is not signed with the configured key');
  }
  return manifest;
}

function readKey(publicKey: string) {
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
  // Another kind of key would mean another, perhaps weaker, way of signing.
  if (key.asymmetricKeyType !== 'ed25519') throw new Error('The update key is no ed25519 key');
  return key;
}
