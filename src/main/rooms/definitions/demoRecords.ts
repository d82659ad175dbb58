/*
 * Serves sample records for the demo programs and writes them the first time a program's records
 * are read. A read first checks that the program is a demo program and that the workspace's demo
 * flag is on, then looks for stored rows and seeds them if there are none. Seeding turns the fixed
 * samples into feed rows and also writes the same content as one text file, which becomes material
 * of the room. After that every read comes from the database, so changes to the rows show and the
 * samples are not consulted again.
 */
import { and, desc, eq, ne } from 'drizzle-orm';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { createTextArtifact } from '#main/files/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  DEMO_RECORD_TYPES,
  isDemoProgramId,
  type DemoProgramId,
  type DemoRecord,
} from '#shared/rooms/index.ts';
import { addMaterial } from '../workspace/materials.ts';
import { requireProgram } from './programs.ts';

/** The headline, the status, then the values of the record type's fields in their order. */
type Sample = readonly [headline: string, status: string, ...values: (string | number)[]];

/**
 * Values are matched to the record type's fields by position alone, so a gap must be filled: the
 * Oster Ceramics shipment carries an empty string where the others have a number, which keeps its
 * closing sentence in fourth place. The closing sentence must stay last, because the teaser is
 * taken from there.
 */
const SAMPLES: Readonly<Record<DemoProgramId, readonly Sample[]>> = {
  'kv-shipments': [
    [
      'Harlow Foods, container KVLU4471902',
      'held',
      'Rotterdam to Newark',
      'Northreach Line',
      2400,
      'Customs wants the corrected health certificate. Free time ends in two days, then storage costs $300 a day.',
    ],
    [
      'Brindle Outdoor, load 88214',
      'late',
      'Memphis to Denver',
      'Tallgrass Haulage',
      650,
      'The truck broke down near Salina. A relief tractor delivers one day after the promised date.',
    ],
    [
      'Oster Ceramics, container KVLU5520318',
      'on_track',
      'Valencia to Savannah',
      'Northreach Line',
      '',
      'At sea, and due a day before the promised date.',
    ],
  ],
  'kv-quotes': [
    [
      'Pellam Paper, 4 loads a week',
      'new',
      'Green Bay to Columbus',
      'Dry van',
      1480,
      'Waiting for two days. Add 18% for fuel; the desk aims at a margin of 14%.',
    ],
    [
      'Sorrel Dairy, one load',
      'new',
      'Fresno to Portland',
      'Reefer',
      2250,
      'Came in this morning, to be kept at 36 °F. Add 22% for fuel.',
    ],
    [
      'Brindle Outdoor, spring stock',
      'quoted',
      'Long Beach to Denver',
      'Intermodal',
      2900,
      'Quoted at $3,380. No answer yet.',
    ],
  ],
  'kv-messages': [
    [
      'Where is our container?',
      'needs_reply',
      'Harlow Foods',
      'KVLU4471902',
      'Their buyer needs a delivery day by noon, or must move a production run.',
    ],
    [
      'New delivery slot needed',
      'needs_reply',
      'Tallgrass Haulage',
      'Load 88214',
      'The dispatcher asks whether the warehouse can take the load at 7 in the morning.',
    ],
    [
      'Next month’s fuel surcharge',
      'for_information',
      'Northreach Line',
      'Rates',
      'It falls by one point. Nothing to do.',
    ],
  ],
  'kv-books': [
    [
      'Invoice TH-20931, load 88102',
      'ready_for_posting',
      'Tallgrass Haulage',
      1725,
      'Line haul',
      'Agrees with the rate confirmation.',
    ],
    [
      'Invoice NL-77410, KVLU3308841',
      'held_back',
      'Northreach Line',
      4310,
      'Ocean freight',
      'Booked at $3,950. The difference of $360 is a congestion charge that was not agreed.',
    ],
    ['Invoice PD-5512, KVLU3308841', 'posted', 'Pier Drayage', 540, 'Drayage', 'Agrees with the order.'],
  ],
};

/** As records for the wall, and as a kept file for the room's agent to work from. */
function seed(workspaceId: string, programId: DemoProgramId): void {
  const { recordType, statusKey, fields } = DEMO_RECORD_TYPES[programId];
  const { name } = requireProgram(workspaceId, programId);
  // One timestamp is shared by the whole batch, so the order of the samples survives only in the
  // index at the end of itemKey.
  const createdAt = timestamp();
  // The second shipment, for example, gets an itemKey ending in ":1", the status "late" under the
  // type's status key, its four values under the field keys, and the sentence about the
  // broken-down truck as teaser.
  const records = SAMPLES[programId].map(([headline, status, ...values], at) => ({
    id: generateId(),
    workspaceId,
    itemKey: `${recordType}:${at}`,
    topic: name,
    headline,
    teaser: String(values.at(-1)),
    recordType,
    payload: { [statusKey]: status, ...Object.fromEntries(fields.map(({ key }, nth) => [key, values[nth]])) },
    // Made up, so they stay off Home.
    state: 'archived' as const,
    createdAt,
  }));
  // Built from the finished rows, so the file shows the same keys and values as the wall: a
  // heading for each record, then one line for each payload entry.
  const text = records
    .map(({ headline, payload }) =>
      [`## ${headline}`, ...Object.entries(payload).map(([key, value]) => `- ${key}: ${value}`)].join('\n'),
    )
    .join('\n\n');
  // Rows and material belong together. If making the file throws, the rows are rolled back, and
  // the next read finds none and seeds again.
  getDb().transaction((tx) => {
    tx.insert(feedItems).values(records).run();
    addMaterial(
      workspaceId,
      programId,
      createTextArtifact({ workspaceId, name: `Kel Vane demo: ${name}`, text }).id,
    );
  });
}

/** Of a demo room, while the demo is on. The first reading fills it. */
export function listDemoRecords(workspaceId: string, programId: string): DemoRecord[] {
  if (!isDemoProgramId(programId) || !getProgramFlag(workspaceId, 'programs.kelvaneDemo')) return [];
  const { id, runId, headline, createdAt, payload, recordType, state, itemKey } = feedItems;
  // The topic is not part of the match, so rows are still found after the program's name changes.
  const ofProgram = and(
    eq(feedItems.workspaceId, workspaceId),
    eq(recordType, DEMO_RECORD_TYPES[programId].recordType),
  );
  // This looks for a row in any state, dismissed ones included. Were it to skip those, an owner
  // who dismissed every sample would get them all back on the next read.
  if (!getDb().select({ id }).from(feedItems).where(ofProgram).get()) seed(workspaceId, programId);
  // Newest first; the seeded rows tie on createdAt, so itemKey puts them back in sample order.
  return getDb()
    .select({ id, runId, headline, createdAt, payload })
    .from(feedItems)
    .where(and(ofProgram, ne(state, 'dismissed')))
    .orderBy(desc(createdAt), itemKey)
    .all()
    .map((record) => ({ ...record, payload: record.payload ?? {} }));
}
