/** The one way from a reply by mail to what it asks for, signed or not. */
import { parseReplyCommand, type ReplyCommand } from './replyCommand.ts';
import { unquotedEmail } from './replyText.ts';
import { isSignOff, namesWriter } from './signOff.ts';

/** The lines that begin with a command and go on with something that may be a signature or not. */
export interface MoreThanCommand {
  kind: 'more';
  /** The command, as it was written. */
  begins: string;
  /** What follows it. */
  rest: string;
}

interface Writer {
  address: string;
  /** What they were asked about before, and have written again. */
  signatures?: readonly string[];
}

const MAX_SIGNATURE_LINES = 60;
/** Whatever is longer says something. */
const MAX_COMMAND = 300;

const plain = (lines: readonly string[]): string => lines.join(' ').replace(/\s+/g, ' ').trim();

/** What the writer says themselves: without the quote, and without the signature where that is surely one. */
export function replyWords(body: string, { address, signatures = [] }: Writer): string {
  const lines = unquotedEmail(body).split('\n');
  const marker = lines.findIndex((line) => /^--\s*$/.test(line));
  const said = marker === -1 ? lines : lines.slice(0, marker);
  // A mail may have any number of lines.
  for (let end = Math.max(1, said.length - MAX_SIGNATURE_LINES); end < said.length; end++) {
    const rest = said.slice(end);
    if (isSignOff(rest, address) || signatures.includes(plain(rest)))
      return said.slice(0, end).join('\n').trim();
  }
  return said.join('\n').trim();
}

/** "Post it, thanks. Dana": the name stands in the line itself. */
function withoutName(text: string, writer: string): string {
  const [name = ''] = /[,.!–—-]\s*\p{Lu}[\p{L}'’-]*$/u.exec(text) ?? [];
  return name && namesWriter(name.replace(/^\P{L}+/u, ''), writer) ? text.slice(0, -name.length) : text;
}

const isCommand = ({ kind }: ReplyCommand): boolean => kind !== 'other' && kind !== 'unclear_approval';

/** A reply that begins with a command and says more is neither carried out nor taken for a correction. */
export function readReply(body: string, writer: Writer): ReplyCommand | MoreThanCommand {
  const text = replyWords(body, writer);
  if (text.length <= MAX_COMMAND) {
    const command = parseReplyCommand(withoutName(text, writer.address));
    if (command.kind !== 'other') return command;
  }
  const lines = text.slice(0, MAX_COMMAND).split('\n');
  const end = lines.findIndex((_, index) => isCommand(parseReplyCommand(plain(lines.slice(0, index + 1)))));
  if (end === -1) return { kind: 'other', text };
  const said = text.split('\n');
  return { kind: 'more', begins: plain(said.slice(0, end + 1)), rest: plain(said.slice(end + 1)) };
}
