/** The mails that the owner has opened, of all workspaces. They are held in memory for a while and written nowhere. */
import { randomBytes } from 'node:crypto';
import { EMAIL_IMAGE_SCHEME, type SanitizedEmailHtml } from '#shared/email/sanitizedHtml.ts';
import type { InboxTransport } from '../sync/transport.ts';
import type { CheckedImage } from './checkedImage.ts';
import { EMAIL_IMAGE_LIMITS, KEPT_LIFETIME_MS, KEPT_MAX_BYTES } from './limits.ts';

const SWEEP_INTERVAL_MS = 60_000;

export interface KeptOriginal {
  key: string;
  workspaceId: string;
  mailboxId: string;
  original: NonNullable<Awaited<ReturnType<InboxTransport['original']>>>;
  token: string;
  /** Remote addresses by image token, and the reverse. */
  images: Map<string, string>;
  imageTokens: Map<string, string>;
  /** By image token. */
  fetched: Map<string, Promise<CheckedImage | null>>;
  failures: Map<string, number>;
  fetchedBytes: number;
  fetchedPixels: number;
  running: number;
  waiting: (() => void)[];
  /** Its last use. */
  at: number;
  size: number;
  /** The last revocation that reached it. */
  revokedAt: number;
  /** Undefined until it was asked for, null when it cannot be shown. So is `withImages`. */
  plain?: SanitizedEmailHtml | null;
  withImages: SanitizedEmailHtml | null | undefined;
}

const kept = new Map<string, KeptOriginal>();
const byToken = new Map<string, string>();
const counters = { revokedAt: 0, forgottenAt: 0 };
let sweepTimer: NodeJS.Timeout | undefined;

/** Whoever waits compares them before and after. */
export const storeCounters: Readonly<typeof counters> = counters;

const newToken = () => randomBytes(18).toString('base64url');

const withoutImages = () => ({
  images: new Map(),
  imageTokens: new Map(),
  fetched: new Map(),
  failures: new Map(),
  fetchedBytes: 0,
  fetchedPixels: 0,
  withImages: undefined,
  revokedAt: counters.revokedAt,
});

export const newEntry = (
  mail: Pick<KeptOriginal, 'key' | 'workspaceId' | 'mailboxId' | 'original'>,
): KeptOriginal => ({
  ...mail,
  ...withoutImages(),
  token: newToken(),
  running: 0,
  waiting: [],
  at: 0,
  size: 0,
});

export const keptEntry = (key: string): KeptOriginal | undefined => kept.get(key);

export function entryOfToken(token: string): KeptOriginal | undefined {
  const entry = kept.get(byToken.get(token) ?? '');
  return entry?.token === token ? entry : undefined;
}

export function keep(key: string, entry: KeptOriginal): void {
  drop(key);
  sweep();
  // It was out of the store, in a view under way, when the others lost their images.
  if (entry.revokedAt !== counters.revokedAt) Object.assign(entry, withoutImages());
  entry.at = Date.now();
  kept.set(key, entry);
  byToken.set(entry.token, key);
  scheduleSweep();
  enforceLimits(entry);
}

export function drop(key: string): void {
  byToken.delete(kept.get(key)?.token ?? '');
  kept.delete(key);
}

/** In bytes. Text may take two for a character; base64 takes one. */
function sizeOf({ original, plain, withImages, fetchedBytes }: KeptOriginal): number {
  const texts = [
    original.html,
    original.text,
    plain?.document,
    withImages?.document,
    ...(plain?.remote ?? []),
  ];
  return (
    texts.reduce((sum, text) => sum + 2 * (text?.length ?? 0), 0) +
    original.inline.reduce((sum, { base64 }) => sum + base64.length, 0) +
    fetchedBytes
  );
}

/** Makes room for an entry that has grown: those unused the longest go. Its own limits keep one mail below the bound. */
export function enforceLimits(grown: KeptOriginal): void {
  grown.size = sizeOf(grown);
  const entries = [...kept.values()].toSorted((a, b) => a.at - b.at);
  let total = entries.reduce((sum, { size }) => sum + size, 0);
  for (const entry of entries) {
    if (total <= KEPT_MAX_BYTES) return;
    if (entry === grown) continue;
    drop(entry.key);
    total -= entry.size;
  }
}

function sweep(): void {
  for (const { key, at } of kept.values()) if (Date.now() - at > KEPT_LIFETIME_MS) drop(key);
}

function scheduleSweep(): void {
  sweepTimer ??= setTimeout(() => {
    sweepTimer = undefined;
    sweep();
    if (kept.size > 0) scheduleSweep();
  }, SWEEP_INTERVAL_MS).unref();
}

/** The private address of each remote image, as far as one mail may have them. */
export function imageUrls(entry: KeptOriginal, remote: readonly string[]): Record<string, string> {
  const imageUrlOf = (address: string) => {
    const token = entry.imageTokens.get(address) ?? newToken();
    entry.imageTokens.set(address, token);
    entry.images.set(token, address);
    return `${EMAIL_IMAGE_SCHEME}://image/${entry.token}/${token}`;
  };
  return Object.fromEntries(
    remote.slice(0, EMAIL_IMAGE_LIMITS.images).map((address) => [address, imageUrlOf(address)]),
  );
}

/** No image address that was handed out so far answers any longer. */
export function revokeInboxImages(): void {
  counters.revokedAt++;
  for (const entry of kept.values()) {
    Object.assign(entry, withoutImages());
    entry.size = sizeOf(entry);
  }
}

export function forgetInboxOriginals(): void {
  counters.forgottenAt++;
  kept.clear();
  byToken.clear();
  clearTimeout(sweepTimer);
  sweepTimer = undefined;
}
