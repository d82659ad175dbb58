import type { ToolWords } from './toolFacts.ts';

/** What an agent does with the owner's Google account, by the tool's own name. Its other tools go by their names. */
export const googleToolWords: Readonly<Partial<Record<string, ToolWords>>> = {
  gmail_search: { label: 'Gmail search', running: 'Searching your mail', done: 'Searched your mail' },
  gmail_read: { label: 'Gmail read', running: 'Reading a mail', done: 'Read a mail' },
  gmail_read_thread: {
    label: 'Gmail read thread',
    running: 'Reading a conversation',
    done: 'Read a conversation',
  },
  gmail_read_attachment: {
    label: 'Gmail read attachment',
    running: 'Reading an attachment',
    done: 'Read an attachment',
  },
  gmail_send: {
    label: 'Gmail send',
    running: 'Sending a mail to',
    done: 'Sent a mail to',
    about: 'to',
    unnamed: 'its recipients',
  },
  calendar_list_events: {
    label: 'Calendar list events',
    running: 'Looking into your calendar',
    done: 'Looked into your calendar',
  },
  drive_search: { label: 'Drive search', running: 'Searching your Drive', done: 'Searched your Drive' },
  drive_read_file: {
    label: 'Drive read file',
    running: 'Reading a file in your Drive',
    done: 'Read a file in your Drive',
  },
};
