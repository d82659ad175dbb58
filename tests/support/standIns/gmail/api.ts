/** The calls of Gmail's API, answered from a mailbox. Like Gmail, it leaves empty lists out. */
import { randomUUID } from 'node:crypto';
import { GmailRefusal, notFound, type Mail, type Mailbox } from './mailbox.ts';
import { allParts, parseMime, type Part } from './mime.ts';
import { searchMail } from './search.ts';

/**
 * One request, as the functions in `ANSWERS` receive it. `ids` are the groups captured by the
 * route's pattern, in order, and `body` is still raw text.
 */
interface Call {
  mailbox: Mailbox;
  /** What the path names. */
  ids: string[];
  query: URLSearchParams;
  body: string;
}

const SYSTEM_LABELS = ['INBOX', 'SENT', 'DRAFT', 'UNREAD', 'STARRED', 'IMPORTANT', 'TRASH', 'SPAM'];
const HISTORY_FIELDS = {
  messageAdded: 'messagesAdded',
  messageDeleted: 'messagesDeleted',
  labelAdded: 'labelsAdded',
  labelRemoved: 'labelsRemoved',
};

/**
 * Matched against the method and the rest of the path, such as “GET messages/a1”. The anchors keep
 * `list` from taking that one too. Of an attachment's id only the leading number is captured.
 */
export const ROUTES = {
  profile: /^GET profile$/,
  list: /^GET messages$/,
  message: /^GET messages\/(\w+)$/,
  attachment: /^GET messages\/(\w+)\/attachments\/(\d+)_[\w-]+$/,
  send: /^POST messages\/send$/,
  modify: /^POST messages\/batchModify$/,
  threads: /^GET threads$/,
  thread: /^GET threads\/(\w+)$/,
  history: /^GET history$/,
  labels: /^GET labels$/,
  sendAs: /^GET settings\/sendAs$/,
};
export type Route = keyof typeof ROUTES;

/**
 * To refuse, an answer throws a `GmailRefusal`. A field set to undefined disappears when the
 * answer is turned into JSON, and that is how empty lists are left out.
 */
export const ANSWERS: Record<Route, (call: Call) => object> = {
  profile: ({ mailbox }) => ({ emailAddress: mailbox.account, historyId: String(mailbox.historyId) }),

  list(call) {
    const { items, ...more } = newestFirst(call, found(call));
    return { messages: items?.map(({ id, threadId }) => ({ id, threadId })), ...more };
  },

  threads(call) {
    // The first mail of each group stands for its thread, so this relies on the search listing the
    // newest first.
    const latest = [...Map.groupBy(found(call), ({ threadId }) => threadId).values()].map(([mail]) => mail!);
    const { items, ...more } = newestFirst(call, latest);
    return { threads: items?.map(({ threadId }) => ({ id: threadId })), ...more };
  },

  message: (call) => describe(mailOf(call), call.query),

  attachment(call) {
    // The number counts parts in the order of `allParts`, the same order in which `describe`
    // handed it out: “2_…” is the third part.
    const part = allParts(mailOf(call).payload)[Number(call.ids[1])];
    if (!part) throw new GmailRefusal(400, 'Invalid attachment token');
    return { size: part.bytes.length, data: part.bytes.toString('base64url') };
  },

  thread({ mailbox, ids: [id = ''], query }) {
    const mails = mailbox.thread(id);
    if (mails.length === 0) throw notFound();
    // A thread is as new as its most recently changed mail.
    const historyId = String(Math.max(...mails.map((mail) => mail.historyId)));
    // Gmail promises no order.
    return { id, historyId, messages: mails.toReversed().map((mail) => describe(mail, query)) };
  },

  send({ mailbox, body }) {
    const { raw, threadId } = JSON.parse(body) as { raw: string; threadId?: string };
    const text = Buffer.from(raw, 'base64url').toString();
    // Gmail itself lets these through, and the letters arrive garbled or the lines broken.
    const isGarbled = /[^\r\n\t -~]/.test(text) || text.split('\r\n').some((line) => line.length > 998);
    // The header may stand on any line and in any case, but without it the message is refused,
    // even if it is plain ASCII.
    if (isGarbled || !/^MIME-Version: 1\.0$/im.test(text)) {
      throw new GmailRefusal(400, 'Mail servers would garble this message');
    }
    const mail = mailbox.send(parseMime(text), threadId);
    return { id: mail.id, threadId: mail.threadId, labelIds: mail.labels };
  },

  modify({ mailbox, body }) {
    const {
      ids = [],
      addLabelIds,
      removeLabelIds,
    } = JSON.parse(body) as Record<string, string[] | undefined>;
    for (const id of ids) mailbox.relabel(id, { add: addLabelIds, remove: removeLabelIds });
    return {};
  },

  history(call) {
    const { mailbox, query } = call;
    const start = Number(query.get('startHistoryId'));
    // Changes from before the oldest kept record cannot be listed in full, so the client is told
    // “not found” and has to read the mailbox afresh.
    if (start < mailbox.oldestHistoryId) throw notFound();
    // The token is the id of the last record on the page before and takes the place of the start.
    // If a page ended at 14, the next begins with the first id above 14.
    const from = Number(query.get('pageToken') ?? start);
    if (Number.isNaN(from)) throw new GmailRefusal(400, 'Invalid pageToken');
    // Without any `historyTypes`, records of every type are listed.
    const types = query.getAll('historyTypes');
    const rest = mailbox.history.filter(
      ({ id, type }) => id > from && (types.length === 0 || types.includes(type)),
    );
    const { items, nextPageToken } = firstPage(call, rest, ({ id }) => String(id));
    return {
      history: items?.map(({ id, type, message, labelIds }) => ({
        id: String(id),
        [HISTORY_FIELDS[type]]: [{ message, labelIds }],
      })),
      nextPageToken,
      // The mailbox's newest on every page, not where the page ends.
      historyId: String(mailbox.historyId),
    };
  },

  labels: () => ({ labels: SYSTEM_LABELS.map((id) => ({ id, name: id, type: 'system' })) }),

  sendAs: ({ mailbox }) => ({
    sendAs: [{ sendAsEmail: mailbox.account, isPrimary: true }, ...mailbox.sendAs],
  }),
};

