/** How well an opportunity suits the company by what its owner has confirmed, with the reason for every point. */

const FIT_COMPONENT_MAX = { product_fit: 45, contract_value: 25, response_runway: 15, set_aside: 15 };
/**
 * Tied to the table of maxima, so a new component won't compile until it has a label and a source
 * as well.
 */
type ComponentKey = keyof typeof FIT_COMPONENT_MAX;

const LABELS: Record<ComponentKey, string> = {
  product_fit: 'Product fit',
  contract_value: 'Contract value',
  response_runway: 'Response runway',
  set_aside: 'Set-aside fit',
};

const COMPONENT_SOURCE: Record<ComponentKey, string> = {
  product_fit: "your confirmed facts and the solicitation's requirements",
  contract_value: "the notice's value and your bid preferences",
  response_runway: "the notice's deadline",
  set_aside: "the notice's set-aside and your certifications",
};

/** With "small business" among them, since a plain small business must not pass for a women-owned one. */
const SET_ASIDE_STOPWORDS = new Set(
  'set aside asides setaside total partial small business businesses concern program sole source competitive the for of no none used'.split(
    ' ',
  ),
);

/**
 * From this many days on, the runway earns its full points.
 */
const FULL_RUNWAY_DAYS = 30;
const DAY_MS = 86_400_000;

export interface Hop {
  label: string;
  detail: string;
  source: string;
}

/**
 * Rounds here and nowhere later, so the total is a sum of the same whole numbers that are shown.
 * The four maxima add up to 100.
 */
const component = (key: ComponentKey, points: number, grounded: boolean, detail: string) => ({
  key,
  label: LABELS[key],
  points: Math.round(points),
  max: FIT_COMPONENT_MAX[key],
  grounded,
  detail,
});
type FitComponent = ReturnType<typeof component>;

/**
 * Turns each run of other characters into one space, so "ISO-9001" and "ISO 9001" both become "iso
 * 9001". Letters and digits of any script are kept.
 */
export const normalizeMatchText = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

export function productFitComponent(counts: {
  knownQualCategories: number;
  totalQualCategories: number;
  assessedRequirements: number;
  satisfied: number;
  partial: number;
}): FitComponent {
  const {
    knownQualCategories: known,
    totalQualCategories: total,
    assessedRequirements: assessed,
    satisfied,
    partial,
  } = counts;
  const coverage = total > 0 ? known / total : 0;
  // A partly met requirement counts half. Before any has been assessed, coverage stands in for it,
  // so the points are simply 45 × coverage; without this an opportunity not yet assessed would
  // lose half its points.
  const requirements = assessed > 0 ? (satisfied + partial / 2) / assessed : coverage;
  const met =
    assessed > 0
      ? `${satisfied}/${assessed} requirements satisfied${partial > 0 ? ` (${partial} partial)` : ''}`
      : 'no requirements assessed yet';
  const detail =
    known > 0
      ? `${known}/${total} qualification categories known; ${met}`
      : 'no confirmed company state in any qualification category — confirm products, capabilities, and certifications to ground this';
  // The mean of both shares. With 2 of 5 categories known and 2 of 3 requirements satisfied, 45 ×
  // (0.4 + 0.667) / 2 gives 24. It is grounded only once some category is known, whatever the
  // points.
  return component(
    'product_fit',
    (FIT_COMPONENT_MAX.product_fit * (coverage + requirements)) / 2,
    known > 0,
    detail,
  );
}

/**
 * Points follow what is on file, not the size of the amount: 12 without a value, 18 with a value
 * alone and 22 with a bid policy beside it. Only the first policy is used. A value of 0 is still a
 * value, since the test is for null.
 */
export function contractValueComponent(value: number | null, [policy]: readonly string[]): FitComponent {
  if (value === null)
    return component('contract_value', 12, false, 'no estimated value on the record — neutral placeholder');
  const estimate = `estimated value $${Math.round(value).toLocaleString('en-US')}`;
  return policy === undefined
    ? component(
        'contract_value',
        18,
        false,
        `${estimate} on record; no confirmed bid policy to compare against — confirm bid preferences to ground this`,
      )
    : component(
        'contract_value',
        22,
        true,
        `${estimate}; bid policy on file: "${policy}" — review fit against it`,
      );
}

