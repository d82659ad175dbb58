/** Turns what a model says a job needs into the few kinds that a room's readiness can check. */
import { findTemplate } from '#main/connections/index.ts';
import { stemOf } from '#main/knowledge/index.ts';
import { distinctWords, isStopword } from '#main/lib/index.ts';
import type {
  ProgramRoomCapability,
  ProgramRoomSource,
  ProposedCapability,
  ProposedResponsibility,
  ProposedSource,
} from '#shared/rooms/index.ts';
import { slugify } from '#shared/slugify.ts';

const PUBLIC_WEB = /\b(?:public|web|internet)\b/;
const ROOM_MATERIAL = /\b(?:room|document|material|file|knowledge)\b/;
/**
 * The first matching row wins, so the order decides when several fit: "Search documents" becomes
 * open-web-search, not room-knowledge. The patterns have no flag for case and expect text in lower
 * case.
 */
const BUILTIN_CAPABILITIES = [
  ['open-web-search', /\b(?:web|public|internet|search)\b/],
  ['room-knowledge', /\b(?:knowledge|documents?|materials?|files?)\b/],
  ['room-work-items', /\b(?:stage|staged|staging|candidate|review|work[ -]items?|results?)\b/],
  ['delegation', /\b(?:delegate|delegation|collaborat\w*|specialist)\b/],
] as const;

/**
 * The id comes from a model and may be invented. One without a template is treated as if no
 * integration had been named, and the wording then decides the kind.
 */
const templateOf = ({ integrationId }: { integrationId: string | null }) =>
  integrationId ? findTemplate(integrationId) : null;

/** Hands out each key once; a repeated one keeps its beginning and gets a number. */
export function keyMaker(taken: Iterable<string> = []): (base: string) => string {
  const used = new Set(taken);
  return (base) => {
    let key = base;
    // Counts up until a key is free: "fax" three times gives fax, fax-2 and fax-3, and a number
    // that is already taken is skipped.
    for (let number = 2; used.has(key); number++) key = `${base}-${number}`;
    used.add(key);
    return key;
  };
}

/**
 * Key and label are read together, so either can bring the match; undefined means that no built-in
 * capability fits.
 */
export function builtinCapability(key: string, label: string) {
  const words = `${key} ${label}`.toLowerCase();
  return BUILTIN_CAPABILITIES.find(([, pattern]) => pattern.test(words))?.[0];
}

/**
 * Tries a known integration first, then a built-in capability by its wording, and marks the rest
 * as unsupported. The result has one entry for each proposed one, in the same order.
 */
export function normalizeCapabilities(list: readonly ProposedCapability[]): ProgramRoomCapability[] {
  const uniqueKey = keyMaker();
  return list.map((proposed) => {
    // Each capability becomes required, whereas normalizeSources keeps the flag that was proposed.
    const kept = { access: proposed.access, required: true, rationale: proposed.rationale };
    const template = templateOf(proposed);
    if (template) {
      const key = uniqueKey(`integration-${slugify(template.id, 'integration')}`);
      return { key, label: template.name, kind: 'integration', integrationId: template.id, ...kept };
    }
    const builtin = builtinCapability(proposed.key, proposed.label);
    // Two wordings of the same need keep separate entries: "Web lookup" and "Search" become
    // open-web-search and open-web-search-2. Code that looks for a capability by key has to allow
    // for the number.
    const key = uniqueKey(builtin ?? `unsupported-${slugify(proposed.key, 'capability')}`);
    return {
      key,
      label: proposed.label,
      kind: builtin ? 'builtin' : 'unsupported',
      integrationId: null,
      ...kept,
    };
  });
}

function kindWithoutIntegration({ key, label }: ProposedSource): ProgramRoomSource['kind'] {
  const words = `${key} ${label}`.toLowerCase();
  // The web is tested first, so "public document" is a public_web source and not room material.
  if (PUBLIC_WEB.test(words)) return 'public_web';
  return ROOM_MATERIAL.test(words) ? 'room_material' : 'unsupported';
}

export function normalizeSources(list: readonly ProposedSource[]): ProgramRoomSource[] {
  const uniqueKey = keyMaker();
  return list.map((proposed) => {
    const kept = { required: proposed.required, rationale: proposed.rationale };
    const template = templateOf(proposed);
    if (template) {
      const key = uniqueKey(`source-${slugify(template.id, 'integration')}`);
      return { key, label: template.name, kind: 'integration', integrationId: template.id, ...kept };
    }
    const kind = kindWithoutIntegration(proposed);
    // The kind becomes the prefix, with hyphens for underscores: a public_web source with the key
    // "grants" gets public-web-grants.
    const key = uniqueKey(`${kind.replaceAll('_', '-')}-${slugify(proposed.key, 'source')}`);
    return { key, label: proposed.label, kind, integrationId: null, ...kept };
  });
}

