/** A mail as its sender wrote it, read from Gmail when the owner opens it, and whether its images may load. */
import { z } from 'zod';
import { desktop } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { parseFromHeader } from '#shared/email/parseFromHeader.ts';
import {
  EMAIL_HTML_MAX_TAGS,
  emailHtmlTags,
  emailLinkOf,
  type EmailHtmlInput,
  type SanitizedEmailHtml,
} from '#shared/email/sanitizedHtml.ts';
import { ADOPTED_TRIAGE, OWNER_TRIAGE } from '#shared/inbox/index.ts';
import { InboxActionRefused } from '../common.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { rowById, type InboxMailbox, type InboxRow } from '../ledger/rows.ts';
import { failureText, gmailInboxTransport, type InboxTransport } from '../sync/transport.ts';
import { isSuspicious } from '../triage/nextSteps.ts';
import { inboxAutoImages, inboxImageSenders } from './imageSenders.ts';
import { markedInlineImages, withInlineImages } from './inlineImages.ts';
import { sanitizeEmailHtmlInWorker } from './sanitizer.ts';
import { gmailSignedBy } from './signedBy.ts';
import { imageUrls, keep, keptEntry, newEntry, storeCounters, type KeptOriginal } from './store.ts';

const log = createLogger('inbox');

const NOT_ON_WORK = 'This email isn’t on Work anymore.';
const LOGGED_CHARS = 200;
/**
 * Applies to the reason alone, after the technical beginning of the error was cut off.
 */
const SHOWN_CHARS = 160;
/** Nobody looked at these mails for fraud. */
const UNJUDGED_TRIAGE_MODELS = new Set([ADOPTED_TRIAGE, OWNER_TRIAGE]);
/** Stricter than the stored answer's schema, which reads a missing verdict as harmless. */
const verdictSchema = z.object({ category: z.string(), signals: z.object({ suspicious: z.boolean() }) });

interface ImageDecision {
  senderVerified: boolean;
  /**
   * In the view it is null whenever no images are shown, also for a mail that may load them but
   * has none.
   */
  imagesWhy: 'automatic' | 'always' | 'clicked' | null;
  /** Why a standing permission does not reach this mail. */
  alwaysHeld: 'unverified' | 'unsorted' | 'suspicious' | null;
  /**
   * True only where a new permission for the sender would take effect: the mail is trusted, no
   * permission covers it yet and there is an address to list.
   */
  canAlways: boolean;
}

export type InboxOriginalView =
  | { kind: 'gone' }
  | { kind: 'none' }
  | { kind: 'text'; text: string; sender: string | null }
  | (ImageDecision & {
      kind: 'html';
      document: string;
      sender: string | null;
      /**
       * Counts all that were found, even those beyond the number that one mail may load.
       */
      remoteImages: number;
      /** Tracking pixels that were removed. */
      pixels: number;
      imagesShown: boolean;
    });

/** `images` is the owner's click on this one mail. */
export async function inboxOriginalEmail(
  workspaceId: string,
  rowId: string,
  { images = false, transport = gmailInboxTransport }: { images?: boolean; transport?: InboxTransport } = {},
): Promise<InboxOriginalView> {
  const mailbox = activeMailbox(workspaceId);
  const row = rowById(rowId);
  // A missing mailbox, a missing row and a row of another account all get the same refusal.
  if (!mailbox || row?.mailboxId !== mailbox.id) throw new InboxActionRefused(NOT_ON_WORK);
  // Taken before the first wait. Without the comparison afterwards, `keep` would put a mail back
  // into the store that was just emptied.
  const { forgottenAt } = storeCounters;
  const assertNotForgotten = () => {
    if (storeCounters.forgottenAt !== forgottenAt) throw new InboxActionRefused(NOT_ON_WORK);
  };

  const key = `${mailbox.id}:${row.messageId}`;
  let entry = keptEntry(key);
  // Counts as a use, so that other mails are dropped first. The ways out below that show text
  // never reach another `keep`.
  if (entry) entry.at = Date.now();
  else {
    const original = await readOriginal(transport, mailbox, row);
    assertNotForgotten();
    if (!original) return { kind: 'gone' };
    entry = newEntry({ key, workspaceId, mailboxId: mailbox.id, original });
    // Kept before any sanitizing, so a mail that can only be shown as text is not read from Gmail
    // again.
    keep(key, entry);
  }

  const { html, text } = entry.original;
  const sender = row.senderAddress?.toLowerCase() ?? null;
  const asText: InboxOriginalView = text?.trim() ? { kind: 'text', text, sender } : { kind: 'none' };
  if (!html) return asText;
  const inline = markedInlineImages(entry);

  // A null from an earlier attempt is final while the entry is kept, so HTML that failed once is
  // not sent to the worker again.
  if (entry.plain === undefined) {
    entry.plain = await sanitized({ html, inline }, mailbox.id);
    assertNotForgotten();
    // The entry has grown and may have been dropped during the wait. Keeping it again measures it
    // anew, and clears its image tokens if a revocation missed it.
    keep(key, entry);
  }
  if (!entry.plain) return asText;
  const { document, remote, pixels } = entry.plain;
  const decision = decideOnImages(entry, row, sender, images);
  const view = { kind: 'html', ...decision, sender, remoteImages: remote.length, pixels } as const;
  if (!decision.imagesWhy || remote.length === 0) {
    return { ...view, document: withInlineImages(entry, document), imagesShown: false, imagesWhy: null };
  }

  let { withImages } = entry;
  if (withImages === undefined) {
    // `imageUrls` hands out tokens before the wait, and a revocation meanwhile makes them
    // worthless. The document is then still returned this once, but not stored, so the next
    // opening makes one with new tokens.
    const { revokedAt } = storeCounters;
    withImages = await sanitized({ html, inline, imageUrls: imageUrls(entry, remote) }, mailbox.id);
    assertNotForgotten();
    if (storeCounters.revokedAt === revokedAt) entry.withImages = withImages;
    keep(key, entry);
  }
  return withImages
    ? { ...view, document: withInlineImages(entry, withImages.document), imagesShown: true }
    : asText;
}

