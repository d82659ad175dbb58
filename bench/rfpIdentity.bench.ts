/*
 * Measures how long 500 new candidates take to register when 20,000 opportunities are already
 * stored. The old rows and the running scan are written first, and then all candidates go in
 * within one transaction. None of them has a predecessor, so each lookup has to end without a
 * match.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { rfpScans } from '#main/db/index.ts';
import { registerCandidateInScan } from '#main/programs/rfp/discovery/identity/candidates.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

/** Each first sighting of a record looks for an older opportunity with its source and id. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    // Old and new records share the source and the title, and just the external id tells them
    // apart: old-1 to old-20000 here, new-0 to new-499 below. The random summary adds 1,000
    // characters to each payload.
    connection.sqlite.exec(`
      WITH RECURSIVE counter(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counter WHERE n < 20000)
      INSERT INTO rfp_opportunities (id, workspace_id, dedup_key, title, ref_number, payload, created_at, updated_at)
      SELECT n, 'w', 'old-' || n, 'Roof', n,
        json_object('sourceId', 'govcon.api', 'externalId', 'old-' || n, 'summary', hex(randomblob(500))), '', ''
      FROM counter`);
    // The stored row is read back, because registering a candidate takes the scan itself and not
    // its id.
    const scan = connection.db
      .insert(rfpScans)
      .values({
        id: 's',
        workspaceId: 'w',
        requestKey: 's',
        profile: {},
        lifecycle: 'running',
        createdAt: '',
      })
      .returning()
      .get();
    // Processor time, which other work on the machine does not lengthen.
    const before = process.cpuUsage();
    connection.db.transaction(() => {
      for (let n = 0; n < 500; n++)
        registerCandidateInScan('w', scan, { sourceId: 'govcon.api', externalId: `new-${n}`, title: 'Roof' });
    });
    // Given the earlier reading, cpuUsage returns the difference in microseconds. 300,000 of user
    // and 50,000 of system time become 350 ms.
    const { user, system } = process.cpuUsage(before);
    return [
      {
        name: '500 new records on 20,000 opportunities',
        value: (user + system) / 1000,
        unit: 'ms',
        limit: 1000,
      },
    ];
  } finally {
    connection.sqlite.close();
  }
}