/** A date without a time has passed once its day has begun: no proposal is written in what is left of it. */
export function runwayComponent(deadline: string | null, now: number): FitComponent {
  // Part of a day counts as a whole one. A date without a time is read as midnight UTC, so at
  // 09:00 UTC on its own day it is 0.375 days past, which rounds up to zero and counts as passed.
  const days = Math.ceil((Date.parse(deadline ?? '') - now) / DAY_MS);
  // Catches both a missing and an unreadable deadline. It has to come before the comparison below,
  // which is false for NaN and would let NaN into the points.
  if (Number.isNaN(days))
    return component(
      'response_runway',
      10,
      false,
      'no response deadline on the record — neutral placeholder',
    );
  if (days <= 0) return component('response_runway', 0, true, `deadline passed (${deadline})`);
  // Grows evenly up to 30 days: 15 days give 7.5, rounded to 8, and 90 days give no more than 15.
  const points = FIT_COMPONENT_MAX.response_runway * Math.min(1, days / FULL_RUNWAY_DAYS);
  return component(
    'response_runway',
    points,
    true,
    `${days} ${days === 1 ? 'day' : 'days'} until the response deadline`,
  );
}

export function setAsideComponent(
  setAside: string | null,
  certifications: readonly { name: string }[],
): FitComponent {
  const max = FIT_COMPONENT_MAX.set_aside;
  // No restriction shuts nobody out, so a missing or blank set-aside earns full points and counts
  // as grounded.
  if (!setAside?.trim())
    return component('set_aside', max, true, 'open competition — no set-aside restriction');
  // The FAR citation is cut first, while its parentheses can still be found; otherwise its numbers
  // would stay in the core and spoil the match. "Total Small Business Set-Aside (FAR 19.5)" ends
  // up empty, and "Women-Owned Small Business" becomes "women owned".
  const core = normalizeMatchText(setAside.replace(/\(FAR [^()]*\)/i, ''))
    .split(' ')
    .filter((word) => !SET_ASIDE_STOPWORDS.has(word))
    .join(' ');
  if (!core)
    return component(
      'set_aside',
      8,
      false,
      `set-aside "${setAside}" carries no specific certification signal to check`,
    );
  // Whole words: "VOSB" is no "SDVOSB".
  const covering = certifications.find(({ name }) => {
    // The spaces on both sides make `includes` compare whole words. Either text may be the longer
    // one: "certified women owned business" contains "women owned", and a "HUBZone" certificate
    // covers the core "hubzone certified".
    const held = ` ${normalizeMatchText(name)} `;
    return held.includes(` ${core} `) || ` ${core} `.includes(held);
  });
  return covering
    ? component(
        'set_aside',
        max,
        true,
        `set-aside "${setAside}" is covered by the confirmed certification "${covering.name}"`,
      )
    : component(
        'set_aside',
        4,
        false,
        `no confirmed certification matches the "${setAside}" set-aside — confirm eligibility on the Company page`,
      );
}

export function composeGroundedFit(components: FitComponent[], criticalGaps: string[]) {
  const score = Math.min(
    100,
    Math.max(
      0,
      components.reduce((sum, { points }) => sum + points, 0),
    ),
  );
  // Any critical gap makes the score provisional, though it takes no points away. Of the
  // components only product fit has a say here; the flags of the others are merely passed on.
  const grounded =
    criticalGaps.length === 0 && components.some((part) => part.key === 'product_fit' && part.grounded);
  const verdict = grounded
    ? 'grounded in confirmed company state'
    : `provisional: confirm ${criticalGaps.join(', ') || 'company state'} to ground this score`;
  // One hop for each component in the order given, and the total last, so the list reads as a sum.
  const hops: Hop[] = [
    ...components.map(({ key, label, points, max, detail }) => ({
      label,
      detail: `${points}/${max} — ${detail}`,
      source: COMPONENT_SOURCE[key],
    })),
    { label: 'Fit', detail: `${score}/100 — ${verdict}`, source: 'state-first qualification (rfp-fit)' },
  ];
  return { score, grounded, components, hops, criticalGaps };
}
