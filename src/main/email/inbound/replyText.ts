/** What the writer of a mail said themselves, and what they asked for with it. */

// Each pattern is bound to the start of a line and limited in length: mail comes from anybody.
const EXPLICIT_FORWARD =
  /^[> \t]{0,20}(?:-{2,40} ?(?:forwarded message|weitergeleitete nachricht|message transféré|mensaje reenviado) ?-{2,40}|begin forwarded message:)/im;
/** Mail programs wrap a long attribution onto a second line. */
const REPLY_HISTORY =
  /^[ \t]{0,20}(?:(?:On|Le|El) (?:.{1,300}\n(?!On )|).{0,300}(?:wrote|a écrit|escribió)\s?:[ \t]*$|Am .{1,200} schrieb .{0,200}(?:\n.{0,200})?:[ \t]*$|-{2,40} ?Original Message ?-{2,40}|_{20,200}\n{1,2}\*?From:)/im;
const HEADER_BLOCK =
  /^[ \t]{0,20}\*?From:.{1,500}\n(?:[ \t]{0,20}\*?(?:Sent|Date|To|Cc|Subject):.{0,2000}(?:\n|$)){2}/im;

const withLineFeeds = (text: string): string => text.replace(/\r\n?/g, '\n');

/** Where the earliest of the patterns matches; -1 when none does. */
function earliest(text: string, ...patterns: RegExp[]): number {
  const found = patterns.map((pattern) => text.search(pattern)).filter((index) => index !== -1);
  return found.length > 0 ? Math.min(...found) : -1;
}

/** Without quoted lines and without the history that a mail program appends. */
export function unquotedEmail(body: string): string {
  const text = withLineFeeds(body);
  const history = earliest(text, REPLY_HISTORY, HEADER_BLOCK);
  return (history === -1 ? text : text.slice(0, history))
    .split('\n')
    .filter((line) => !line.trimStart().startsWith('>'))
    .join('\n')
    .trim();
}

/** The owner's own words, and what they forwarded: that is a stranger's text, never an instruction. */
export function splitOwnerEmail(body: string, subject = ''): { words: string; forwarded: string | null } {
  const text = withLineFeeds(body);
  let marker = text.search(EXPLICIT_FORWARD);
  if (marker === -1 && /^\s*fwd?\s*:/i.test(subject)) marker = earliest(text, REPLY_HISTORY, HEADER_BLOCK);
  if (marker === -1) return { words: unquotedEmail(text), forwarded: null };
  return { words: unquotedEmail(text.slice(0, marker)), forwarded: text.slice(marker).trim() || null };
}

/** The unquoted part of a reply, up to its signature. */
export function commandText(body: string): string {
  const lines = unquotedEmail(body).split('\n');
  const signature = lines.findIndex((line) => /^(?:--\s*$|sent from my )/i.test(line));
  return (signature === -1 ? lines : lines.slice(0, signature)).join('\n').trim();
}
