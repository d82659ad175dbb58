/*
 * Turns reviewed items into the sections and sender groups of a digest, with plain fallback text
 * wherever the agent gave none. An agent's offer is first cut down to known members and allowed
 * lengths, and the resulting sections have the shape that the placing step takes. That step gives
 * members to the proposed sections in order and groups the remainder by reason. Section keys are
 * made unique only at the end, across both kinds of section, through one shared set. Apart from
 * that set, nothing passed in is changed.
 */
import {
  DIGEST_LIMITS,
  MAX_SECTIONS,
  OTHER_SENDERS_LABEL,
  type AggregateProposal,
  type AggregateProposalInput,
  type ProgramWorkClassification,
  type ProgramWorkSection,
  type ProgramWorkSenderGroup,
} from '#shared/rooms/index.ts';
import { countOf } from '#shared/countOf.ts';
import { parseFromHeader } from '#shared/email/parseFromHeader.ts';
import { latestOccurrence, sortedIds } from './evidence.ts';
import { clipLine, compareText, oneLine } from './texts.ts';

/** The inside of a digest. The agent may word and arrange it; who belongs to it is never the agent's to say. */

const MAX_SENDER_GROUPS = 30;
const NAMED_TITLES = 3;

type Items = readonly ProgramWorkClassification[];
/** The keys are reasons. */
export type DispositionLabels = ReadonlyMap<string, string>;

export function fallbackLine(items: Items, noun: string): string {
  // Items without a title are skipped here but still counted below: five items of which four have
  // titles give three titles and "2 more".
  const titles = items.flatMap(({ sourceTitle }) => sourceTitle || []).slice(0, NAMED_TITLES);
  if (titles.length === 0) return `${countOf(items.length, `reviewed ${noun}`)}.`;
  const more = items.length > titles.length ? [`${items.length - titles.length} more`] : [];
  return `${countOf(items.length, noun)}: ${[...titles, ...more].join(' · ')}`;
}

export const countByReason = (items: Items): Record<string, number> =>
  Object.fromEntries(
    [...Map.groupBy(items, ({ reasonKey }) => reasonKey)].map(([key, members]) => [key, members.length]),
  );

/** One section for each reason, at most `room` of them. */
export function fallbackSections(
  dispositionLabels: DispositionLabels,
  items: Items,
  room = MAX_SECTIONS,
): ProgramWorkSection[] {
  // Groups keep the order in which their reasons first appear, so when room runs out the later
  // reasons are merged, whatever their size.
  const byReason = Map.groupBy(items, ({ reasonKey }) => reasonKey);
  const groups = [...byReason];
  // With 25 reasons and room for 20, splice(19) takes out the last 6 groups and one merged group
  // replaces them. A room of 0 does no harm as long as there are no items, which is how
  // digestSections calls it once everything is placed.
  if (groups.length > room) {
    let key = 'aggregate_overflow';
    // A real reason may already have this name, and its section must not be confused with the
    // merged one.
    while (byReason.has(key)) key += '_more';
    groups.push([key, groups.splice(room - 1).flatMap(([, members]) => members)]);
  }
  return groups.map(([key, members]) => ({
    key,
    title: dispositionLabels.get(key) ?? key.replaceAll('_', ' '),
    summary: fallbackLine(members, 'item'),
    whyItMatters: null,
    memberSourceItemIds: sortedIds(members),
  }));
}

/**
 * The caller passes the same set for all keys that must differ, and the chosen key is added to it.
 * Calling in another order can therefore move the number suffixes.
 */
export function sectionKeySlug(raw: string, index: number, taken: Set<string>): string {
  const max = DIGEST_LIMITS.key;
  const slug = clipLine(raw, 1000)
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '_')
    .replace(/^[_-]+|[_-]+$/g, '');
  // A key has to begin with a letter: "2 Bills" becomes "s_2_bills", and text with no usable
  // character becomes "section_1" at index 0.
  const base = (/^[a-z]/.test(slug) ? slug : slug ? `s_${slug}` : `section_${index + 1}`).slice(0, max);
  let key = base;
  // The base is shortened by the length of the suffix, so a key at the limit doesn't grow past it,
  // even when the suffix reaches two digits.
  for (let n = 2; taken.has(key); n += 1) key = `${base.slice(0, max - `_${n}`.length)}_${n}`;
  taken.add(key);
  return key;
}

/** Every member stands in exactly one section: the first of the agent's that names it, else its reason's. */
export function digestSections(
  labels: DispositionLabels,
  members: Items,
  proposed: readonly ProgramWorkSection[],
): ProgramWorkSection[] {
  // Starting from the members' own ids also shuts out strangers, since an id that was never in the
  // set can't be placed.
  const unplaced = new Set(members.map(({ sourceItemId }) => sourceItemId));
  const sections: ProgramWorkSection[] = [];
  for (const section of proposed) {
    // With 19 sections placed and 6 members left, a section holding 1 of them is skipped, but one
    // holding all 6 may take the twentieth place.
    const ids = section.memberSourceItemIds.filter((id) => unplaced.has(id));
    // The last place is kept for whatever would be left over.
    if (ids.length === 0 || (sections.length === MAX_SECTIONS - 1 && ids.length < unplaced.size)) continue;
    for (const id of ids) unplaced.delete(id);
    sections.push({ ...section, memberSourceItemIds: ids.toSorted(compareText) });
  }
  const rest = members.filter(({ sourceItemId }) => unplaced.has(sourceItemId));
  // Proposed and fallback sections can carry the same key, so all of them are keyed again here
  // against one set: two sections "a" become "a" and "a_2".
  const taken = new Set<string>();
  return [...sections, ...fallbackSections(labels, rest, MAX_SECTIONS - sections.length)].map(
    (section, index) => ({
      ...section,
      key: sectionKeySlug(section.key, index, taken),
    }),
  );
}

