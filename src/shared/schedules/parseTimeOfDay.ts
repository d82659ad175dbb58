interface TimeOfDay {
  hour: number;
  minute: number;
}

const TIME = /^(\d{1,2})(?:[:.](\d{1,2}))?(?:\s*([ap])(?:\.m\.|m))?$/;
const NAMED: Readonly<Partial<Record<string, string>>> = { noon: '12pm', midnight: '12am' };

/** A time as it is typed: "7", "7:30 pm", "12 a.m.", "noon". */
export function parseTimeOfDay(text: string): TimeOfDay | null {
  const typed = text.trim().toLowerCase();
  const [, hours, minutes = '0', half] = TIME.exec(NAMED[typed] ?? typed) ?? [];
  if (hours === undefined) return null;
  let hour = Number(hours);
  const minute = Number(minutes);
  if (half === 'p' && hour < 12) hour += 12;
  if (half === 'a' && hour === 12) hour = 0;
  return hour > 23 || minute > 59 ? null : { hour, minute };
}

/** Nobody means "Friday at 5" for the night. A nought, a half or a part of the day says which hour it is. */
export function meantTimeOfDay(typed: string, partOfDay?: string): TimeOfDay | null {
  const time = parseTimeOfDay(typed);
  if (!time || time.hour > 12 || partOfDay === 'morning' || /^0|[a-z]/i.test(typed)) return time;
  const { hour, minute } = time;
  const isLater = partOfDay === 'night' ? hour > 5 : hour < (partOfDay ? 12 : 7);
  return { hour: isLater ? (hour + 12) % 24 : hour, minute };
}
