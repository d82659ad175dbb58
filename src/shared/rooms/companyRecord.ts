/** What a company sells and how it bids: as a settings card proposes it, and as facts once it is accepted. */
import { z } from 'zod';
import { isEmptyValue } from '../isEmptyValue.ts';
import { isRecord } from '../isRecord.ts';

export const NO_REGISTRATIONS = 'none';
export const DEAL_FLOOR_USD = 50_000;
const MAX_FACT_CHARS = 300;
/**
 * The minus sign U+2212 is a math symbol in Unicode, outside Dash_Punctuation, so it is listed
 * separately. `replaceAll` throws on a pattern without the `g` flag.
 */
const DASHES = /[\p{Dash_Punctuation}\u2212]/gu;

/**
 * `as const` keeps the keys as literal types, from which the schema below builds its enum. A
 * `label` is also accepted as input, and `fact` is the sentence that `rfpCompanyFacts` emits.
 */
export const REGISTRATIONS = [
  { key: 'sam', label: 'SAM.gov', fact: 'Registered in SAM.gov' },
  { key: 'small_business', label: 'Small business', fact: 'Qualifies as a small business' },
  { key: '8a', label: '8(a)', fact: 'Holds the 8(a) certification' },
  { key: 'wosb', label: 'WOSB', fact: 'Certified woman-owned small business (WOSB)' },
  {
    key: 'sdvosb',
    label: 'SDVOSB',
    fact: 'Certified service-disabled veteran-owned small business (SDVOSB)',
  },
  { key: 'hubzone', label: 'HUBZone', fact: 'Holds the HUBZone certification' },
  { key: 'gsa_schedule', label: 'GSA Schedule', fact: 'Holds a GSA Schedule contract' },
] as const;

export const DEAL_BANDS = ['Under $25K', '$25K–100K', '$100K–1M', '$1M–5M', '$5M+'] as const;

/**
 * Every field is optional, so a card may propose only some of them. `normalizeRoomSetupCompany`
 * walks the `shape` and checks each field alone, so a rule that spans two fields would not run
 * there.
 */
export const roomSetupCompanySchema = z
  .object({
    products: z.string().trim().min(15).max(MAX_FACT_CHARS),
    neverBid: z.string().trim().min(1).max(MAX_FACT_CHARS),
    certifications: z.array(z.enum([...REGISTRATIONS.map(({ key }) => key), NO_REGISTRATIONS])),
    dealBands: z.array(z.enum(DEAL_BANDS)),
    noBidsUnderFloor: z.boolean(),
    geography: z.object({
      nationwide: z.boolean().default(false),
      states: z.array(z.string().trim().min(2).max(40)).max(60).default([]),
    }),
    minDaysToRespond: z.literal([7, 14, 30]),
    /** Such as the company's address or license, which a proposal has to state. */
    otherFacts: z
      .array(
        z.object({
          label: z.string().trim().min(1).max(80),
          value: z.string().trim().min(1).max(MAX_FACT_CHARS),
        }),
      )
      .max(12),
  })
  .partial();
export type RoomSetupCompany = z.infer<typeof roomSetupCompanySchema>;

export const findRegistration = (key: string) => REGISTRATIONS.find((known) => known.key === key);

/**
 * Accepts a key or a label in any letter case: " SAM.gov " becomes `sam`. An unknown entry comes
 * back trimmed, so that the enum rejects it and the whole field ends up in `dropped`.
 */
function registrationKey(entry: string): string {
  const said = entry.trim().toLowerCase();
  if ([NO_REGISTRATIONS, 'none of these', 'no registrations'].includes(said)) return NO_REGISTRATIONS;
  return (
    REGISTRATIONS.find(({ key, label }) => said === key || said === label.toLowerCase())?.key ?? entry.trim()
  );
}

/**
 * Both sides lose their blanks, letter case and kind of dash before they are compared: "$25k -
 * 100k" and "$25K–100K" both become "$25k–100k". The band is returned in its listed spelling, the
 * only one the schema accepts.
 */
