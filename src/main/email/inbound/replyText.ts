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

const isQuoted = (line: string): boolean => line.trimStart().startsWith('>');

const LABEL = /^[ \t*]{0,20}\p{L}[\p{L} ]{0,20}\*?:\*?[ \t]*\S/u;
const MIN_LABELS = 3;
const MAX_LABELS = 5;
const WHEN = /\b(?:\d{1,2}:\d\d|20\d\d)\b/;
const MAX_ATTRIBUTION = 400;

/** "On Tuesday at 08:00, Jo <jo@example.com> wrote:", in any language. Above a marked quote the name is enough. */
const isAttribution = (line: string, below = ''): boolean =>
  line.length <= MAX_ATTRIBUTION &&
  line.trimEnd().endsWith(':') &&
  (line.includes('@') || isQuoted(below)) &&
  WHEN.test(line);

/** Where a mail program names the mail that is answered, in words that no pattern knows; -1 if it does not. */
function namedMail(text: string): number {
  let at = 0;
  const lines = text.split('\n').map((line) => {
    const start = at;
    at += line.length + 1;
    return { line, start };
  });
  const written = lines.filter(({ line }) => line.trim());
  return (
    written.find(({ line }, index) => {
      if (isQuoted(line)) return false;
      if (isAttribution(line, written[index + 1]?.line)) return true;
      if (!LABEL.test(line)) return false;
      const next = written.slice(index, index + MAX_LABELS).map((it) => it.line);
      const end = next.findIndex((it) => !LABEL.test(it));
      const head = end === -1 ? next : next.slice(0, end);
      // Somebody's name, address and telephone number are no head of a mail: that has a time.
      return (
        head.length >= MIN_LABELS && head.some((it) => it.includes('@')) && head.some((it) => WHEN.test(it))
      );
    })?.start ?? -1
  );
}

function historyStart(text: string): number {
  const starts = [earliest(text, REPLY_HISTORY, HEADER_BLOCK), namedMail(text)].filter((at) => at !== -1);
  return starts.length > 0 ? Math.min(...starts) : -1;
}

const WRAPPED = 60;
const ATTRIBUTION_LINES = 2;

/** Where the quote is marked, the unmarked lines among and below it are the writer's. */
function answersInQuote(history: string): string[] {
  const lines = history.split('\n');
  const first = lines.findIndex(isQuoted);
  const named = lines.slice(0, first).filter((line) => line.trim());
  if (first === -1 || named.length > ATTRIBUTION_LINES) return [];
  return lines.slice(first).filter((line, index, quote) => {
    // The end of a long quoted line that a mail program has wrapped.
    const before = quote[index - 1] ?? '';
    return !isQuoted(line) && !(isQuoted(before) && before.length >= WRAPPED);
  });
}

/** Leaves out quoted lines and the history that a mail program appends. */
export function unquotedEmail(body: string): string {
  const text = withLineFeeds(body);
  const history = historyStart(text);
  const above = (history === -1 ? text : text.slice(0, history))
    .split('\n')
    .filter((line) => !isQuoted(line));
  return [...above, ...(history === -1 ? [] : answersInQuote(text.slice(history)))].join('\n').trim();
}

/** The owner's own words, and what they forwarded: that is a stranger's text, never an instruction. */
export function splitOwnerEmail(body: string, subject = ''): { words: string; forwarded: string | null } {
  const text = withLineFeeds(body);
  let marker = text.search(EXPLICIT_FORWARD);
  if (marker === -1 && /^\s*fwd?\s*:/i.test(subject)) marker = historyStart(text);
  if (marker === -1) return { words: unquotedEmail(text), forwarded: null };
  return { words: unquotedEmail(text.slice(0, marker)), forwarded: text.slice(marker).trim() || null };
}
