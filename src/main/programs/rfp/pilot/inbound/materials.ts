/** What a mail carries beside its writer's words: which of it is read, and how it is handed on. */
import {
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENTS,
  MAX_INTAKE_BODY_CHARS,
  plainText,
  type GmailAttachment,
} from '#main/email/index.ts';
import { isTextExtractable } from '#main/lib/index.ts';
import { TAVRIN_MARK_FILENAME } from '#shared/email/brandMark.ts';
import { withoutControlCharacters } from '#shared/email/withoutControlCharacters.ts';
import type { MaterialLink, MaterialReading, PilotMaterials } from '#shared/rfp/index.ts';
import type { ReceivedMail } from '../pilotRows.ts';

const MAX_LINKS = 5;
const MATERIAL_TOTAL_CHARS = 60_000;
/** Room for the longest text that is kept, with the line that says that it was cut. */
const MATERIAL_ITEM_CHARS = 21_000;
const NAME_MAX_CHARS = 120;

export const REASONS = {
  count: `I read only the first ${MAX_ATTACHMENTS} files of an email`,
  size: 'it is too large',
  type: 'it is not a kind of file I can read',
  empty: 'it has no selectable text',
  slow: 'it took too long to open',
  fetch: 'Gmail did not deliver it',
} as const;

export const LINK_REASONS = {
  thin: 'the page has almost no text',
  private: 'it is not a public web address',
  signIn: 'the site asks for a sign-in',
  missing: 'the page is gone',
  error: 'the site answered with an error',
  redirects: 'it redirects too many times',
  unreachable: 'the site could not be reached',
} as const;

const RETRYABLE = new Set<string | null>([
  REASONS.slow,
  REASONS.fetch,
  LINK_REASONS.error,
  LINK_REASONS.unreachable,
]);

const URL_PATTERN = /https?:\/\/[^\s<>"]{1,2000}/gi;
/** To open one of these would do something in the reader's name, or show only a picture. */
const NEVER_READ =
  /unsubscribe|opt-?out|\/(?:email-)?preferences|\/(?:log-?(?:in|out)|sign-?(?:in|out)|reset-?password|confirm|verify)\b|\.(?:png|jpe?g|gif|svg|webp)(?:$|[?#])/i;
const NEVER_HOSTS =
  /(?:^|\.)(?:linkedin\.com|facebook\.com|instagram\.com|twitter\.com|x\.com|youtube\.com|zoom\.us|calendly\.com|aka\.ms|(?:mail|calendar|meet|accounts)\.google\.com)$/i;
const SOLICITATION_LINK =
  /\.(?:pdf|docx)(?:$|[?#])|(?<![a-z])(?:rf[piq]s?|bids?|opps?|tenders?)(?![a-z])|solicitation|procure|opportunit|purchasing|addend/i;

const PENDING: MaterialReading = { state: 'pending', text: null, reason: null };
export const unread = (reason: string): MaterialReading => ({ state: 'unread', text: null, reason });

type Materials = PilotMaterials | null | undefined;
type WithMaterials = Pick<ReceivedMail, 'materialsJson'>;

interface UnreadMaterial {
  filename: string;
  reason: string | null;
}

const safeName = (name: string): string =>
  withoutControlCharacters(name).trim().slice(0, NAME_MAX_CHARS).toWellFormed();

const linkLabel = ({ hostname, pathname }: URL): string =>
  safeName(hostname.replace(/^www\./, '') + pathname.replace(/\/$/, ''));

/** All that the writer wrote; of a forwarded mail only those that look like a solicitation. */
function linksToRead(words: string, forwarded: string): MaterialLink[] {
  const links = new Map<string, MaterialLink>();
  for (const [from, text] of [
    ['words', words],
    ['forwarded', forwarded],
  ] as const) {
    for (const [written] of text.matchAll(URL_PATTERN)) {
      if (links.size === MAX_LINKS) break;
      const url = URL.parse(written.replace(/(?<![.,;:!?)\]}>])[.,;:!?)\]}>]+$/, ''));
      if (!url || NEVER_READ.test(url.href) || NEVER_HOSTS.test(url.hostname)) continue;
      if (from === 'forwarded' && !SOLICITATION_LINK.test(url.href)) continue;
      const [page = ''] = url.href.split('#');
      if (!links.has(page)) links.set(page, { url: url.href, label: linkLabel(url), from, ...PENDING });
    }
  }
  return [...links.values()];
}

function firstState(file: GmailAttachment, position: number): MaterialReading {
  if (position >= MAX_ATTACHMENTS) return unread(REASONS.count);
  if (file.size > MAX_ATTACHMENT_BYTES) return unread(REASONS.size);
  return isTextExtractable(file) ? PENDING : unread(REASONS.type);
}

