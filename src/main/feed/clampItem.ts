import type { FeedItemContent } from '#shared/feed/index.ts';
import { outputsAsText } from './askAboutRun.ts';

/** A date such as 3/14, else a figure. A comma belongs to a figure only before three digits: "1,2" is a list. */
const NUMBER_TOKEN = /\b\d{1,2}\/\d{1,2}(?:\/\d{2,4})?\b|\$?\d+(?:,\d{3}(?!\d))*(?:\.\d+)?%?/g;

/** The same for "$1,200.00" and "$1200", for "03/05" and "3/5". */
const normalize = (token: string): string =>
  token
    .replaceAll(',', '')
    .replace(/(^|[$/])0+(?=\d)/g, '$1')
    .replace(/\.0+(?!\d)|(\.\d*[1-9])0+(?!\d)/, '$1');

/** Whole numbers: "$1,200" vouches for "1200", but not for "$12", and "2025" not for "5". */
export function groundedNumbers(outputs: unknown): ReadonlySet<string> {
  // In JSON a line break ends in a letter, behind which no date would begin.
  const corpus = (outputsAsText(outputs ?? '') ?? String(outputs)).replace(/\\[nrt]/g, ' ');
  return new Set(
    (corpus.match(NUMBER_TOKEN) ?? []).map(normalize).flatMap((token) => {
      const parts = token.split('/');
      return [token, token.replace(/[$%]/g, ''), parts.slice(0, 2).join('/'), ...parts];
    }),
  );
}

function stripUngroundedNumbers(text: string, grounded: ReadonlySet<string>): string {
  return text
    .replace(NUMBER_TOKEN, (token) => (grounded.has(normalize(token)) ? token : ''))
    .replace(/\s{2,}/g, ' ')
    .replace(/\s([,.;:!?])/g, '$1')
    .trim();
}

/** Cuts between words, unless that would lose too much. */
function trimTo(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const cut = text.slice(0, limit);
  const space = cut.lastIndexOf(' ');
  return (space > limit * 0.6 ? cut.slice(0, space) : cut).trimEnd();
}

/** A valid item as a card shows it: shorter than the schema allows, and without numbers that the model made up. */
export function clampItem(item: FeedItemContent, grounded: ReadonlySet<string>): FeedItemContent {
  const ground = (text: string) => stripUngroundedNumbers(text, grounded);
  const groundOrKeep = (text: string, length: number) => ground(text) || text.slice(0, length);
  return {
    ...item,
    itemKey: item.itemKey.replace(/\s+/g, '-').toLowerCase(),
    headline: trimTo(groundOrKeep(item.headline, 80), 100),
    teaser: trimTo(groundOrKeep(item.teaser, 280), 180),
    lede: item.lede && trimTo(groundOrKeep(item.lede, 80), 500),
    narrative: item.narrative.map((paragraph) => trimTo(paragraph, 240)),
    highlights: item.highlights.map(ground).filter(Boolean),
    keyFacts: item.keyFacts.filter(({ value }) => ground(value) === value),
  };
}
