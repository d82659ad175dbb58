/** What a reducer makes of a scan's observations: one item for each notice, selected or deferred. */
import { and, eq, sql } from 'drizzle-orm';
import {
  getDb,
  rfpScanObservations as observations,
  rfpScanSelectionItems as items,
  timestamp,
} from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { PUBLIC_WEB_SOURCE, rfpRecordToStagedFields } from '#shared/rfp/index.ts';
import { reductionRow } from '../../scans/scanRows.ts';
import { isSameNotice, noticeMarks } from '../identity/sameNotice.ts';
import { recordKey } from './rankRecord.ts';
import { screenManagedSledRecords, screenPublicWebRfpRecords } from './screenRecords.ts';

const SCREENING_VERSION = 'lexical-lanes-v1';

/** The sighting that tells most comes first, since a group is screened and registered by its first. */
function sightingsOf(scanId: string) {
  // Reading by rowid gives a fixed starting order. The sort below is stable, so sightings that tie
  // on all three tests stay in that order and the grouping comes out the same each time.
  return getDb()
    .select()
    .from(observations)
    .where(eq(observations.scanId, scanId))
    .orderBy(sql`rowid`)
    .all()
    .flatMap(({ id, sourceId, externalId, fieldsJson }) => {
      // The two columns are spread in last, so they win over fields of the same name in the stored
      // JSON.
      const record = rfpRecordToStagedFields({ ...fieldsJson, sourceId, externalId });
      if (!record || sourceId === 'unknown') return [];
      return { id, record, marks: noticeMarks(record), isWeb: sourceId === PUBLIC_WEB_SOURCE };
    })
    .sort(
      (a, b) =>
        Number(a.isWeb) - Number(b.isWeb) ||
        Number(b.marks.isVerified) - Number(a.marks.isVerified) ||
        (b.record.summary?.length ?? 0) - (a.record.summary?.length ?? 0),
    );
}

type Sighting = ReturnType<typeof sightingsOf>[number];
/**
 * The group's own fields are those of its first sighting, and `members` holds that sighting too.
 */
type Group = Sighting & { members: Sighting[] };

/**
 * Works in one pass: each sighting joins one group or starts a new one, and groups are never
 * merged afterwards. The order of the input therefore decides both the groups and which sighting
 * leads each.
 */
function groupByNotice(sightings: Sighting[]): Group[] {
  const groups: Group[] = [];
  const byMark = new Map<string, Set<Group>>();
  for (const sighting of sightings) {
    const { marks, record } = sighting;
    const own = recordKey(record);
    const shared = [marks.claimed ?? [], marks.links].flat();
    // One member must clearly be the same notice, and the group's first sighting must not say the
    // opposite. The second test stops a chain in which A resembles B and B resembles C from
    // pulling C into a group whose lead is known to differ. An undecided verdict from the lead is
    // no veto.
    const fits = (group: Group) => {
      const verdicts = group.members.map((member) => isSameNotice(member.marks, marks));
      return verdicts.includes(true) && verdicts[0] !== false;
    };
    // The same record key joins at once without a comparison. A shared claim or link only names
    // candidates, which still have to pass `fits`.
    const known =
      byMark.get(own)?.values().next().value ??
      shared.flatMap((mark) => [...(byMark.get(mark) ?? [])]).find(fits);
    // `members` starts empty because the sighting is pushed below in both cases; filling it here
    // would list the first one twice.
    const group = known ?? { ...sighting, members: [] };
    if (!known) groups.push(group);
    group.members.push(sighting);
    // The group is filed under the marks of each member, so a later sighting can find it through a
    // link that the lead never had.
    for (const mark of [own, ...shared]) byMark.set(mark, (byMark.get(mark) ?? new Set<Group>()).add(group));
  }
  return groups;
}

/** Writing a revision again replaces it. The caller puts it in force. */
export function writeRfpSelection(input: {
  workspaceId: string;
  scanId: string;
  reductionId: string;
  selectionRevision: number;
  products: string;
}): void {
  const { products, ...revision } = input;
  const groups = groupByNotice(sightingsOf(input.scanId));
  // Decisions come back by key alone, so this map leads from a chosen record to all the sightings
  // behind it.
  const byKey = new Map(groups.map((group) => [recordKey(group.record), group.members]));
  // Managed and public records are screened apart, each with its own limit, so a flood of web
  // pages can't take places from managed sources.
  const records = (ofWeb: boolean) =>
    groups.filter(({ isWeb }) => isWeb === ofWeb).map(({ record }) => record);
  // The position in this joint list becomes the stored rank: all selected items first, then by
  // score. Where both tie, managed records stay ahead of web pages because they are spread first.
  const decisions = [
    ...screenManagedSledRecords(records(false), products).decisions,
    ...screenPublicWebRfpRecords(records(true), products).decisions,
  ].sort(([, a], [, b]) => Number(b.selected) - Number(a.selected) || b.score - a.score);

  const createdAt = timestamp();
  // The delete and the inserts share one transaction, so if an insert fails the earlier rows of
  // this revision remain.
  getDb().transaction((tx) => {
    tx.delete(items).where(ofRevision(input.reductionId, input.selectionRevision)).run();
    for (const [rank, [groupKey, { score, lane, reasons, selected }]] of decisions.entries()) {
      const members = byKey.get(groupKey) ?? [];
      tx.insert(items)
        .values({
          ...revision,
          id: generateId(),
          groupKey,
          sourceIds: [...new Set(members.map(({ record }) => record.sourceId))],
          observationIds: members.map(({ id }) => id),
          screeningVersion: SCREENING_VERSION,
          score,
          lane,
          decision: selected ? 'selected' : 'deferred',
          reasons,
          rank,
          createdAt,
        })
        .run();
    }
  });
}

export const ofRevision = (reductionId: string, revision: number) =>
  and(eq(items.reductionId, reductionId), eq(items.selectionRevision, revision));

export function listRfpSelectionItems(input: {
  workspaceId: string;
  reductionId: string;
  revision?: number;
}) {
  const reduction = reductionRow(input.workspaceId, input.reductionId);
  if (!reduction) throw new Error('RFP reduction not found in this workspace');
  // Without a revision in the input, the one held by the reduction counts. If that is null too, no
  // selection is in force and the list is empty, which is not an error.
  const revision = input.revision ?? reduction.selectionRevision;
  if (revision === null) return [];
  return getDb()
    .select()
    .from(items)
    .where(ofRevision(reduction.id, revision))
    .orderBy(items.rank, items.id)
    .all();
}
