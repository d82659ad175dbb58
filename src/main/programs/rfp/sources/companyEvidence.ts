/** What the workspace knows already of what the company sells. */
import { and, eq, inArray, notInArray, sql } from 'drizzle-orm';
import { getDb, knowledgeDocs as docs, knowledgeEntities as entities } from '#main/db/index.ts';
import { getUserProfile, knowledgeDocText, listOrganizationFacts } from '#main/knowledge/index.ts';
import { PRODUCT_MAP_DOC_ID, USER_PROFILE_DOC_ID } from '#shared/seededDocuments.ts';
import { lettersOf } from './segments.ts';

const DESCRIPTION_CHARS = 2000;
const FACT_CHARS = 400;
const MAX_FACTS = 12;
const MAX_ORGANIZATION_FACTS = 8;
/**
 * The first 100 documents by rowid are scored, on their title and first 3000 characters. At most
 * three that score 2 or more are kept, cut to 1200 characters.
 */
const DOCUMENTS = { read: 100, scoredChars: 3000, minScore: 2, kept: 3, keptChars: 1200 };
const MAX_NAME_CHARS = 80;
const MIN_SLUG_CHARS = 5;

/** Tavrin's own page, and the profile that is told already. */
const SEEDED = [PRODUCT_MAP_DOC_ID, USER_PROFILE_DOC_ID];
const OF_THE_OFFER = /product|service|offering|capabilit|bid|sell/i;
const EMPTY_WORDS = new Set(['company', 'services', 'products', 'business']);
const COMPANY_HOST = /^(?:www\.)?([^.]+)\.(?:(?:co|com|org|gov|ac|net)\.[^.]{2}|[^.]+)$/;

export interface CompanyEvidence {
  id: string;
  /** `owner`: the owner's own words for this scan. */
  kind: 'owner' | 'workspace';
  label: string;
  text: string;
}

/**
 * Letters outside a-z are dropped, not transliterated, so a name in another script gives an empty
 * slug and never passes the length check in `companyWebUrl`.
 */
const slugOf = (text: string) => text.toLowerCase().replace(/[^a-z\d]/g, '');

/** The address, when it may well be that of the company's own site. */
export function companyWebUrl(value: string, name: string): string | undefined {
  const url = URL.parse(value);
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return undefined;
  const slug = slugOf(name);
  const label = COMPANY_HOST.exec(url.hostname)?.[1] ?? '';
  // The slugs must be equal, not merely alike: 'Acme Tools' fits acme-tools.com, but 'Acme Tools
  // Inc' does not. 'Acme' has four characters and is refused, as so short a name could be
  // anyone's.
  const isOwn = slug.length >= MIN_SLUG_CHARS && slugOf(label) === slug;
  return isOwn && !/\.(?:local|internal)$/.test(url.hostname) ? url.href : undefined;
}

/**
 * The cut counts UTF-16 units and may split a surrogate pair; `toWellFormed` replaces the half
 * that is left, so the text stays valid Unicode.
 */
const item = (id: string, label: string, text: string, maxChars: number): CompanyEvidence => ({
  id,
  kind: 'workspace',
  label,
  text: text.slice(0, maxChars).toWellFormed(),
});

const confirmedFacts = (workspaceId: string): CompanyEvidence[] =>
  getDb()
    .select()
    .from(entities)
    .where(
      and(
        eq(entities.workspaceId, workspaceId),
        eq(entities.status, 'active'),
        inArray(entities.type, ['product', 'capability', 'bid_policy']),
        inArray(entities.authority, ['user_confirmed', 'system_of_record']),
      ),
    )
    .orderBy(sql`rowid`)
    .limit(MAX_FACTS)
    .all()
    .map(({ id, type, authority, canonicalName }) =>
      item(`fact:${id}`, `${type} (${authority})`, canonicalName, FACT_CHARS),
    );

/**
 * The filter runs before the cap, so facts about other matters do not use up the eight places.
 */
