/** Reads the attachments and links of the mail that waits for its turn. No failure escapes: it becomes a reason. */
import { and, eq } from 'drizzle-orm';
import { getDb, rfpEmailMessages as messages } from '#main/db/index.ts';
import {
  gmailPilotTransport,
  MAX_ATTACHMENT_TEXT_CHARS,
  PARTIAL_NOTE,
  plainText,
  type GmailPilotTransport,
  type TextReading,
  MAX_ATTACHMENT_BYTES,
} from '#main/email/index.ts';
import { UnreadableFileError } from '#main/files/index.ts';
import { createLogger } from '#main/log/index.ts';
import { WebError, type WebFailure } from '#main/web/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { MaterialAttachment, MaterialLink, MaterialReading } from '#shared/rfp/index.ts';
import { readPilotSourceDocument } from '../../sources/readPilotSourceDocument.ts';
import { findPilot, isRunning, type Pilot, type ReceivedMail } from '../pilotRows.ts';
import { LINK_REASONS, messageMaterials, REASONS, unread } from './materials.ts';

const log = createLogger('rfp-email');

const MIN_PAGE_CHARS = 200;
const ATTACHMENT_READ_TIMEOUT_MS = 30_000;
const LINK_TIMEOUT_MS = 25_000;
const MATERIAL_READ_BUDGET_MS = 60_000;

const WEB_FAILURES: Partial<Record<WebFailure, string>> = {
  unsupported_address: LINK_REASONS.private,
  private_network: LINK_REASONS.private,
  too_many_redirects: LINK_REASONS.redirects,
  timed_out: REASONS.slow,
  too_large: REASONS.size,
  unreadable: LINK_REASONS.thin,
};

const OTHER_FAILURES: readonly [RegExp, string][] = [
  [/^HTTP 40[13]/, LINK_REASONS.signIn],
  [/^HTTP 4(?:04|10)/, LINK_REASONS.missing],
  [/^HTTP \d{3}/, LINK_REASONS.error],
  [/^Timeout after/, REASONS.slow],
  [/^Unsupported/, REASONS.type],
  [/no readable text/, LINK_REASONS.thin],
];

/** By the code where there is one: the words of a `WebError` hold the host's name, which may be anything. */
function linkReason(err: unknown): string {
  if (err instanceof UnreadableFileError) return REASONS.type;
  const byCode = err instanceof WebError ? WEB_FAILURES[err.code] : undefined;
  return (
    byCode ??
    OTHER_FAILURES.find(([pattern]) => pattern.test(messageOf(err)))?.[1] ??
    LINK_REASONS.unreachable
  );
}

export async function readPilotMaterials(pilotId: string, transport = gmailPilotTransport): Promise<void> {
  const pilot = findPilot(pilotId);
  if (!isRunning(pilot)) return;
  const endsAt = Date.now() + MATERIAL_READ_BUDGET_MS;
  const isWaiting = and(eq(messages.pilotId, pilotId), eq(messages.state, 'pending'));

  for (const mail of getDb().select().from(messages).where(isWaiting).orderBy(messages.receivedAt).all()) {
    const materialsJson = messageMaterials(mail);
    for (const item of [...materialsJson.attachments, ...(materialsJson.links ?? [])]) {
      if (item.state !== 'pending') continue;
      if (Date.now() >= endsAt) return;
      const reading = 'url' in item ? readLink(item) : readAttachment(pilot, mail, item, transport);
      Object.assign(item, await reading);
      const stored = getDb()
        .update(messages)
        .set({ materialsJson })
        .where(and(isWaiting, eq(messages.id, mail.id)))
        .run();
      if (stored.changes === 0) break;
    }
  }
}

async function readAttachment(
  { connectionId }: Pilot,
  { providerId }: ReceivedMail,
  { providerFilename, occurrence }: MaterialAttachment,
  transport: GmailPilotTransport,
): Promise<MaterialReading> {
  try {
    const reading = await inTime(
      transport.attachmentText(connectionId, providerId, providerFilename, occurrence),
    );
    const text = plainText(reading?.text ?? '').trim();
    return reading && text ? asRead({ ...reading, text }) : unread(REASONS.empty);
  } catch (err) {
    log.warn({ err }, 'An attachment could not be read');
    return unread(messageOf(err).startsWith('Timeout after') ? REASONS.slow : REASONS.fetch);
  }
}

async function readLink({ url }: MaterialLink): Promise<MaterialReading> {
  try {
    const limits = { maxBytes: MAX_ATTACHMENT_BYTES, timeoutMs: LINK_TIMEOUT_MS };
    const { segments, complete } = await inTime(readPilotSourceDocument(url, limits));
    const text = plainText(segments.map((segment) => segment.text).join('\n\n'))
      .replace(/(?<![ \t])[ \t]+$/gm, '')
      .replace(/\n{3,}/g, '\n\n')
      .trim();
    return text.length < MIN_PAGE_CHARS ? unread(LINK_REASONS.thin) : asRead({ complete, text });
  } catch (err) {
    return unread(linkReason(err));
  }
}

function asRead({ text, complete }: TextReading): MaterialReading {
  const kept = text.slice(0, MAX_ATTACHMENT_TEXT_CHARS).toWellFormed();
  const isWhole = complete && kept.length === text.length;
  return { state: 'read', text: isWhole ? kept : `${PARTIAL_NOTE}\n${kept}`, reason: null };
}

async function inTime<Result>(reading: Promise<Result>): Promise<Result> {
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(
    () => reject(new Error(`Timeout after ${ATTACHMENT_READ_TIMEOUT_MS} ms`)),
    ATTACHMENT_READ_TIMEOUT_MS,
  );
  try {
    return await Promise.race([reading, late]);
  } finally {
    clearTimeout(timer);
  }
}
