/** What Gmail keeps of one account, and what people and time do to it. */
import { randomUUID } from 'node:crypto';
import { allParts, composeParts, header, textOf, type Header, type MailContent, type Part } from './mime.ts';

export const OWNER = 'owner@example.com';

export class GmailRefusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}
export const notFound = () => new GmailRefusal(404, 'Requested entity was not found.');

export interface Mail {
  id: string;
  threadId: string;
  /** The history ids of its arrival and of its last change. */
  addedId: number;
  historyId: number;
  at: number;
  labels: string[];
  payload: Part;
  /** Read from the payload, for a test to look at. */
  from: string;
  to: string;
  subject: string;
  messageId: string;
  text: string;
  html: string;
  files: Part[];
  header(name: string): string;
}

export interface NewMail extends MailContent {
  from?: string;
  to?: string;
  subject?: string;
  /** Sets the subject, the references and the recipient as a mail program does. */
  inReplyTo?: Mail;
  /** Further headers; one of the same name takes the place of the usual one. */
  headers?: Record<string, string>;
  labels?: string[];
  at?: number | Date;
  id?: string;
}

interface HistoryRecord {
  id: number;
  type: 'messageAdded' | 'messageDeleted' | 'labelAdded' | 'labelRemoved';
  message: { id: string; threadId: string; labelIds: string[] };
  labelIds?: string[];
}

const addressesIn = (value: string): string[] => value.toLowerCase().match(/[^\s<>",;]+@[^\s<>",;]+/g) ?? [];
const topicOf = (subject: string): string => subject.replace(/^(?:\s*(?:re|fwd?):)+/i, '').trim();
const toHeaders = (values: Record<string, string>): Header[] =>
  Object.entries(values).map(([name, value]) => ({ name, value }));

export class Mailbox {
  account = OWNER;
  sendAs: { sendAsEmail: string; verificationStatus?: 'accepted' | 'pending' }[] = [];
  /** The tabs that the inbox shows besides Primary. */
  tabs = ['updates', 'promotions', 'social', 'forums'];
  /** Gmail may give fewer than were asked for. */
  pageSize = 500;
  rewritesMessageIds = true;
  now = (): number => Date.now();

  readonly messages = new Map<string, Mail>();
  /** Everything that left through the API, even if it was deleted since. */
  readonly sent: Mail[] = [];
  history: HistoryRecord[] = [];
  historyId = 1000;
  oldestHistoryId = 1000;
  /** A search finds nothing that was added later. */
  searchableUpTo = Infinity;

  /** Mail from outside. `dmarc` is what Gmail found out about its sender. */
  receive({ dmarc = 'pass', ...mail }: NewMail & { from: string; dmarc?: 'pass' | 'fail' | 'none' }): Mail {
    const domain = addressesIn(mail.from).at(-1)?.split('@')[1];
    const signer = /\bd=([\w.-]+)/.exec(mail.headers?.['DKIM-Signature'] ?? '')?.[1];
    const results = [
      'mx.google.com',
      ...(signer ? [`dkim=pass header.i=@${signer} header.s=k1 header.b="Ab/+cd=="`] : []),
      `spf=pass (google.com: domain of bounce@${domain} designates 192.0.2.1 as permitted sender) smtp.mailfrom=bounce@${domain}`,
      ...(dmarc === 'none' ? [] : [`dmarc=${dmarc} (p=NONE sp=NONE dis=NONE) header.from=${domain}`]),
    ];
    const payload = this.#compose(mail);
    const recipients = addressesIn(`${header(payload, 'To')},${header(payload, 'Cc')}`);
    payload.headers.unshift(
      { name: 'Delivered-To', value: recipients.find((address) => this.isOwn(address)) ?? this.account },
      { name: 'Authentication-Results', value: results.join(';       ') },
    );
    return this.#add(payload, mail.labels ?? ['INBOX', 'UNREAD', 'CATEGORY_PERSONAL'], mail);
  }

  /** Mail that the owner writes in Gmail itself. */
  ownerWrites(mail: NewMail): Mail {
    const payload = this.#compose(mail);
    return this.#add(payload, mail.labels ?? this.#labelsOfSent(payload), mail);
  }