function mailOf({ mailbox, ids: [id = ''] }: Call): Mail {
  const mail = mailbox.messages.get(id);
  if (!mail) throw notFound();
  return mail;
}

const found = ({ mailbox, query }: Call): Mail[] =>
  searchMail(mailbox, query.get('q') ?? '', query.get('includeSpamTrash') === 'true');

function firstPage<Item>({ mailbox, query }: Call, rest: Item[], tokenOf: (last: Item) => string) {
  // The mailbox's own page size caps what the client asks for, so a few mails are enough to make
  // several pages.
  const items = rest.slice(0, Math.min(Number(query.get('maxResults') ?? 100), mailbox.pageSize));
  // There is a token only if something is left over, so its absence marks the last page.
  return {
    items: items.length > 0 ? items : undefined,
    nextPageToken: items.length < rest.length ? tokenOf(items.at(-1)!) : undefined,
  };
}

/** A token names the place where its page ended, so mail that arrives meanwhile shifts nothing. */
function newestFirst(call: Call, mails: Mail[]) {
  const token = call.query.get('pageToken');
  if (token && !/^\d+_\d+$/.test(token)) throw new GmailRefusal(400, 'Invalid pageToken');
  // Without a token both bounds are Infinity and every mail passes.
  const [at = Infinity, addedId = Infinity] = token?.split('_').map(Number) ?? [];
  // Mails of the same moment are told apart by `addedId`: after “1700_5” come those before 1700,
  // and those at 1700 with an `addedId` below 5. Nothing is sorted here, so `mails` must already
  // be in descending order of both, or pages would skip some.
  const rest = mails.filter((mail) => mail.at < at || (mail.at === at && mail.addedId < addedId));
  const page = firstPage(call, rest, (last) => `${last.at}_${last.addedId}`);
  // Gmail's estimate is far off as soon as there is a second page.
  return { ...page, resultSizeEstimate: page.nextPageToken ? 201 : rest.length };
}

function describe(mail: Mail, query: URLSearchParams): object {
  const parts = allParts(mail.payload);
  const full = (part: Part): object => {
    const { mimeType, filename, headers, bytes } = part;
    // Named files and images are given by id, to be fetched through the `attachment` route; other
    // content is sent along. `indexOf` compares by identity, so `allParts` must return the very
    // objects that are nested in the payload.
    const content =
      filename || mimeType.startsWith('image/')
        ? // Another id at each read.
          { attachmentId: `${parts.indexOf(part)}_${randomUUID()}` }
        : { data: bytes.toString('base64url') || undefined };
    const children = part.parts.length > 0 ? part.parts.map(full) : undefined;
    return { mimeType, filename, headers, body: { size: bytes.length, ...content }, parts: children };
  };
  // Header names are compared without regard to case, and asking for none means all. The choice
  // affects only the `metadata` format; the full one keeps every header.
  const wanted = query.getAll('metadataHeaders').map((name) => name.toLowerCase());
  const headers = mail.payload.headers.filter(
    ({ name }) => wanted.length === 0 || wanted.includes(name.toLowerCase()),
  );
  // The snippet is cut before it is escaped, so no entity is split: `&` becomes `&#38;`, and the
  // result may be longer than 200 characters.
  return {
    id: mail.id,
    threadId: mail.threadId,
    historyId: String(mail.historyId),
    internalDate: String(mail.at),
    labelIds: mail.labels.length > 0 ? mail.labels : undefined,
    snippet: mail.text.slice(0, 200).replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`),
    payload:
      query.get('format') === 'metadata' ? { mimeType: mail.payload.mimeType, headers } : full(mail.payload),
  };
}
