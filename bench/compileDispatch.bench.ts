/*
 * Times two pieces of synchronous-looking work against large inputs in a test database: compiling
 * a draft of 50 steps while some 3,000 tools are registered, and suggesting collection names from
 * a million staged records. The database becomes the current connection first, because the
 * registry, the session and the suggestions are used without being handed one. The compile is
 * measured before the records are inserted.
 */
import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { suggestWorkspaceValues } from '#main/authoring/pipeline/valueSuggestions.ts';
import { compileDraft } from '#main/authoring/rehearsal/draftedPlaybook.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { builtInTools, startToolRegistry } from '#main/tools/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { medianTime, type Figure } from './measuring.ts';

const RECORDS = 1_000_000;

const tool = (index: number) => ({
  name: `tool_${index}`,
  description: 'Counts.',
  inputSchema: { type: 'object', properties: { items: { type: 'array' } }, required: ['items'] },
  execute: async () => ({}),
});

/** How long the compile of a large draft, before it is rehearsed or saved, holds up the main process. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    startToolRegistry([...builtInTools({}), ...Array.from({ length: 3000 }, (_, i) => tool(i))]);
    // Odd steps name a registered tool, `tool_1` to `tool_49`, and even ones name none, so 25 of
    // the 50 refer to a tool.
    const steps = Array.from({ length: 50 }, (_, i) => step(`s${i}`, i % 2 ? { toolName: `tool_${i}` } : {}));
    const { workspaceId, read } = sessionWith(steps);
    const compile = await medianTime(() => compileDraft(read(), steps));
    // SQLite makes the rows itself in one statement, which spares a million calls. `i / 5000` is
    // an integer division: rows 1 to 4,999 fall in `c0`, row 5,000 starts `c1`, and the last row
    // alone is in `c200`, 201 collections in all.
    connection.sqlite.exec(`
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${RECORDS})
      INSERT INTO staged_records (id, workspace_id, scope_id, scope_kind, collection, key_hash, key_original,
        fields, created_at, updated_at)
      SELECT i, '${workspaceId}', 'r', 'run', 'c' || (i / 5000), i, '', '{}', '2026', '2026' FROM n`);
    const suggest = await medianTime(() => suggestWorkspaceValues({ workspaceId, fieldName: 'collection' }));
    return [
      { name: 'compile 50 steps among 3,000 tools', value: compile, unit: 'ms', limit: 150 },
      { name: 'suggest collections of a million records', value: suggest, unit: 'ms', limit: 50 },
    ];
  } finally {
    // The connection is withdrawn before it is closed, so that the current one is never a closed
    // database.
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