async function readOriginal(transport: InboxTransport, mailbox: InboxMailbox, row: InboxRow) {
  try {
    return await transport.original(mailbox.connectionId, row.messageId);
  } catch (cause) {
    // The log gets the beginning of the whole failure, the owner only its reason: "Gmail
    // gmail_inbox_original failed: Too busy" becomes "Too busy".
    const error = failureText(cause);
    log.warn({ mailboxId: mailbox.id, error: error.slice(0, LOGGED_CHARS) }, 'Original email read failed');
    const reason = error.replace(/^Gmail \S+ failed: /, '').slice(0, SHOWN_CHARS);
    throw new InboxActionRefused(`Gmail couldn’t give this email: ${reason}`, { cause });
  }
}

/**
 * Answers null for too many tags as well as for any failure of the worker, so the caller falls
 * back to text instead of failing. Tags are counted first, which spares the worker a hopeless
 * mail.
 */
async function sanitized(input: EmailHtmlInput, mailboxId: string): Promise<SanitizedEmailHtml | null> {
  if (emailHtmlTags(input.html) > EMAIL_HTML_MAX_TAGS) {
    log.warn({ mailboxId }, 'Original email HTML not shown: too many tags');
    return null;
  }
  try {
    return await sanitizeEmailHtmlInWorker(input);
  } catch (error) {
    log.warn(
      { mailboxId, error: failureText(error).slice(0, LOGGED_CHARS) },
      'Original email HTML not shown',
    );
    return null;
  }
}

function decideOnImages(
  { workspaceId, original: { authResults, from } }: KeptOriginal,
  { triageJson, triageModel }: InboxRow,
  sender: string | null,
  clicked: boolean,
): ImageDecision {
  // The list goes by the row's sender, so the signature has to vouch for that one.
  const senderVerified =
    gmailSignedBy(authResults, from) !== null && (!sender || parseFromHeader(from).address === sender);
  // No data when the stored triage lacks a category or a definite verdict, and the mail then
  // counts as unsorted.
  const verdict = verdictSchema.safeParse(triageJson).data;
  const sorted = !!verdict && !!triageModel && !UNJUDGED_TRIAGE_MODELS.has(triageModel);
  const trusted = senderVerified && sorted && !isSuspicious(verdict);
  const automatic = inboxAutoImages(workspaceId);
  const standing = automatic || (sender !== null && inboxImageSenders(workspaceId).includes(sender));

  const decision = {
    senderVerified,
    imagesWhy: null,
    alwaysHeld: null,
    canAlways: trusted && !standing && sender !== null,
  };
  // The order of these returns matters. A standing permission that reaches the mail is named even
  // if the owner also clicked, and a click overrides every doubt about the mail.
  if (trusted && standing) return { ...decision, imagesWhy: automatic ? 'automatic' : 'always' };
  if (clicked) return { ...decision, imagesWhy: 'clicked' };
  if (!standing) return decision;
  if (!senderVerified) return { ...decision, alwaysHeld: 'unverified' };
  // The sender is verified here and a permission exists, so only a missing or a bad verdict can
  // have held the images.
  return { ...decision, alwaysHeld: sorted ? 'suspicious' : 'unsorted' };
}

export async function openInboxEmailLink(raw: string): Promise<void> {
  // A file address, for one, yields no link. What is opened is the link that the check returned,
  // not the raw text.
  const link = emailLinkOf(raw);
  if (!link) throw new InboxActionRefused('Tavrin opens only web and email links from an email.');
  await desktop.openExternal(link);
}