  /** A message that comes through the API. */
  send(payload: Part, threadId: string | undefined): Mail {
    if (addressesIn(header(payload, 'To')).length === 0) {
      throw new GmailRefusal(400, 'Recipient address required');
    }
    if (threadId && this.thread(threadId).length === 0) throw notFound();
    const set = (name: string, value: string) => {
      const others = payload.headers.filter((other) => other.name.toLowerCase() !== name.toLowerCase());
      payload.headers = [...others, { name, value }];
    };
    const allowed = this.sendAs.filter(({ verificationStatus }) => verificationStatus !== 'pending');
    const from = addressesIn(header(payload, 'From')).at(-1);
    if (
      ![this.account, ...allowed.map((entry) => entry.sendAsEmail)].some((own) => own.toLowerCase() === from)
    ) {
      set('From', this.account);
    }
    if (this.rewritesMessageIds || !header(payload, 'Message-ID')) {
      set('Message-Id', `<CA${randomUUID()}@mail.gmail.com>`);
    }
    set('Date', new Date(this.now()).toUTCString());
    const mail = this.#add(payload, this.#labelsOfSent(payload), { threadId });
    this.sent.push(mail);
    return mail;
  }

  relabel(id: string, { add = [], remove = [] }: { add?: string[]; remove?: string[] }): void {
    const mail = this.messages.get(id);
    if (!mail) return;
    const added = add.filter((label) => !mail.labels.includes(label));
    const removed = remove.filter((label) => mail.labels.includes(label));
    mail.labels = [...mail.labels.filter((label) => !removed.includes(label)), ...added];
    if (added.length > 0) this.#record('labelAdded', mail, added);
    if (removed.length > 0) this.#record('labelRemoved', mail, removed);
  }

  /** For good. The bin is the label TRASH. */
  delete(id: string): void {
    const mail = this.messages.get(id);
    if (mail) this.#record('messageDeleted', mail);
    this.messages.delete(id);
  }

  /** As after a week or so: every cursor that was given out so far is too old. */
  expireHistory(): void {
    this.history = [];
    this.oldestHistoryId = ++this.historyId;
  }

  /** Gmail's search lags behind: it finds no new mail until the returned function is called. */
  delaySearch(): () => void {
    this.searchableUpTo = this.historyId;
    return () => void (this.searchableUpTo = Infinity);
  }

  thread(threadId: string): Mail[] {
    return [...this.messages.values()].filter((mail) => mail.threadId === threadId);
  }

  /** The account, with or without a tag. */
  isOwn(address: string): boolean {
    return address.replace(/\+[^@]*/, '').toLowerCase() === this.account.toLowerCase();
  }

  #labelsOfSent(payload: Part): string[] {
    const recipients = ['To', 'Cc', 'Bcc'].flatMap((name) => addressesIn(header(payload, name)));
    return recipients.some((address) => this.isOwn(address)) ? ['SENT', 'INBOX', 'UNREAD'] : ['SENT'];
  }

  #compose({ from = this.account, to, subject, inReplyTo: parent, headers, at, ...content }: NewMail): Part {
    const payload = composeParts(content);
    payload.headers.unshift(
      ...toHeaders({
        From: from,
        To: to ?? (parent ? parent.header('Reply-To') || parent.from : this.account),
        Subject: subject ?? (parent ? `Re: ${topicOf(parent.subject)}` : 'Hello'),
        Date: new Date(at ?? this.now()).toUTCString(),
        'Message-ID': `<${randomUUID()}@mail.example>`,
        ...(parent && {
          'In-Reply-To': parent.messageId,
          References: `${parent.header('References')} ${parent.messageId}`.trim(),
        }),
        ...headers,
      }),
    );
    return payload;
  }

  #add(payload: Part, labels: string[], given: Pick<NewMail, 'id' | 'at'> & { threadId?: string }): Mail {
    const id = given.id ?? (0x19b0_0000_0000_0000n + BigInt(this.historyId)).toString(16);
    const subject = header(payload, 'Subject');
    const references = `${header(payload, 'In-Reply-To')} ${header(payload, 'References')}`.split(/\s+/);
    // Another subject begins another conversation, whatever the sender asked for.
    const parent = this.messages
      .values()
      .filter((other) => other.threadId === given.threadId || references.includes(other.messageId))
      .find((other) => topicOf(other.subject) === topicOf(subject));
    const mail: Mail = {
      id,
      threadId: parent?.threadId ?? id,
      addedId: 0,
      historyId: 0,
      at: Number(given.at ?? this.now()),
      labels,
      payload,
      from: header(payload, 'From'),
      to: header(payload, 'To'),
      subject,
      messageId: header(payload, 'Message-ID'),
      text: textOf(payload, 'text/plain'),
      html: textOf(payload, 'text/html'),
      files: allParts(payload).filter(({ filename }) => filename),
      header: (name) => header(payload, name),
    };
    this.messages.set(id, mail);
    this.#record('messageAdded', mail);
    mail.addedId = mail.historyId;
    return mail;
  }

  #record(type: HistoryRecord['type'], mail: Mail, labelIds?: string[]): void {
    // History ids rise, but not one by one.
    mail.historyId = this.historyId += 3;
    const message = { id: mail.id, threadId: mail.threadId, labelIds: mail.labels };
    this.history.push({ id: this.historyId, type, message, labelIds });
  }
}
