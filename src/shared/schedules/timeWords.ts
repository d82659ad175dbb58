import { WEEKDAYS } from '../workflowSchedule.ts';
import { parseTimeOfDay } from './parseTimeOfDay.ts';

type Words<Meaning> = Readonly<Partial<Record<string, Meaning>>>;

export type Unit = 'minute' | 'hour' | 'day' | 'week' | 'month';

const UNITS: Words<readonly [unit: Unit, count: number]> = {
  minute: ['minute', 1],
  min: ['minute', 1],
  hour: ['hour', 1],
  hr: ['hour', 1],
  day: ['day', 1],
  week: ['week', 1],
  month: ['month', 1],
  quarter: ['month', 3],
  year: ['month', 12],
};
const ADVERBS: Words<string> = {
  hourly: 'hour',
  daily: 'day',
  weekly: 'week',
  monthly: 'month',
  quarterly: 'quarter',
  yearly: 'year',
};
const DAYS: Words<string> = {
  ...Object.fromEntries(
    WEEKDAYS.flatMap((day, index) =>
      [day, day.slice(0, 3)].map((name) => [name.toLowerCase(), String(index)]),
    ),
  ),
  tues: '2',
  thurs: '4',
  weekday: '1-5',
  workday: '1-5',
  weekend: '6,0',
};
const MONTHS = 'january february march april may june july august september october november december'.split(
  ' ',
);
const MONTH_NUMBERS: Words<number> = {
  ...Object.fromEntries(
    MONTHS.flatMap((month, index) => [month, month.slice(0, 3)].map((name) => [name, index + 1])),
  ),
  sept: 9,
};
/** Elsewhere "may" and "march" are no months, and "from January" says when it begins. */
const BEFORE_MONTH = new Set(['of', 'in', 'on', 'every', 'each', 'and', ',', '&']);
const PARTS_OF_DAY = new Set(['morning', 'afternoon', 'evening', 'night']);
const NUMBERS = ['half', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten'];
const TIMES: Words<number> = { once: 1, twice: 2 };
const ORDINALS = ['last', 'first', 'second', 'third', 'fourth'];
const PER = new Set(['a', 'an', 'per', 'every', 'each']);
const RANGES = new Set(['to', 'through', 'until', '-', '–']);
const BEFORE_TIMES = new Set(['at', 'by', 'before', 'around', 'from', 'between']);
const LINKS = new Set([...PER, ...BEFORE_TIMES, 'on', 'the', 'of', 'in', 'and', 'times', 'single', ',', '&']);
/** They take away from what was said before them. */
const EXCEPTIONS = new Set(['except', 'but', 'unless']);
const TOKEN = /\d+(?:st|nd|rd|th)\b|\d+(?:[:.]\d+)?(?:\s*[ap](?:\.m\.|m\b))?|[a-z]+|\S/g;

const singular = (word: string): string => word.replace(/s$/, '');

/** What a row of words says of when something happens. */
export class TimeWords {
  /** As "every" says, or "Mondays". */
  isRepeated = false;
  /** "Daily" says so too, but "our weekly newsletter" says nothing of the task. */
  isAdverb = false;
  /** "At the end of", whichever unit follows. */
  isAtEnd = false;
  /** "Mondays at 9 and Thursdays at 3" are two schedules. */
  isMixed = false;
  unit: Unit | undefined;
  /** In units, from one time to the next; 0 is half of one. */
  every = 1;
  /** How often in each unit. */
  times = 1;
  /** As cron writes them. */
  days: string[] = [];
  /** Of a month; 0 is the last. */
  ordinals: number[] = [];
  /** By their numbers, where they are named. */
  months: number[] = [];
  part: string | undefined;
  /** As they are typed. */
  clock: string[] = [];

  /** False for a word that says nothing of the time. */
  take(word: string, previous = '', next = ''): boolean {
    const number = /^\d+$/.test(word) ? Number(word) : NUMBERS.indexOf(word);
    const ordinal = /^\d+[a-z]{2}$/.test(word) ? Number.parseInt(word, 10) : ORDINALS.indexOf(word);
    const day = DAYS[word] ?? DAYS[singular(word)];
    const [unit, count = 1] = UNITS[ADVERBS[word] ?? singular(word)] ?? [];
    const isDate = (text: string) => /^\d{1,2}(?:st|nd|rd|th)?$/.test(text);
    const month = MONTH_NUMBERS[word];
    if (month && (BEFORE_MONTH.has(previous) || isDate(previous) || isDate(next))) this.months.push(month);
    else if (number > 0 && number <= 31 && (MONTH_NUMBERS[previous] || MONTH_NUMBERS[next]))
      this.takeOrdinal(number);
    else if (word === 'every' || word === 'each') this.isRepeated = true;
    else if (word === 'other') this.every = 2;
    else if (word === 'end' && next === 'of') this.isAtEnd = true;
    else if (TIMES[word]) this.takeTimes(TIMES[word], PER.has(next));
    else if (number > 0 && next === 'times') this.takeTimes(number, true);
    else if (number >= 0 && UNITS[singular(next)]) this.every = number;
    else if (day) this.takeDay(day, { previous, isPlural: !DAYS[word] });
    else if (PARTS_OF_DAY.has(singular(word))) this.part = singular(word);
    else if (unit) this.takeUnit(unit, count, Boolean(ADVERBS[word]));
    else if (parseTimeOfDay(word) && (number < 0 || this.awaitsTime(previous))) this.clock.push(word);
    else if (ordinal >= 0) this.takeOrdinal(ordinal);
    else return LINKS.has(word) || (RANGES.has(word) && (Boolean(DAYS[next]) || this.clock.length > 0));
    return true;
  }

  private awaitsTime(previous: string): boolean {
    return (
      BEFORE_TIMES.has(previous) || (this.clock.length > 0 && (RANGES.has(previous) || previous === 'and'))
    );
  }

  private takeTimes(times: number, isRepeated: boolean): void {
    this.times = times;
    this.isRepeated ||= isRepeated;
  }

  private takeDay(day: string, { previous, isPlural }: { previous: string; isPlural: boolean }): void {
    this.isMixed ||= this.days.length > 0 && this.clock.length > 0;
    const first = RANGES.has(previous) ? this.days.pop() : undefined;
    this.days.push(first ? `${first}-${day === '0' ? '7' : day}` : day);
    this.isRepeated ||= isPlural;
  }

  /** "Mondays and on the 1st" are two schedules, "the first Monday" is one. */
  private takeOrdinal(ordinal: number): void {
    this.isMixed ||= this.days.length > 0;
    this.ordinals.push(ordinal);
  }

  private takeUnit(unit: Unit, count: number, isAdverb: boolean): void {
    // "Every day at 9 and every 2 hours" is the more often of the two.
    if (this.unit && unit !== 'minute' && unit !== 'hour') return;
    this.unit = unit;
    this.every *= count;
    this.isAdverb = isAdverb;
  }

  get saysWhen(): boolean {
    return (
      this.unit !== undefined ||
      this.part !== undefined ||
      this.days.length + this.ordinals.length + this.months.length > 0
    );
  }
}

/** The first row of such words that says that it comes back. */
export function findRepetition(text: string): TimeWords | undefined {
  const plain = text
    .toLowerCase()
    .replaceAll(/\b(?:week|work(?:ing)?|business) day/g, 'weekday')
    .replaceAll(/\b(month|quarter|year)[- ]end\b/g, 'end of $1')
    .replaceAll(/\bmiddle of (?=(?:the|each|every) month\b)/g, '15th of ')
    .replaceAll(/\beveryday(?= at\b)/g, 'every day');
  const words = plain.match(TOKEN) ?? [];
  let start = 0;
  let found = new TimeWords();
  for (const [index, word] of [...words, ''].entries()) {
    if (word && found.take(word, words[index - 1], words[index + 1])) continue;
    const isAtEdge = start === 0 || word === '';
    const isWhole = start === 0 && word === '';
    // "Every 3rd customer" names no day.
    const namesNoMonth = !found.unit && found.months.length === 0;
    const isCounted = found.ordinals.length > 0 && namesNoMonth && /^[a-z]/.test(word);
    const isMeant = found.isRepeated || (found.isAdverb && isAtEdge) || isWhole;
    if (found.saysWhen && isMeant && !isCounted) return EXCEPTIONS.has(word) ? undefined : found;
    start = index + 1;
    found = new TimeWords();
  }
  return undefined;
}
