/** Answers a mail's frame when it asks for an image. The frame knows tokens, never an address. */
import type { WindowResponse } from '#main/contracts/desktop.ts';
import { IMAGE_URL } from '#shared/email/sanitizedHtml.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import type { CheckedImage } from './checkedImage.ts';
import { fetchEmailImage } from './fetchEmailImage.ts';
import { EMAIL_IMAGE_LIMITS } from './limits.ts';
import { drop, enforceLimits, entryOfToken, type KeptOriginal } from './store.ts';

/**
 * `nosniff` makes the browser keep to the type that was found in the bytes.
 */
const HEADERS = { 'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff' };

const notFound = (): WindowResponse => ({ status: 404, headers: HEADERS, body: '' });

export async function inboxEmailImageResponse(rawUrl: string): Promise<WindowResponse> {
  const [, mailToken = '', token = ''] = IMAGE_URL.exec(rawUrl) ?? [];
  const entry = entryOfToken(mailToken);
  if (!entry) return notFound();
  // A mail kept for a mailbox that is no longer the active one is dropped on the first request for
  // it.
  if (activeMailbox(entry.workspaceId)?.id !== entry.mailboxId) {
    drop(entry.key);
    return notFound();
  }
  const address = entry.images.get(token);
  if (!address) return notFound();
  entry.at = Date.now();

  // The promise is stored before it is awaited, so requests at the same time share one fetch. Once
  // the map is full, a new token finds nothing in it and gets a 404.
  if (!entry.fetched.has(token) && entry.fetched.size < EMAIL_IMAGE_LIMITS.images) {
    entry.fetched.set(token, fetchWithinBudget(entry, token, address));
  }
  const image = await entry.fetched.get(token);
  if (!image) return notFound();
  return {
    headers: { ...HEADERS, 'Content-Type': image.mimeType, 'Content-Length': String(image.bytes.length) },
    body: image.bytes,
  };
}

async function fetchWithinBudget(
  entry: KeptOriginal,
  token: string,
  address: string,
): Promise<CheckedImage | null> {
  // The owner may take the permission back while the image waits for its turn, or is on its way.
  const isAllowed = () => entryOfToken(entry.token) === entry && entry.images.has(token);
  const image = await inTurn(entry, async () => (isAllowed() ? fetchEmailImage(address) : null));
  if (!isAllowed()) return null;
  // There is no await between this check and the additions below, so parallel fetches cannot pass
  // the totals together.
  if (
    !image ||
    entry.fetchedBytes + image.bytes.length > EMAIL_IMAGE_LIMITS.totalBytes ||
    entry.fetchedPixels + image.pixels > EMAIL_IMAGE_LIMITS.totalPixels
  ) {
    const failures = (entry.failures.get(token) ?? 0) + 1;
    // After a second failure the null result stays in `fetched`, and later requests get it without
    // a fetch.
    entry.failures.set(token, failures);
    // The next request tries once more.
    if (failures === 1) entry.fetched.delete(token);
    return null;
  }
  entry.fetchedBytes += image.bytes.length;
  entry.fetchedPixels += image.pixels;
  enforceLimits(entry);
  return image;
}

/**
 * A finished task hands its place to the first one waiting, so `running` stays the same: at a
 * limit of 4, a fifth task starts when one ends and the count remains 4. It falls only when nobody
 * waits.
 */
async function inTurn<Result>(entry: KeptOriginal, work: () => Promise<Result>): Promise<Result> {
  if (entry.running < EMAIL_IMAGE_LIMITS.parallel) entry.running++;
  else await new Promise<void>((begin) => entry.waiting.push(begin));
  try {
    return await work();
  } finally {
    // In `finally`, so that work that throws also passes its place on; otherwise those waiting
    // would never begin.
    const next = entry.waiting.shift();
    if (next) next();
    else entry.running--;
  }
}
