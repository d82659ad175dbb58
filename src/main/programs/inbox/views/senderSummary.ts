/** Sums up one sender's mail on Work. It is read afresh from Gmail, and each takeaway is passed on as it comes. */
import { createHash } from 'node:crypto';
import { createInterface } from 'node:readline';
import { PassThrough } from 'node:stream';
import { createLogger } from '#main/log/index.ts';
import { callLLMForTextAndUsage, resolveFixedModel } from '#main/models/index.ts';
import { compareText } from '#main/rooms/reviews/index.ts';
import { decodeHtmlEntities } from '#shared/email/htmlToText.ts';
import {
  INBOX_EXCERPT_PARALLEL,
  INBOX_UNREADABLE_SENDER_KEY,
  type InboxSenderSummaryView,
  type InboxSummaryEvent,
  type InboxSummarySource,
} from '#shared/inbox/index.ts';
import { gmailThreadUrl } from '#shared/sourceLinks.ts';
import { InboxActionRefused } from '../common.ts';
import { inChunks } from '../ledger/rows.ts';
import { failureText, gmailInboxTransport } from '../sync/transport.ts';
import { ModelPass, type InboxModelCall, type PassStop } from '../triage/modelCalls.ts';
import {
  buildInboxSummarySystemPrompt,
  buildInboxSummaryUserPrompt,
  INBOX_SUMMARY_PROMPT_VERSION,
  readLine,
} from './summaryPrompt.ts';
import { list } from './words.ts';
import type { InboxWorkRow } from './workRows.ts';
import { listInboxWork } from './workView.ts';

const log = createLogger('inbox');

/** `charsPerEmail` is the longest excerpt that the Google server gives. */
const INBOX_SUMMARY = { emails: 12, charsPerEmail: 4000, maxTokens: 1500, capUsd: 0.5, remembered: 20 };
/**
 * A mail with fewer words than this, links aside, may be answered with a note instead of a model
 * call.
 */
