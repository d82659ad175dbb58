/*
 * Holds the wording for tools that come from connections, looked up by the bare name, so that
 * mcp_7_gmail_send is found as gmail_send once bareToolName has cut it. A name without an entry
 * gives undefined, which the Partial type makes callers deal with. Where the wording breaks off,
 * as in "Sending a mail to", the entry also names a field in about and a phrase in unnamed to
 * complete it.
 */
import type { ToolWords } from './toolFacts.ts';

/**
 * Three listing tools share this one object, so a change here rewords them all. It has no about:
 * the text speaks of the folder as a whole.
 */
const lookIntoFolder: ToolWords = {
  label: 'List folder',
  running: 'Looking into your folder',
  done: 'Looked into your folder',
};
/**
 * Spread into the four tools whose wording needs a file from path, as in "Reading" and then "a
 * file". move_file can't use it, because its about is source.
 */
const file = { about: 'path', unnamed: 'a file' };

/**
 * What an agent does with the owner's Google account and in the folder that he has opened, by the tool's own name. All
 * other tools of connections go by their names.
 */
export const connectionToolWords: Readonly<Partial<Record<string, ToolWords>>> = {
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
    label: 'Send email',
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

  list_directory: lookIntoFolder,
  list_directory_with_sizes: lookIntoFolder,
  directory_tree: lookIntoFolder,
  search_files: {
    label: 'Search files',
    running: 'Looking through your files',
    done: 'Looked through your files',
  },
  read_text_file: { ...file, label: 'Read file', running: 'Reading', done: 'Read' },
  read_media_file: { ...file, label: 'Read file', running: 'Reading', done: 'Read' },
  write_file: { ...file, label: 'Write file', running: 'Writing', done: 'Wrote' },
  edit_file: { ...file, label: 'Change file', running: 'Changing', done: 'Changed' },
  move_file: {
    label: 'Move file',
    running: 'Moving',
    done: 'Moved',
    about: 'source',
    unnamed: 'a file',
  },
};
