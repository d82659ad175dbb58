/** What an agent says about the room's machinery, which means nothing to the owner. */
const BOOKKEEPING =
  /\b(?:publish_room_result|leave_card_unchanged|record_room_answers|(?:publication|resolution) receipt|bound card|durable (?:room )?request|card (?:is )?(?:now )?at revision \d+|card revision \d+|(?:room request|work session) id)\b/i;

export const NOTHING_LEFT = 'I have nothing to add here.';

const LEAD = /^\s*(?:[-*]\s+|\d+\.\s+)?/;
const SENTENCE_GAP = /(?<=[.!?]["'”’)\]]*)\s+/;

export function scrubLine(line: string): string {
  if (!BOOKKEEPING.test(line)) return line;
  const lead = LEAD.exec(line)?.[0] ?? '';
  const kept = line
    .slice(lead.length)
    .split(SENTENCE_GAP)
    .filter((sentence) => sentence && !BOOKKEEPING.test(sentence));
  return kept.length > 0 ? lead + kept.join(' ') : '';
}

/** An agent's reply without its sentences about the room's own bookkeeping. */
export function scrubRoomBookkeeping(text: string, { allowEmpty = false } = {}): string {
  if (!BOOKKEEPING.test(text)) return text;
  const scrubbed = text
    .split(/(?:\r?\n){2,}/)
    .map((paragraph) =>
      paragraph
        .split(/\r?\n/)
        .map(scrubLine)
        .filter((line) => line.trim())
        .join('\n'),
    )
    .filter(Boolean)
    .join('\n\n');
  return scrubbed || (allowEmpty ? '' : NOTHING_LEFT);
}