const FEW_WORDS = 5;
const LINK = /https?:\/\/[^\s<>"')\]]+/gi;
/**
 * Has no `g` flag on purpose of use with `test`, which would otherwise remember its position from
 * one name to the next.
 */
const IMAGE = /\.(?:png|jpe?g|gif|webp|heic|heif|bmp|tiff?)$/i;

const NO_SUMMARY = 'Tavrin couldn’t summarize these emails. Try again in a moment.';
/**
 * A stop that is not listed here is told as `NO_SUMMARY`.
 */
const STOPS: Partial<Record<PassStop, string>> = {
  room_budget: 'The room’s budget for this month is used up. Raise it to get a summary.',
  workspace_budget:
    'This workspace’s budget for the month is used up. Raise it in Settings to get a summary.',
};

/** By fingerprint, so that opening a summary again costs nothing. */
const finished = new Map<string, InboxSenderSummaryView>();

/**
 * Covers the prompt version and the ids of the mails in their order. A new mail, another order or
 * a raised version gives another fingerprint, and so a new summary.
 */
const fingerprintOf = (rows: readonly InboxWorkRow[]): string =>
  createHash('sha256')
    .update(JSON.stringify([INBOX_SUMMARY_PROMPT_VERSION, ...rows.map((row) => [row.rowId, row.messageId])]))
    .digest('hex');

const sourceOf = (
  { rowId, subject, receivedAt, threadId }: InboxWorkRow,
  account: string,
): InboxSummarySource => ({
  rowId,
  subject: subject || '(no subject)',
  receivedAt,
  gmailUrl: threadId ? gmailThreadUrl(threadId, account) : null,
});

/**
 * A failed read is logged and comes back as `unread` instead of rejecting, so one bad mail does
 * not bring down the `Promise.all` of its batch. Attachments without a file name are left out.
 */
async function readFresh(connectionId: string, row: InboxWorkRow) {
  const maxChars = INBOX_SUMMARY.charsPerEmail;
  const mail = await gmailInboxTransport
    .excerpt(connectionId, row.messageId, { maxChars })
    .catch((err: unknown) => {
      const error = failureText(err).slice(0, 200);
      log.info({ rowId: row.rowId, error }, 'Inbox summary could not read an email from Gmail');
      return null;
    });
  return {
    row,
    text: decodeHtmlEntities(mail?.body ?? '').slice(0, maxChars),
    attachments: mail?.attachments.flatMap(({ filename }) => filename || []) ?? [],
    unread: !mail,
  };
}

/**
 * `URL.parse` gives null for a link it cannot read, where `new URL` would throw. The link itself
 * then stands in for its host.
 */
const hostOf = (link: string): string => URL.parse(link)?.hostname ?? link;

/** For a mail that has nothing for a model to read. */
export function inboxSummaryMediaOnly(text: string, attachments: readonly string[]): string | null {
  // Several links to one host count once: two links to a.example are told as "a link (a.example)".
  const hosts = [...new Set(text.match(LINK)?.map(hostOf))];
  // Only what has a letter in it is a word, so "42", "--" and the links themselves do not count.
  const words = text
    .replace(LINK, ' ')
    .split(/\s+/)
    .filter((word) => /\p{L}/u.test(word));
  if (words.length >= FEW_WORDS) return null;
  const only = (names: readonly string[], one: string, many: string, verb: string) =>
    names.length === 1
      ? `Only ${one} (${list(names)}). Open it in Gmail to ${verb} it.`
      : `Only ${many} (${list(names)}). Open it in Gmail to ${verb} them.`;
  // Images are named before other files: with a.PNG and b.pdf the note speaks of the image alone.
  const images = attachments.filter((name) => IMAGE.test(name));
  if (images.length > 0) return only(images, 'an image', 'images', 'see');
  if (attachments.length > 0) return only(attachments, 'an attachment', 'attachments', 'read');
  // A short text with no file and no link, such as "Thanks", gives null and goes to the model like
  // any other mail.
  return hosts.length > 0 ? only(hosts, 'a link', 'links', 'follow') : null;
}

/** The model's answer, line by line. It is not tried again: the owner has seen its first lines. */
async function* answerLines(workspaceId: string, user: string, signal: AbortSignal | undefined) {
  // Joins the model's callback to the loop that reads lines. Pieces may break anywhere, and
  // `createInterface` puts them together into whole lines.
  const text = new PassThrough();
  const call: InboxModelCall = async ({ model, system, user: question, ...options }) => {
    const reply = await callLLMForTextAndUsage(model, system, question, {
      ...options,
      usageType: 'inbox_triage',
      signal,
      onText: (piece) => void text.write(piece),
    });
    return { text: reply.text, ...reply.usage, truncated: reply.stopReason === 'max_tokens' };
  };
  const { capUsd, maxTokens } = INBOX_SUMMARY;
  const model = resolveFixedModel('inbox_triage');
  const pass = new ModelPass({ workspaceId, call, model, capUsd, runId: `inbox-summary/${Date.now()}` });
  // Not awaited here, because the lines have to be read while the model is still writing.
  const asked = pass.ask({ system: buildInboxSummarySystemPrompt(), user, maxTokens });
  const end = () => void text.end();
  // The stream must end on failure as well as on success, or the loop over its lines would wait
  // forever.
  void asked.then(end, end);
  yield* createInterface({ input: text });

  // Reached only when the last line has been read, so a refusal comes after the takeaways that
  // were already passed on. A stop after the caller's own abort is not logged as a warning.
  const outcome = await asked;
  if (!outcome.stop) return;
  if (!signal?.aborted)
    log.warn({ stop: outcome.stop, error: outcome.error }, 'An Inbox summary did not finish');
  throw new InboxActionRefused(STOPS[outcome.stop] ?? NO_SUMMARY);
}

/**
 * Yields `start` first and `done` last. In between come a note for each mail the model is not
 * given, then the takeaways and the rest as the model writes them. What was already yielded stands
 * even if a refusal follows.
 */
export async function* summarizeInboxSender(
  { workspaceId, senderKey }: { workspaceId: string; senderKey: string },
  signal?: AbortSignal,
): AsyncGenerator<InboxSummaryEvent> {
  const work = listInboxWork(workspaceId);
  const card = work?.view.cards.find((it) => it.senderKey === senderKey);
  if (!work || !card || senderKey === INBOX_UNREADABLE_SENDER_KEY) {
    throw new InboxActionRefused('This sender has no email on Work to summarize.');
  }
  const { connectionId, account } = work.mailbox;
  const rowIds = new Set(card.lines.map(({ rowId }) => rowId));
  // The newest mails of the card, at most 12. For a sender with 30 on Work, `count` is 12 and
  // `total` is 30.
  const rows = work.rows
    .filter(({ rowId }) => rowIds.has(rowId))
    .toSorted((a, b) => compareText(b.receivedAt, a.receivedAt))
    .slice(0, INBOX_SUMMARY.emails);
  const start = { sender: card.name, count: rows.length, total: card.count };
  yield { kind: 'start', ...start };

  const fingerprint = fingerprintOf(rows);
  const known = finished.get(fingerprint);
  // The fingerprint covers only the mails that are summed up, so the name and the total may have
  // changed since. They are taken from `start`, over the remembered ones.
  if (known) return yield { kind: 'done', summary: { ...known, ...start } };

  // Filled in as the events go out, here with notes and in `readAnswer` with takeaways and the
  // rest.
  const summary: InboxSenderSummaryView = { ...start, takeaways: [], rest: null, notes: [] };
  const emails: { source: InboxSummarySource; text: string }[] = [];
  let isWhole = true;
  // Mails are read a batch at a time. `Promise.all` keeps the order of the rows, so `emails` stays
  // newest first, as the prompt tells the model.
  for (const batch of inChunks(rows, INBOX_EXCERPT_PARALLEL)) {
    const reads = await Promise.all(batch.map((row) => readFresh(connectionId, row)));
    for (const { row, text, attachments, unread } of reads) {
      const source = sourceOf(row, account);
      const why = unread
        ? 'Gmail did not give this email. Open it in Gmail to read it.'
        : inboxSummaryMediaOnly(text, attachments);
      isWhole &&= !unread;
      if (!why) {
        emails.push({ source, text });
        continue;
      }
      const note = { ...source, text: why };
      summary.notes.push(note);
      yield { kind: 'note', note };
    }
  }

  // When every mail became a note, no model is asked.
  if (emails.length > 0) {
    const shown = emails.map(({ source, text }) => ({ ...source, text }));
    const user = buildInboxSummaryUserPrompt({ sender: card.name, emails: shown }, new Date());
    const lines = answerLines(workspaceId, user, signal);
    yield* readAnswer(
      lines,
      emails.map(({ source }) => source),
      summary,
    );
  }
  // A summary that lacks an unread mail is not kept, so opening it again tries Gmail once more. If
  // `readAnswer` throws, this line is not reached either.
  if (isWhole) remember(fingerprint, summary);
  yield { kind: 'done', summary };
}

async function* readAnswer(
  lines: AsyncIterable<string>,
  asked: readonly InboxSummarySource[],
  summary: InboxSenderSummaryView,
): AsyncGenerator<InboxSummaryEvent> {
  // A rest of null is an answer too, so this flag and not `summary.rest` tells whether the line
  // has come. Later rest lines are ignored.
  let hasRest = false;
  let dropped = 0;
  for await (const line of lines) {
    const read = readLine(line, asked);
    if (read === 'dropped') dropped++;
    else if (read?.kind === 'takeaway') {
      summary.takeaways.push(read.takeaway);
      yield read;
    } else if (read && !hasRest) {
      hasRest = true;
      summary.rest = read.rest;
      yield read;
    }
  }
  if (dropped > 0) log.info({ dropped }, 'Lines of an Inbox summary were not usable');
  // An empty summary would tell the owner that nothing in these mails matters.
  if (summary.takeaways.length === 0 && (dropped > 0 || !hasRest)) throw new InboxActionRefused(NO_SUMMARY);
}

/**
 * A Map keeps the order of insertion, so the first keys are the oldest. With 21 summaries the
 * slice holds one key to delete; with 20 or fewer it is empty.
 */
function remember(fingerprint: string, summary: InboxSenderSummaryView): void {
  finished.set(fingerprint, summary);
  for (const old of [...finished.keys()].slice(0, -INBOX_SUMMARY.remembered)) finished.delete(old);
}