const stemsOf = (text: string) =>
  new Set([...distinctWords(text)].filter((word) => !isStopword(word)).map(stemOf));

/** The title of the job whose results this "source" really is. */
export function handOffSibling(
  source: ProposedSource,
  self: ProposedResponsibility,
  siblings: readonly ProposedResponsibility[],
): string | null {
  // Only a source that would otherwise be unsupported can be a hand-off. One that names a known
  // integration, the web or room material stays a source.
  if (templateOf(source) || kindWithoutIntegration(source) !== 'unsupported') return null;
  // The job itself is excluded by identity, so the caller has to pass the same object that stands
  // in the list of siblings.
  const others = siblings.filter((sibling) => sibling !== self);
  const said = `${source.key} ${source.label} ${source.rationale}`.toLowerCase();
  const stems = stemsOf(source.label);
  // Two shared stems are needed, or one if the label has only one. A label without usable words
  // still needs one, so it never matches. "Collected grant list" matches a job called "Find
  // grants" that is to "Collect open grant programs" through the stems of "collected" and "grant".
  const sharesWords = ({ title, purpose }: ProposedResponsibility) =>
    stems.intersection(stemsOf(`${title} ${purpose}`)).size >= Math.max(1, Math.min(2, stems.size));
  // A title quoted in the key, label or rationale beats shared words, even if the sibling with the
  // shared words comes earlier. Among equals the first sibling is taken.
  const sibling = others.find(({ title }) => said.includes(title.toLowerCase())) ?? others.find(sharesWords);
  return sibling?.title ?? null;
}

/** Left as a source, a hand-off would read as something that Tavrin does not support, and block the room. */
export function withHandOffsAsRoomWork(
  responsibility: ProposedResponsibility,
  siblings: readonly ProposedResponsibility[],
): ProposedResponsibility {
  const { sourceRequirements, requiredCapabilities } = responsibility;
  // Runs parallel to sourceRequirements, with null for a real source; the filter at the end relies
  // on the matching index.
  const handedOverBy = sourceRequirements.map((source) => handOffSibling(source, responsibility, siblings));
  const titles = [...new Set(handedOverBy.filter((title) => title !== null))];
  if (titles.length === 0) return responsibility;
  // Looks through the same wording test that normalizeCapabilities applies later, so a job that
  // already reads room work under another name does not get a second entry.
  const readsRoomWork = requiredCapabilities.some(
    (one) => !templateOf(one) && builtinCapability(one.key, one.label) === 'room-work-items',
  );
  // This is still a proposed capability. Its key and label match the work-items pattern and none
  // of the rows before it, so normalizing turns it into the built-in room-work-items.
  const roomWork: ProposedCapability = {
    key: 'room-work-items',
    label: 'Room work items',
    integrationId: null,
    access: 'read',
    rationale: `Reads what ${titles.map((title) => `"${title}"`).join(' and ')} saves in this room.`.slice(
      0,
      300,
    ),
  };
  return {
    ...responsibility,
    sourceRequirements: sourceRequirements.filter((_, index) => handedOverBy[index] === null),
    requiredCapabilities: readsRoomWork ? requiredCapabilities : [...requiredCapabilities, roomWork],
  };
}

/** A job gets the web tools by its sources, not by its capabilities. */
export function withPublicWebForWebSearch(
  capabilities: readonly ProgramRoomCapability[],
  sources: ProgramRoomSource[],
): ProgramRoomSource[] {
  // Compares the beginning of the key because a repeated capability carries a number, as in
  // open-web-search-2.
  const searches = capabilities.some(
    ({ kind, key }) => kind === 'builtin' && key.startsWith('open-web-search'),
  );
  // A public web source that is already there is enough, whatever its key. In that case the given
  // array itself is returned, not a copy.
  if (!searches || sources.some(({ kind }) => kind === 'public_web')) return sources;
  // The added source is optional, and its key is made against the existing ones so that it stays
  // unique in the list.
  return [
    ...sources,
    {
      key: keyMaker(sources.map(({ key }) => key))('public-web-search'),
      label: 'Public web',
      kind: 'public_web',
      integrationId: null,
      required: false,
      rationale: "Web Search is one of this responsibility's capabilities.",
    },
  ];
}
