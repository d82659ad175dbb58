/** The beginning of each mail is read from Gmail once, and kept on its row. */
import { timestamp } from '#main/db/index.ts';
import { gmailStateFromLabels, INBOX_EXCERPT_PARALLEL, isLiveGmailState } from '#shared/inbox/index.ts';
import { observeDeleted, observeGmail } from '../ledger/observations.ts';
import { inChunks, mine, updateRows, type InboxMailbox, type InboxRow } from '../ledger/rows.ts';
import { recordExcerptFailure, releaseTriageRow } from '../ledger/triageRows.ts';
import { isSenderProven } from '../original/signedBy.ts';
import { failureText, isSignInError, type InboxTransport } from '../sync/transport.ts';

const ATTACHMENTS_NAMED = 5;
const FILENAME_CHARS = 80;

type Excerpt = NonNullable<Awaited<ReturnType<InboxTransport['excerpt']>>>;

export interface ExcerptReader {
  mailbox: InboxMailbox;
  transport: InboxTransport;
  worker: string;
  counts: { unreadable: number; closed: number };
}

/** Only a new sign-in helps, so no other mail is tried. */
export class SignInStop extends Error {
  override readonly name = 'SignInStop';
}

/** For a row that the model was not asked about: it keeps its try. */
export const giveRowBack = (rowId: string, worker: string): void =>
  releaseTriageRow(rowId, worker, { undoAttempt: true });

/** A bill is often nothing but its attachment. */
function excerptText({ body, attachments }: Excerpt): string {
  const names = attachments
    .slice(0, ATTACHMENTS_NAMED)
    .map(({ filename }) => filename.slice(0, FILENAME_CHARS));
  return [body.trim(), names.length > 0 && `[Attached: ${names.join(', ')}]`].filter(Boolean).join('\n\n');
}

/** Null when the row is no longer the worker's. */
function storeExcerpt({ mailbox, worker }: ExcerptReader, row: InboxRow, excerpt: Excerpt): InboxRow | null {
  const { facts, labels, links, replyAddressOk, senderHeaders: headers } = excerpt;
  // Anybody can put the owner's address on a mail. Only Gmail can label it as sent.
  const noteToSelf = row.senderAddress === mailbox.account && labels.includes('SENT');
  const senderUnproven = !labels.includes('SENT') && headers !== undefined && !isSenderProven({ headers });
  const factsJson = {
    ...facts,
    noteToSelf,
    ...(links && { links }),
    ...(senderUnproven && { senderUnproven }),
  };
  const columns = { excerpt: excerptText(excerpt), factsJson, replyAddressOk };
  return updateRows(mine(row.id, worker), columns, timestamp()) > 0 ? { ...row, ...columns } : null;
}

function take(reader: ExcerptReader, row: InboxRow, excerpt: Excerpt | null): InboxRow | null {
  const gmail = excerpt && gmailStateFromLabels(excerpt.labels);
  if (excerpt && gmail && isLiveGmailState(gmail)) {
    observeGmail(row.id, gmail);
    return storeExcerpt(reader, row, excerpt);
  }
  giveRowBack(row.id, reader.worker);
  if ((gmail ? observeGmail(row.id, gmail) : observeDeleted(row.id)) === 'closed') reader.counts.closed++;
  return null;
}

/** Those of the leased rows that can be sorted, with their text. After a `SignInStop` the caller gives all back. */
export async function readExcerpts(reader: ExcerptReader, rows: readonly InboxRow[]): Promise<InboxRow[]> {
  const { mailbox, transport, worker, counts } = reader;
  const ready = rows.filter(({ excerpt }) => excerpt !== null);
  const unread = rows.filter(({ excerpt }) => excerpt === null);
  for (const group of inChunks(unread, INBOX_EXCERPT_PARALLEL)) {
    const reads = await Promise.all(
      group.map((row) =>
        transport.excerpt(mailbox.connectionId, row.messageId).then(
          (excerpt) => ({ row, excerpt }),
          (error: unknown) => ({ row, error: failureText(error) }),
        ),
      ),
    );
    let signInError: string | undefined;
    for (const read of reads) {
      if ('excerpt' in read) {
        const stored = take(reader, read.row, read.excerpt);
        if (stored) ready.push(stored);
      } else if (isSignInError(read.error)) signInError ??= read.error;
      else if (recordExcerptFailure(read.row, worker, read.error) === 'failed') counts.unreadable++;
    }
    if (signInError) throw new SignInStop(signInError);
  }
  return ready;
}