export function pilotMaterials(
  forwarded: string | null,
  files: readonly GmailAttachment[],
  words = '',
): PilotMaterials | null {
  const attachments = files
    // The mark under the pilot's signature comes back with every quoted reply.
    .filter(({ filename }) => safeName(filename) && filename !== TAVRIN_MARK_FILENAME)
    .map((file, position) => ({
      ...file,
      filename: safeName(file.filename),
      providerFilename: file.filename,
      ...firstState(file, position),
    }));
  const links = linksToRead(words, forwarded ?? '');
  if (!forwarded && attachments.length === 0 && links.length === 0) return null;
  return {
    ...(links.length > 0 && { links }),
    forwarded: forwarded ? plainText(forwarded).slice(0, MAX_INTAKE_BODY_CHARS).toWellFormed() : null,
    attachments,
  };
}

export const messageMaterials = ({ materialsJson }: WithMaterials): PilotMaterials => ({
  forwarded: null,
  attachments: [],
  ...materialsJson,
});

const itemsOf = (materials: Materials) => [...(materials?.attachments ?? []), ...(materials?.links ?? [])];

export const awaitingMaterials = ({ materialsJson }: WithMaterials): boolean =>
  itemsOf(materialsJson).some(({ state }) => state === 'pending');

/** With everything pending again that another attempt may read. */
export function rereadMaterials(materials: PilotMaterials | null): PilotMaterials | null {
  const copy = structuredClone(materials);
  const retryable = itemsOf(copy).filter(({ state, reason }) => state === 'unread' && RETRYABLE.has(reason));
  for (const item of retryable) Object.assign(item, PENDING);
  return retryable.length > 0 ? copy : materials;
}

export const unreadMaterials = (materials: Materials): UnreadMaterial[] =>
  itemsOf(materials)
    .filter(({ state }) => state === 'unread')
    .map((item) => ({ filename: 'label' in item ? item.label : item.filename, reason: item.reason }));

export function unreadAttachmentsNote(files: readonly UnreadMaterial[]): string {
  const names = files.map(({ filename, reason }) => (reason ? `${filename} (${reason})` : filename));
  const listed = [names.slice(0, -1).join(', '), names.at(-1)].filter(Boolean).join(' and ');
  return `I couldn't read ${listed}. Paste the parts you want me to use into a reply, or send a PDF with selectable text.`;
}

/** One name for a received mail, which may have no words of its own. */
export function emailSummaryLine(row: WithMaterials & Pick<ReceivedMail, 'body'>): string {
  if (row.body.trim()) return row.body.trim();
  const { forwarded, attachments } = messageMaterials(row);
  const subject = /^[ \t]*(?:\*\*)?Subject:(?:\*\*)?(.*)$/im.exec(forwarded ?? '')?.[1]?.trim();
  if (subject) return `Forwarded: ${subject.slice(0, NAME_MAX_CHARS).toWellFormed()}`;
  if (forwarded) return 'A forwarded email';
  return attachments.length > 0 ? `Attached: ${attachments.map(({ filename }) => filename).join(', ')}` : '';
}

/** What a model is shown of it. The ids are those that its answer may cite. */
export function coordinatorMaterials(materials: Materials) {
  const items: { id: string; label: string; text: string }[] = [];
  const left: UnreadMaterial[] = [];
  let budget = MATERIAL_TOTAL_CHARS;

  const take = (id: string, label: string, text: string) => {
    const shown = text.slice(0, Math.min(MATERIAL_ITEM_CHARS, budget)).toWellFormed();
    budget -= shown.length;
    const note = shown.length < text.length ? '\n[The rest was too long to include.]' : '';
    items.push({ id: `material.${id}`, label, text: shown + note });
  };
  const offer = (id: string, kind: string, filename: string, { state, text, reason }: MaterialReading) => {
    if (state === 'unread') left.push({ filename, reason: reason ?? 'it was not read' });
    else if (text && budget > 0) take(id, `${kind}: ${filename}`, text);
    else if (text) left.push({ filename, reason: 'there was no room left to include it with the rest' });
  };

  if (materials?.forwarded) take('forwarded', 'Forwarded email', materials.forwarded);
  materials?.attachments.forEach((file, i) =>
    offer(`attachment.${i + 1}`, 'Attachment', file.filename, file),
  );
  materials?.links?.forEach((link, i) => offer(`link.${i + 1}`, 'Link', link.label, link));
  return { items, unread: left };
}