/** The sender's name without its address. */
export function normalizeActor(actor: string | null): string {
  // Grouping goes by this name, so two addresses with the same display name count as one sender
  // here.
  const { name, address } = parseFromHeader(actor);
  return oneLine(name ?? address ?? '') || OTHER_SENDERS_LABEL;
}

export function buildSenderGroups(
  items: Items,
  senderSummaries: ReadonlyMap<string, string>,
): ProgramWorkSenderGroup[] {
  const groups = [...Map.groupBy(items, ({ sourceActor }) => normalizeActor(sourceActor))]
    .map(([actor, members]) => ({ actor, members, latest: latestOccurrence(members) }))
    .toSorted((a, b) => b.members.length - a.members.length || compareText(b.latest, a.latest));
  // With 31 senders the first 29 stay and the last two are merged. If the common label is already
  // among the 29 it takes them in, which leaves 29 groups; otherwise a thirtieth is added. The
  // list is not sorted again, so the merged group keeps its place.
  if (groups.length > MAX_SENDER_GROUPS) {
    const rest = groups.splice(MAX_SENDER_GROUPS - 1).flatMap(({ members }) => members);
    const others = groups.find(({ actor }) => actor === OTHER_SENDERS_LABEL);
    if (others) others.members.push(...rest);
    else groups.push({ actor: OTHER_SENDERS_LABEL, members: rest, latest: '' });
  }
  return groups.map(({ actor, members }) => ({
    actor,
    count: members.length,
    sourceItemIds: sortedIds(members),
    summary: senderSummaries.get(actor) || fallbackLine(members, 'email'),
    reasons: countByReason(members),
  }));
}

/** The agent's digest within its limits, or null when nothing of it fits; and what the agent is told about that. */
export function repairProposal(
  offer: AggregateProposalInput,
  reviewed: Items,
): { proposal: AggregateProposal | null; notes: string[] } {
  const { kind } = offer;
  const byId = new Map(reviewed.map((item) => [item.sourceItemId, item]));
  // A set counts an unknown id once, even if several sections name it.
  const strangers = new Set(
    offer.sections.flatMap((section) => section.memberSourceItemIds).filter((id) => !byId.has(id)),
  );
  const notes =
    strangers.size > 0 ? [`${kind}: dropped ${countOf(strangers.size, 'member')} not in this review`] : [];

  const sections = offer.sections
    .flatMap((section, index) => {
      // An id repeated within a section is counted once, and unknown ids fall out. A member named
      // by two sections stays in both until digestSections gives it to the first.
      const members = [...new Set(section.memberSourceItemIds)].flatMap((id) => byId.get(id) ?? []);
      const title = clipLine(section.title.trim() || section.key.replaceAll('_', ' '), DIGEST_LIMITS.title);
      if (members.length === 0 || !title) return [];
      // Each key is made against a new set, so equal keys are still possible in a repaired
      // proposal.
      return {
        key: sectionKeySlug(section.key.trim() || title, index, new Set()),
        title,
        summary: clipLine(section.summary, DIGEST_LIMITS.summary) || fallbackLine(members, 'item'),
        whyItMatters: clipLine(section.whyItMatters ?? '', DIGEST_LIMITS.whyItMatters) || null,
        memberSourceItemIds: sortedIds(members),
      };
    })
    .slice(0, MAX_SECTIONS);
  const [first] = sections;
  if (!first)
    return {
      proposal: null,
      notes: [
        ...notes,
        `${kind}: no section had a title and reviewed members, so items are grouped by reason`,
      ],
    };
  // This covers both sections that were unusable and usable ones cut off by the limit.
  const lost = offer.sections.length - sections.length;
  if (lost > 0)
    notes.push(
      `${kind}: dropped ${countOf(lost, 'section')} without a title or reviewed members, or beyond the first ${MAX_SECTIONS}`,
    );

  // Both sides go through normalizeActor, so a summary is kept if its sender's name matches, even
  // when only one of them includes the address.
  const actors = new Set(reviewed.map(({ sourceActor }) => normalizeActor(sourceActor)));
  const senderSummaries = offer.senderSummaries
    .map(({ actor, summary }) => ({
      actor: normalizeActor(actor),
      summary: clipLine(summary, DIGEST_LIMITS.senderSummary),
    }))
    .filter(({ actor, summary }) => summary && actors.has(actor));
  return {
    proposal: {
      kind,
      title: clipLine(offer.title, DIGEST_LIMITS.title) || first.title,
      summary: clipLine(offer.summary, DIGEST_LIMITS.summary) || first.summary,
      sections,
      senderSummaries,
    },
    notes,
  };
}
