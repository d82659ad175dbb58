import { sql } from 'drizzle-orm';
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, rfpEmailOutbox, rfpEmailPilots, timestamp } from '#main/db/index.ts';
import { PILOT_SETTINGS, queueMail, WORKSPACE } from '#main/programs/rfp/pilot/pilot.fixture.ts';
import { pilotStatus } from '#main/programs/rfp/pilot/pilotStatus.ts';
import { pilotConfigSchema } from '#shared/rfp/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { computed, type Figure } from './measuring.ts';

const MAILS = 200;
/** One mail in ten has a draft: the database is in memory. */
const DRAFT_EVERY = 10;

/** What the pilot's screen costs when its outbox holds large documents. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  const config = pilotConfigSchema.parse(PILOT_SETTINGS);
  const pilot = getDb()
    .insert(rfpEmailPilots)
    .values({ ...config, config, id: 'p', principalId: 'p', account: config.sender, createdAt: timestamp() })
    .returning()
    .get();
  for (let n = 0; n < MAILS; n++) queueMail(pilot, `${n}`);
  getDb()
    .update(rfpEmailOutbox)
    .set({
      envelope: sql`json_set(envelope, '$.attachments', json_array(json_object('data', hex(zeroblob(6700000)))))`,
    })
    .where(sql`rowid % ${DRAFT_EVERY} = 0`)
    .run();

  // The screen asks again and again; the first time also compiles the code.
  pilotStatus(WORKSPACE);
  const start = computed();
  const { deliveries } = pilotStatus(WORKSPACE);
  const value = computed() - start;
  setConnection(undefined, false);
  connection.sqlite.close();
  if (deliveries.length !== MAILS) throw new Error('Not every mail was listed');
  return [
    { name: 'the status of a pilot with 200 mails, 20 of them of 10 MB', value, unit: 'ms', limit: 20 },
  ];
}
