/**
 * Holds the word lists for telling what a query is about: sets to look single words up in, and
 * groups of words that belong together. The sets are split at any whitespace after trimming, so
 * line breaks and indents leave no empty word. The groups are split at single spaces, where a
 * double one would leave an empty word. Everything is in lower case, and contractions stand
 * without their endings, as "couldn" does, so words must be cut the same way before a lookup.
 * Lists overlap: "may" is both chatter and a month, and "bid" stands in two groups.
 */
const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/** How people talk to an assistant. None of it says what they are talking about. */
export const CHATTER = words(`
  again ago ahead all alone already also am another anybody anyone anything aren because before being both bye cheers
  cool couldn didn doesn doing don done each else even ever every exactly far fine get gets getting give go going
  good got great hasn haven hello help here hey hi isn kind know let lets like ll long look lot many may maybe might
  mind more most much must myself need needs never nice off ok okay once one only other ours over re really remember
  right roughly said say says see shall shouldn show something soon sorry still such sure take takes tell thank thanks
  thing things think today told too us use used uses usually ve very want wants wasn way well whether while whom whose
  won workspace wouldn yeah yes yet`);

/** Stand in any request, so they count for little and find nothing alone. */
export const LIGHT_WORDS = words(`
  add after answer around ask best big book check come create current day days details document draft explain find first
  keep last list make month name new next note number people plan prepare put quick recommend remind reply search send set short
  small start summarize time try week work write year`);

/** How letters begin, end and are polite, whatever they are about. */
export const LETTER_WORDS = words(`
  attach attachment confirm contact dear email enclose feel forward glad happy hear hope later mail message question
  regards request sincerely touch wish wishes yours`);

/** They are written with a capital, and yet name nothing. */
export const CALENDAR_WORDS = words(`
  monday tuesday wednesday thursday friday saturday sunday january february march april may june july august
  september october november december`);

/** What a small business calls by several names. A word may stand in several groups. */
export const RELATED_WORDS: readonly (readonly string[])[] = [
  'price cost rate fee charge',
  'invoice bill',
  'quote estimate quotation bid',
  'proposal bid tender rfp',
  'customer client buyer',
  'supplier vendor supply wholesaler',
  'buy purchase order',
  'employee staff worker team crew',
  'hire recruit onboarding',
  'salary wage payroll',
  'vacation holiday leave pto',
  'sick ill illness',
  'late overdue unpaid',
  'owe outstanding unpaid debt',
  'pay payment',
  'deposit upfront advance prepayment',
  'discount rebate reduction',
  'refund return reimburse',
  'warranty guarantee',
  'contract agreement',
  'lease rent landlord',
  'policy rule guideline',
  'delivery shipping freight courier',
  'install mount',
  'repair fix',
  'broken damage defect faulty',
  'complaint unhappy angry upset',
  'urgent rush express',
  'deadline due',
  'expire expiry renew',
  'cancel terminate',
  'open hours close',
  'phone telephone call mobile',
  'email mail',
  'address located location',
  'meeting appointment',
  'accountant bookkeeper cpa',
  'lawyer attorney solicitor',
  'tax vat',
  'insurance insurer coverage',
  'license licence permit certificate',
  'vehicle van truck car',
  'stock inventory',
  'revenue sales turnover income',
  'profit margin markup',
  'expense spending',
  'marketing advertising campaign',
  'tone voice style',
  'shop store workshop',
  'company business firm',
  'boss owner',
  'color colour',
].map((group) => group.split(' '));

/** Forms that no ending explains. */
export const IRREGULAR_FORMS: readonly (readonly string[])[] = [
  'pay paid',
  'buy bought',
  'sell sold',
  'send sent',
  'spend spent',
  'build built',
  'meet met',
  'write wrote written',
  'break broke broken',
  'choose chose chosen',
  'child children',
  'shelf shelves',
  'two 2',
  'three 3',
  'four 4',
  'five 5',
  'six 6',
  'ten 10',
  'twelve 12',
  'thirty 30',
].map((group) => group.split(' '));
