/** The owner's standing choices about remote images. */
import { z } from 'zod';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { revokeInboxImages } from './store.ts';

const INBOX_IMAGE_SENDERS_MAX = 500;
// Named after the room, so that they go with it.
const IMAGE_SENDERS_KEY = `program.imageSenders.${INBOX_PROGRAM_ID}`;
const AUTO_IMAGES_KEY = `program.autoImages.${INBOX_PROGRAM_ID}`;

/** Whose images always show, the latest first. */
export function inboxImageSenders(workspaceId: string): string[] {
  const stored = getSetting(workspaceId, IMAGE_SENDERS_KEY) ?? '[]';
  try {
    return z.array(z.string()).parse(JSON.parse(stored));
  } catch {
    return [];
  }
}

export function setInboxImageSender(workspaceId: string, address: string, always: boolean): string[] {
  const sender = address.trim().toLowerCase();
  const others = inboxImageSenders(workspaceId).filter((listed) => listed !== sender);
  const senders = always ? [sender, ...others].slice(0, INBOX_IMAGE_SENDERS_MAX) : others;
  upsertSetting(workspaceId, IMAGE_SENDERS_KEY, JSON.stringify(senders));
  if (!always) revokeInboxImages();
  return senders;
}

/** Whether the images of all verified senders show. Off until the owner says so. */
export const inboxAutoImages = (workspaceId: string): boolean =>
  getSetting(workspaceId, AUTO_IMAGES_KEY) === 'true';

export function setInboxAutoImages(workspaceId: string, on: boolean): void {
  upsertSetting(workspaceId, AUTO_IMAGES_KEY, String(on));
  if (!on) revokeInboxImages();
}