const organizationFacts = (workspaceId: string): CompanyEvidence[] =>
  listOrganizationFacts(workspaceId)
    .filter(({ factKey }) => OF_THE_OFFER.test(factKey))
    .slice(0, MAX_ORGANIZATION_FACTS)
    .map(({ factKey, value }) =>
      item(
        `organization:${factKey}`,
        'Owner-confirmed organization fact',
        `${factKey}: ${value}`,
        FACT_CHARS,
      ),
    );

function contextDocuments(workspaceId: string, about: string): CompanyEvidence[] {
  // Distinct words of four or more letters or digits: 'Cloud backup services for schools' leaves
  // cloud, backup and schools. With no match the set is empty, each document scores 0 and none is
  // kept.
  const words = [...new Set(about.toLowerCase().match(/[\p{L}\d]{4,}/gu))].filter(
    (word) => !EMPTY_WORDS.has(word),
  );
  return getDb()
    .select({ id: docs.id, title: docs.title, updatedAt: docs.updatedAt })
    .from(docs)
    .where(
      and(
        eq(docs.workspaceId, workspaceId),
        eq(docs.active, true),
        eq(docs.folder, 'Context'),
        notInArray(docs.id, SEEDED),
      ),
    )
    .orderBy(sql`rowid`)
    .limit(DOCUMENTS.read)
    .all()
    .map((doc) => {
      const text = knowledgeDocText(doc).slice(0, DOCUMENTS.scoredChars);
      const searched = `${doc.title} ${text}`.toLowerCase();
      // Counts how many different words occur, not how often, and a word also counts inside a
      // longer one: 'backup' is found in 'backups'. The sort below is stable, so equal scores stay
      // in rowid order.
      return { ...doc, text, score: words.filter((word) => searched.includes(word)).length };
    })
    .filter(({ score }) => score >= DOCUMENTS.minScore)
    .sort((a, b) => b.score - a.score)
    .slice(0, DOCUMENTS.kept)
    .map(({ id, title, text }) =>
      item(`doc:${id}`, `Workspace document: ${title}`, text, DOCUMENTS.keptChars),
    );
}

/** It goes to a search service, so a sentence or a mail address that stands in its place must not. */
function safeCompanyName(given: string | null | undefined): string | undefined {
  const name = given?.trim() ?? '';
  // An empty name fails on the required first character, and a mail address fails on its @. A
  // refused name is undefined, never shortened or repaired.
  return name.length <= MAX_NAME_CHARS && /^[\p{L}\d][\p{L}\d &.,'’()+-]*$/u.test(name) ? name : undefined;
}

export function collectRfpCompanyEvidence(
  workspaceId: string,
  products: string,
  explicit: boolean,
): { items: CompanyEvidence[]; profileCompany: string | undefined } {
  const profile = getUserProfile(workspaceId);
  const described = profile?.profileText?.trim();
  const profileCompany = safeCompanyName(profile?.company);
  // The order is a ranking: of two items that say the same, the earlier is kept. The description
  // stands first and so is never dropped, even when it is blank.
  const items: CompanyEvidence[] = [
    {
      ...item('description', 'Saved product description', products, DESCRIPTION_CHARS),
      kind: explicit ? 'owner' : 'workspace',
    },
    ...(described && described !== products.trim()
      ? [item('profile', 'Existing project profile', described, DESCRIPTION_CHARS)]
      : []),
    ...confirmedFacts(workspaceId),
    ...organizationFacts(workspaceId),
    ...contextDocuments(workspaceId, `${products.slice(0, DESCRIPTION_CHARS)} ${profileCompany ?? ''}`),
  ];
  // The profile, its fact and its document often say the same words.
  const isTold = ({ text }: CompanyEvidence, at: number) =>
    items.some((other, place) => place < at && lettersOf(other.text).includes(lettersOf(text)));
  // An item goes when an earlier one contains its letters. The reverse is not tested: a profile
  // that repeats the description and adds to it stays, next to the description.
  return { items: items.filter((one, at) => !isTold(one, at)), profileCompany };
}
