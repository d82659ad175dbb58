/*
 * Holds the wording for calls to known servers: titles, consequences, buttons, labels, and which
 * arguments are left out or told in another way. `serverActs` is keyed by integration and then by
 * tool. An entry is an act or a function that makes one from the call, and `presentKnownAct`
 * resolves both, along with titles and consequences that are functions themselves.
 */
import { textOf } from '../isRecord.ts';
import { readableTime } from './readableTime.ts';
import { listOf, tell, type CallToTell, type KnownAct, type KnownActs } from './knownAct.ts';

/**
 * Needs the recipient as well, because the title of an answer names it. Without `to` the card
 * falls back to "Send this email?".
 */
const isAnswer = ({ quote }: CallToTell): boolean => Boolean(quote('inReplyTo') && quote('to'));

/**
 * Used as it stands by two tools and spread into a third, so a change here reaches all three.
 */
const sendEmail: KnownAct = {
  title: (call) => (isAnswer(call) ? `Send this answer to ${call.quote('to')}?` : 'Send this email?'),
  does: (call) =>
    `It leaves right away, exactly as it stands here${isAnswer(call) ? ', in the conversation that it answers' : ''}, and cannot be called back.`,
  confirm: 'Send email',
  labels: { to: 'To', subject: 'Subject', attach: 'Files' },
  words: 'body',
  without: ['inReplyTo'],
  // `without` keeps the bare id out of the general facts, and this tells the message by its name
  // instead.
  tells: ({ name }) => tell('Answers', name('inReplyTo')),
};

/**
 * A text that `readableTime` cannot read, such as "tomorrow", stays as written. A missing one
 * reads "Not set".
 */
const timeOf = (text = 'Not set'): string => readableTime(text) ?? text;

const HERE = { place: 'On this computer' } as const;

/**
 * Cuts off the last part with the separator before it, so "docs/a.txt" gives "docs".
 */
const folderOf = (path: string): string => path.replace(/[\\/]?[^\\/]*$/, '') || path;
/**
 * Skips empty parts at the end, so "docs/reports/" gives "reports".
 */
const fileOf = (path = 'a file'): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

/** The acts of the servers that Tavrin knows, by integration. Those of the browser depend on the page. */
export const serverActs: Readonly<Record<string, KnownActs>> = {
  'google-workspace': {
    gmail_send: sendEmail,
    gmail_send_attachment: {
      ...sendEmail,
      labels: { from: 'From account', ...sendEmail.labels, replyTo: 'Answers go to' },
      // The same words once more, and by what the outbox knows its message again.
      without: [
        'htmlBody',
        'messageId',
        'replyToMessageId',
        'threadId',
        'channelId',
        'outboxId',
        'attachments',
      ],
      // Takes the place of the `tells` in `sendEmail`, since a spread replaces members and does
      // not merge them. The same goes for `without` above. Two attachments stand on two lines, and
      // one without a file name as "Unnamed".
      tells: ({ args }) =>
        tell(
          'Files',
          listOf(args.attachments)
            .map(({ filename }) => textOf(filename) ?? 'Unnamed')
            .join('\n'),
        ),
    },
    gmail_unsubscribe: {
      title: 'Leave this mailing list?',
      does: 'Asks the sender to write to you no more: with one click, or by a short email from your address, whichever the sender takes. It cannot be called back.',
      confirm: 'Unsubscribe',
      labels: { messageId: 'Email' },
      without: ['preview'],
    },
  },
  'microsoft-365': {
    outlook_send_message: sendEmail,
    // A function, because a single guest changes both the consequence and the button: invitations
    // then go out by email.
    calendar_create_event: ({ args }) => {
      const guests = Array.isArray(args.attendees) ? args.attendees.length : 0;
      return {
        title: ({ quote }) => `Add “${quote('title') ?? 'this event'}” to your calendar?`,
        does:
          guests > 0
            ? `Each guest gets an invitation by email right away, from your address.`
            : 'Only you see it. You can change or delete it in your calendar.',
        confirm: guests > 0 ? 'Add and invite' : 'Add event',
        labels: { title: 'Event', location: 'Where', attendees: 'Guests' },
        words: 'description',
        without: ['start', 'end'],
        // Both times are left out of the general facts by `without` and come back here in readable
        // words, with the path still pointing at the argument.
        tells: ({ quote }) => [
          { label: 'Starts', path: ['start'], text: timeOf(quote('start')) },
          { label: 'Ends', path: ['end'], text: timeOf(quote('end')) },
        ],
      };
    },
  },
  quickbooks: {
    create_attachable: {
      title: 'Add this note in QuickBooks?',
      does: 'Keeps the note with a record that is in your books already. No amount changes.',
      confirm: 'Add note',
      at: ['params', 'attachable'],
      words: 'Note',
      without: ['AttachableRef'],
      // `quote` reads from the top of the arguments whatever `at` says, so the path names `params`
      // and `attachable` again. Only the first reference is told.
      tells: ({ quote }) =>
        tell('Kept with', quote('params', 'attachable', 'AttachableRef', 0, 'EntityRef', 'type')),
    },
  },
  filesystem: {
    write_file: {
      ...HERE,
      title: ({ quote }) => `Write the file “${fileOf(quote('path'))}”?`,
      does: 'Saves it on this computer as it stands here. A file of this name that is there already is replaced for good.',
      confirm: 'Write file',
      labels: { path: 'File' },
      words: 'content',
      isCode: true,
    },
    edit_file: {
      ...HERE,
      title: ({ quote }) => `Change the file “${fileOf(quote('path'))}”?`,
      does: 'Replaces these passages on this computer. No earlier version is kept.',
      confirm: 'Change file',
      labels: { path: 'File' },
      without: ['edits', 'dryRun'],
      // Each edit becomes a fact of its own, with the old passage in `before` and the new one by
      // path. An empty `newText` takes the passage away, so its label is "Remove text".
      tells: ({ args }) =>
        listOf(args.edits).map(({ oldText, newText }, place) => ({
          label: newText ? 'Replace text' : 'Remove text',
          path: ['edits', place, 'newText'],
          before: String(oldText),
        })),
    },
    create_directory: {
      ...HERE,
      title: ({ quote }) => `Create the folder “${fileOf(quote('path'))}”?`,
      does: 'Adds an empty folder on this computer. Nothing else changes.',
      confirm: 'Create folder',
      labels: { path: 'Folder' },
    },
    move_file: ({ quote }) => {
      const [from = '', to = ''] = [quote('source'), quote('destination')];
      // From "docs/a.txt" to "docs/b.txt" the folder "docs" stays the same, which reads as
      // renaming. To "old/a.txt" it differs, which reads as moving.
      const isRenamed = folderOf(from) === folderOf(to);
      return {
        title: isRenamed
          ? `Rename “${fileOf(from)}” to “${fileOf(to)}”?`
          : `Move “${fileOf(from)}” to another folder?`,
        does: 'Changes only where it is found on this computer. What it holds stays as it is.',
        confirm: isRenamed ? 'Rename' : 'Move',
        labels: { source: 'From', destination: 'To' },
        ...HERE,
      };
    },
  },
};
