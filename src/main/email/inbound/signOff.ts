/** What stands under a mail without being a part of what it says. In doubt it is no signature. */

const CLOSING =
  /^(?:(?:with |my )?(?:kind|best|warm|many|very best|warmest|kindest)? ?(?:regards|wishes|thanks)|best|all the best|thank you(?: very much)?|thx|cheers|sincerely(?: yours)?|yours(?: (?:sincerely|truly|faithfully))?|take care|(?:mit )?(?:viele[nr]?|liebe[nr]?|beste[nr]?|freundliche[nr]?|schöne[nr]?) gr(?:ü|ue)(?:ß|ss)en?|mfg|lg|vg|danke|cordialement|bien à vous|merci|(?:un )?(?:cordial )?saludos?(?: cordiales)?|gracias|atentamente|(?:met )?vriendelijke groet(?:en)?|groet(?:en|jes)?|cordiali saluti|grazie|(?:med )?vänliga? hälsning(?:ar)?|mvh|(?:med )?venlig hilsen|atenciosamente|obrigad[oa]|с уважением|спасибо)(?=$|[\s,.!])/iu;
/** "Sent from my iPhone", "Get Outlook for iOS": a mail program speaks of itself. */
const MAIL_PROGRAM =
  /^(?:sent (?:from|with|via|by)|get|download|von meinem|gesendet|diese nachricht wurde|envoyé|obtenez|télécharge[rz]|enviado|obtener|inviato|verzonden|skickat|sendt|отправлено|yahoo mail:)(?=\s).{0,60}?(?:iphone|ipad|ios|android|outlook|mail|samsung|galaxy|phone|mobile|mobil|handy|tablet|blackberry|spark|superhuman|yahoo|aol|gmx|web\.de|почт)/iu;
const YAHOO = /^yahoo mail: search, organize, conquer/i;
const CONTACT =
  /^(?:\p{L}{1,10}[.:]{0,2} {0,3})?(?:[+(]?\d[\d ()./-]{5,20}\d|\S{1,100}@\S{1,190}|(?:https?:\/\/|www\.)\S{1,300}|<\S{1,300}>)$/iu;
const SAYS_SOMETHING = /[?¿？؟$€£¥]|\d[.,]\d\d(?!\d)/u;
const MAX_LINE = 100;
const MAX_LINES = 12;

const wordsOf = (text: string): string[] => text.match(/\p{L}[\p{L}\p{M}'’-]*/gu) ?? [];

/** A name, a title, a company: most of its words begin with a capital letter. */
function isNameLike(line: string): boolean {
  const words = wordsOf(line);
  const capital = words.filter((word) => /^\p{Lu}/u.test(word));
  return capital[0] !== undefined && capital[0] === words[0] && capital.length * 2 > words.length;
}

/** Whether the line begins with a name that the writer's address holds. */
export function namesWriter(line: string, writer: string): boolean {
  const [first = ''] = wordsOf(line);
  const names =
    writer
      .toLowerCase()
      .split('@')[0]
      ?.split(/[^\p{L}]+/u) ?? [];
  return isNameLike(line) && first.length > 1 && names.includes(first.toLowerCase());
}

function isClosing(line: string): boolean {
  const closing = CLOSING.exec(line)?.[0];
  if (closing === undefined) return false;
  const rest = wordsOf(line.slice(closing.length));
  // "Thanks, Dana", but not "Thanks, but wait".
  return rest.length <= 2 && rest.every((word) => /^\p{Lu}/u.test(word));
}

const isOfProgram = (line: string): boolean => MAIL_PROGRAM.test(line) || YAHOO.test(line);

/** The first line has to prove it: a closing, the writer's name or a mail program's own line. */
export function isSignOff(lines: readonly string[], writer: string): boolean {
  const written = lines.map((line) => line.trim()).filter(Boolean);
  const [first] = written;
  if (first === undefined) return true;
  if (
    written.length > MAX_LINES ||
    written.some((line) => line.length > MAX_LINE || SAYS_SOMETHING.test(line))
  )
    return false;
  return (
    (isClosing(first) || isOfProgram(first) || namesWriter(first, writer)) &&
    written.every((line) => isClosing(line) || isOfProgram(line) || isNameLike(line) || CONTACT.test(line))
  );
}