function dealBand(entry: string): string {
  const plain = (text: string) => text.replaceAll(DASHES, '–').replaceAll(/\s/g, '').toLowerCase();
  return DEAL_BANDS.find((band) => plain(band) === plain(entry)) ?? entry;
}

function repaired(field: string, value: unknown): unknown {
  // "14" becomes 14, which the schema allows; "two weeks" becomes NaN, which it rejects.
  if (field === 'minDaysToRespond' && typeof value === 'string') return Number(value);
  if (!Array.isArray(value)) return value;
  const repair = { certifications: registrationKey, dealBands: dealBand }[field];
  if (!repair) return value;
  // Duplicates go after the repair, since "SAM.gov" and "sam" become equal only then. Entries that
  // are not strings pass unchanged and fail in the schema.
  return [...new Set(value.map((entry: unknown) => (typeof entry === 'string' ? repair(entry) : entry)))];
}

/** Repairs what a model proposed. `dropped` names the fields that were given and are still not valid. */
export function normalizeRoomSetupCompany(raw: unknown): { company: RoomSetupCompany; dropped: string[] } {
  // Anything but a record counts as an empty proposal, with nothing accepted and nothing dropped.
  const given = isRecord(raw) ? raw : {};
  const company: Record<string, unknown> = {};
  const dropped: string[] = [];
  for (const [field, schema] of Object.entries(roomSetupCompanySchema.shape)) {
    // An empty field counts as not given, so it is not reported as dropped.
    if (isEmptyValue(given[field])) continue;
    // Each field is parsed by itself, so one bad value does not cost the company its valid ones.
    const { success, data } = schema.safeParse(repaired(field, given[field]));
    if (success) company[field] = data;
    else dropped.push(field);
  }
  return { company, dropped };
}

/**
 * Two bands with the floor set read "$25K–100K, $100K–1M; nothing under $50,000".
 */
export const describeDealBands = ({ dealBands = [], noBidsUnderFloor }: RoomSetupCompany): string =>
  dealBands.join(', ') +
  (noBidsUnderFloor ? `; nothing under $${DEAL_FLOOR_USD.toLocaleString('en-US')}` : '');

/** It is empty for a company that delivers everywhere. */
export const deliveryStates = ({ geography }: RoomSetupCompany): string =>
  geography && !geography.nationwide ? geography.states.join(', ') : '';

export interface CompanyFact {
  categoryKey: 'products_services' | 'bid_preferences' | 'certifications';
  name: string;
}

/**
 * Turns each answered field into sentences, in a fixed order; a field without an answer adds none.
 */
export function rfpCompanyFacts(company: RoomSetupCompany): CompanyFact[] {
  const { products, neverBid, certifications = [], dealBands = [], geography, minDaysToRespond } = company;
  const facts: CompanyFact[] = [];
  const add = (categoryKey: CompanyFact['categoryKey'], name: string | undefined) => {
    // The cut applies to the whole sentence: "Never bids on: " takes 15 of the 300 characters and
    // leaves 285 for the answer.
    if (name) facts.push({ categoryKey, name: name.slice(0, MAX_FACT_CHARS) });
  };
  add('products_services', products);
  add('bid_preferences', neverBid && `Never bids on: ${neverBid}`);
  // `none` wins over any keys listed beside it, so the facts cannot both deny and claim a
  // registration.
  if (certifications.includes(NO_REGISTRATIONS))
    add('certifications', 'Holds no registrations or set-aside certifications');
  else for (const key of certifications) add('certifications', findRegistration(key)?.fact);
  if (dealBands.length > 0)
    add('bid_preferences', `Contract sizes worth a bid: ${describeDealBands(company)}`);
  const states = deliveryStates(company);
  if (geography) add('bid_preferences', states ? `Delivers in ${states}` : 'Delivers nationwide');
  // A scan reads the number back from exactly this sentence.
  if (minDaysToRespond) add('bid_preferences', `Needs at least ${minDaysToRespond} days to respond to a bid`);
  return facts;
}
