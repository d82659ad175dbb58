/*
 * Fills a test database with 5,000 reports of about 100 KB and times two things the library asks
 * for: the list of a workspace and the previews of twenty documents at once. Both are medians over
 * repeated calls on data that does not change. The ids that `fill` hands out, `d0` upwards, are
 * the ones the previews are asked for.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { artifacts, getDb } from '#main/db/index.ts';
import { getArtifactPreview, listArtifacts } from '#main/documents/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { medianTime, type Figure } from './measuring.ts';

const SCREENFUL = 20;

/** About 100 KB. */
const CONTENT = JSON.stringify({
  schemaVersion: 1,
  blocks: Array.from({ length: 250 }, (_, i) => ({
    id: `b${i}`,
    type: 'paragraph',
    props: { backgroundColor: 'default', textColor: 'default', textAlignment: 'left' },
    content: [{ type: 'text', text: 'A sentence of the report. '.repeat(9), styles: {} }],
    children: [],
  })),
});

/** How long the library waits for its list and for what it draws of the documents in view. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    // Only slows the filling down.
    connection.sqlite.exec('DROP TRIGGER fts_artifacts_insert');
    // Has to come after the trigger is dropped, or each insert would also index its 100 KB of
    // text.
    fill(0, 5_000);
    // One untimed preview first, so that whatever is set up on first use stays out of the median.
    await getArtifactPreview('d0');
    const screenful = Array.from({ length: SCREENFUL }, (_, i) => `d${i}`);
    // The twenty previews are requested together, and the time is that of the slowest to arrive.
    const previews = await medianTime(() => Promise.all(screenful.map(getArtifactPreview)));
    const list = await medianTime(() => listArtifacts('w'));
    return [
      { name: 'documents: list of 5,000 at 100 KB', value: list, unit: 'ms', limit: 50 },
      { name: 'documents: the previews in view', value: previews, unit: 'ms', limit: 50 },
    ];
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}

/**
 * `to` is not included, so 0 and 5,000 give `d0` to `d4999`. The rows go in as one transaction.
 */
function fill(from: number, to: number): void {
  getDb().transaction((tx) => {
    for (let i = from; i < to; i++) {
      // A minute between documents gives each its own date, so an order by time has no ties.
      const time = new Date(i * 60_000).toISOString();
      const about = { workspaceId: 'w', type: 'report', createdAt: time, lastModified: time } as const;
      tx.insert(artifacts)
        .values({ ...about, id: `d${i}`, name: `Report ${i}`, content: CONTENT })
        .run();
    }
  });
}
